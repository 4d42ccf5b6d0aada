// The engine refuses every message while the agent that should answer is missing, switched off, or only for other
// agents. A folder's own settings can make it so, without anybody having looked there.
import { ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";

const BUILT_IN = ["build", "plan"];

export function keepSomebodyToAnswer(config: JsonRecord): void {
  const agents = ensurePlainObject(config.agent);
  const canAnswer = (name: unknown) => {
    const isThere = typeof name === "string" && (Object.hasOwn(agents, name) || BUILT_IN.includes(name));
    const { disable, hidden, mode } = ensurePlainObject(isThere ? agents[name] : { disable: true });
    return disable !== true && hidden !== true && mode !== "subagent";
  };
  if (config.default_agent === undefined || canAnswer(config.default_agent)) return;
  config.default_agent = ["tidewell", ...BUILT_IN].find(canAnswer);
}
