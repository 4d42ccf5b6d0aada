// Chooses another default agent if the configured one can't answer. The engine would refuse every message if that agent
// is missing, switched off, or only for other agents. A folder's settings can cause this unnoticed.
import { ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";

/** The engine's built-in agents, with their usual settings. */
const BUILT_IN: JsonRecord = {
  build: {},
  plan: {},
  general: { mode: "subagent" },
  explore: { mode: "subagent" },
  title: { hidden: true },
  summary: { hidden: true },
  compaction: { hidden: true },
};

/** Replaces the default agent by a getter, as later plugins may still add this agent, or choose another. */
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
