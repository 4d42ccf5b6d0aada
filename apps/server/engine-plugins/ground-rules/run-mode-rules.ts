// Keeps narrower rules in force beside a run mode. A run mode is a rule for everything that no narrower rule decides.
// But in the engine the last matching rule wins, and a workspace's rules come after the user's and after the bans of
// the engine's own agents.
import { ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";

/** Bans that keep the reading agents from changing files, themselves or through another agent. */
const AGENT_BANS = {
  plan: { edit: "deny", task: { general: "deny" } },
  explore: { edit: "deny", task: "deny" },
};

export function keepNarrowerRules(config: JsonRecord): void {
  const { "*": catchAll, ...narrower } = ensurePlainObject(config.permission);
  if (catchAll !== "allow" && catchAll !== "ask") return;
  // Always allow the agent's list of tasks, which changes no files.
  config.permission = { "*": catchAll, todowrite: "allow", ...narrower };

  const agents = ensurePlainObject(config.agent);
  for (const [name, bans] of Object.entries(AGENT_BANS)) {
    const agent = ensurePlainObject(agents[name]);
    agents[name] = { ...agent, permission: { ...bans, ...ensurePlainObject(agent.permission) } };
  }
  config.agent = agents;
}
