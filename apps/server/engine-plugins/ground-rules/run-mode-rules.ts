// A run mode is a rule for everything that no narrower rule decides. In the engine the last matching rule wins, and a
// workspace's rules come after the user's and after the bans of the engine's own agents.
import { ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";

/** What keeps the reading agents from changing files, themselves or through another agent. */
const AGENT_BANS = {
  plan: { edit: "deny", task: { general: "deny" } },
  explore: { edit: "deny", task: "deny" },
};

export function keepNarrowerRules(config: JsonRecord): void {
  const { "*": catchAll, ...narrower } = ensurePlainObject(config.permission);
  if (catchAll !== "allow" && catchAll !== "ask") return;
  // The agent's list of what it is going to do touches nothing.
  config.permission = { "*": catchAll, todowrite: "allow", ...narrower };

  const agents = ensurePlainObject(config.agent);
  for (const [name, bans] of Object.entries(AGENT_BANS)) {
    const agent = ensurePlainObject(agents[name]);
    agents[name] = { ...agent, permission: { ...bans, ...ensurePlainObject(agent.permission) } };
  }
  config.agent = agents;
}
