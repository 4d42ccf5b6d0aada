// What the organisation's cloud offers the agent: tools, skills, Automations, rules.
import type { SettingsClient } from "../../server/settings-client.ts";
import { isRecord, list, record, text } from "../../server/values.ts";
import { explainToolFailure } from "./tool-failures.ts";

export interface AgentSide {
  /** The agent has been given the way to the organisation's tools. */
  isStored: boolean;
  hasTools: boolean;
  /** What keeps the agent from them; empty when nothing does. */
  problem: string;
  /** This server could not see the tools for itself; the engine may have a way of its own. */
  isUnseen: boolean;
  skills: string[];
  automations: string[];
  hasRules: boolean;
}

/** With `asksCloud` the cloud itself is asked, too, and not only what the engine remembers of it. */
export async function readAgentSide(
  server: SettingsClient,
  base: string,
  asksCloud: boolean,
): Promise<AgentSide> {
  const [health, skills, automations, policy] = await Promise.all([
    server.read(`${base}/mcp/tidewell-cloud/health${asksCloud ? "?probe=1" : ""}`).catch(() => ({})),
    server.read("/experimental/connect/skills").catch(() => ({})),
    server.read("/experimental/connect/automations").catch(() => ({})),
    server.read("/managed-policy").catch(() => ({})),
  ]);
  const { usable, desired, firstFailure, tools } = record(health);
  const { code, message } = record(firstFailure);
  const probe = record(record(record(tools).direct).failure);
  const isStored = record(desired).present === true;
  const rules = record(policy).policy;
  return {
    isStored,
    hasTools: usable === true,
    problem: isStored && usable !== true ? explainToolFailure(text(code), text(message)) : "",
    isUnseen: text(probe.code) === "probe_unreachable",
    skills: names(record(skills).skills),
    automations: names(record(record(automations).index).automations),
    hasRules: isRecord(rules) && Object.keys(rules).length > 0,
  };
}

function names(value: unknown): string[] {
  return list(value).map((one) => text(record(one).title) || text(record(one).name));
}
