// Most providers refuse a whole message when one of the tools that are offered with it has a longer name: a single one
// of an MCP server would silence the agent.
import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";

const LONGEST_NAME = 64;
/** In a rule of the engine each "?" stands for one character. */
const LONGER_NAMES = `${"?".repeat(LONGEST_NAME + 1)}*`;

export function hideLongNames(config: JsonRecord): void {
  const { permission = {} } = config;
  // One word is a rule for everything.
  const rules = isRecord(permission) ? permission : { "*": permission };
  // The last rule that fits wins. Whoever names such a tool in full has a provider that takes it.
  const [shorter, named] = [false, true].map((isLong) =>
    Object.fromEntries(Object.entries(rules).filter(([name]) => name.length > LONGEST_NAME === isLong)),
  );
  config.permission = { ...shorter, [LONGER_NAMES]: "deny", ...named };
}
