// What the organisation's cloud offers the agent: tools, skills, Automations, rules.
import type { SettingsClient } from "../../server/settings-client.ts";
import { isRecord, list, record, text } from "../../server/values.ts";
import { readServers } from "../tools/read-servers.ts";
import { explainToolFailure } from "./tool-failures.ts";

export interface AgentSide {
  /** The agent has been given the way to the organisation's tools. */
  isStored: boolean;
  hasTools: boolean;
  /** They are on their way into the engine. */
  areComing: boolean;
  /** What keeps the agent from them; empty when nothing does. */
  problem: string;
  /** This server could not see the tools for itself; the engine may have a way of its own. */
  isUnseen: boolean;
  /** Connections that an administrator shows to the agent directly. */
  broken: BrokenConnection[];
  /** Nothing while the cloud has not told; so with the next. */
  skills: string[] | undefined;
  automations: string[] | undefined;
  hasRules: boolean;
}

export interface BrokenConnection {
  name: string;
  /** As the organisation calls it. */
  title: string;
  error: string;
}

const BROKEN = ["failed", "needs_auth", "needs_client_registration"];

/** With `asksCloud` the cloud itself is asked, too, and not only what the engine remembers of it. */
export async function readAgentSide(
  server: SettingsClient,
  base: string,
  asksCloud: boolean,
): Promise<AgentSide> {
  const [health, servers, skills, automations, policy] = await Promise.all([
    // Without it nothing is known, not even that there are no tools.
    server.read(`${base}/mcp/tidewell-cloud/health${asksCloud ? "?probe=1" : ""}`),
    readServers(server, base).catch(() => []),
    server.read("/experimental/connect/skills").catch(() => ({})),
    server.read("/experimental/connect/automations").catch(() => ({})),
    server.read("/managed-policy").catch(() => ({})),
  ]);
  const { usable, desired, delivery, firstFailure, tools } = record(health);
  const { code, message } = record(firstFailure);
  const probe = record(record(record(tools).direct).failure);
  const isStored = record(desired).present === true;
  const rules = record(policy).policy;
  const { index } = record(automations);
  const found = names(record(skills).skills);
  return {
    broken: servers.filter(({ title, state }) => title && BROKEN.includes(state)),
    isStored,
    hasTools: usable === true,
    // An engine that is still building the folder gives no answer. One that is gone is told of elsewhere.
    areComing:
      !usable && (record(delivery).state === "registering" || code === "opencode_engine_unreachable"),
    problem: isStored && usable !== true ? explainToolFailure(text(code), text(message)) : "",
    isUnseen: text(probe.code) === "probe_unreachable",
    // The list of skills is empty, too, when it could not be read.
    skills: found.length > 0 || isRecord(index) || !isStored ? found : undefined,
    automations: isRecord(index) ? names(index.automations) : isStored ? undefined : [],
    hasRules: isRecord(rules) && Object.keys(rules).length > 0,
  };
}

function names(value: unknown): string[] {
  return list(value).map((one) => text(record(one).title) || text(record(one).name));
}
