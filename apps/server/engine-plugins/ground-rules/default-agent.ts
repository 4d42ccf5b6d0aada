// The engine refuses every message while the agent that should answer is missing, switched off, or only for other
// agents. A folder's own settings can make it so, without anybody having looked there.
import { ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";

/** Agents that the engine brings, as it uses them where the settings don't say otherwise. */
const BUILT_IN: JsonRecord = {
  build: {},
  plan: {},
  general: { mode: "subagent" },
  explore: { mode: "subagent" },
  title: { hidden: true },
  summary: { hidden: true },
  compaction: { hidden: true },
};

/** Decided when the engine asks: plugins after this one may bring the agent, or choose another. */
export function keepSomebodyToAnswer(config: JsonRecord): void {
  let chosen = config.default_agent;
  Object.defineProperty(config, "default_agent", {
    get: () =>
      chosen === undefined || canAnswer(config, chosen)
        ? chosen
        : ["tidewell", "build", "plan"].find((name) => canAnswer(config, name)),
    set(value: unknown) {
      chosen = value;
    },
    enumerable: true,
    configurable: true,
  });
}

function canAnswer(config: JsonRecord, name: unknown): boolean {
  const told = [BUILT_IN, ensurePlainObject(config.agent)].flatMap((agents) =>
    typeof name === "string" && Object.hasOwn(agents, name) ? [ensurePlainObject(agents[name])] : [],
  );
  const { disable, hidden, mode }: JsonRecord = Object.assign({}, ...told);
  return told.length > 0 && disable !== true && hidden !== true && mode !== "subagent";
}
