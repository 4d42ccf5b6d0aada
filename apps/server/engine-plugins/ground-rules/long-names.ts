// Hides tools with long names from the model. Most providers refuse a whole message if one offered tool has a longer
// name, so a single tool of an MCP server would silence the agent.
import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";

const LONGEST_NAME = 64;
/** Matches all longer names. Each "?" in a rule of the engine stands for one character. */
const LONGER_NAMES = `${"?".repeat(LONGEST_NAME + 1)}*`;

export function hideLongNames(config: JsonRecord): void {
  const { permission = {} } = config;
  // A single word is a rule for all tools.
  const rules = isRecord(permission) ? permission : { "*": permission };
  // Put rules that name a long tool in full behind the ban, as the last rule that fits wins. A person who has such a
  // rule has a provider that takes the tool.
  const [shorter, named] = [false, true].map((isLong) =>
    Object.fromEntries(Object.entries(rules).filter(([name]) => name.length > LONGEST_NAME === isLong)),
  );
  config.permission = { ...shorter, [LONGER_NAMES]: "deny", ...named };
}
