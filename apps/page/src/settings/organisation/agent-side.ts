// Reads what the organisation's cloud offers the agent: tools, skills, Automations, rules.
import type { SettingsClient } from "../../server/settings-client.ts";
import { isRecord, list, record, text } from "../../server/values.ts";
import { readServers } from "../tools/read-servers.ts";
import { explainToolFailure } from "./tool-failures.ts";

export interface AgentSide {
  /** Whether the agent has been given access to the organisation's tools. */
  isStored: boolean;
  hasTools: boolean;
  /** Whether the tools are on their way into the engine. */
  areComing: boolean;
  /** What keeps the agent from the tools, or empty. */
  problem: string;
  /** True if this server could not reach the tools itself. The engine may have a way of its own. */
  isUnseen: boolean;
  /** Broken ones among the connections that an administrator shows to the agent directly. */
  broken: BrokenConnection[];
  /** Names of the skills, and of the Automations below. Undefined until the cloud has told them. */
  skills: string[] | undefined;
  automations: string[] | undefined;
  hasRules: boolean;
}

export interface BrokenConnection {
  name: string;
  /** The organisation's name for the connection. */
  title: string;
  error: string;
}

const BROKEN = ["failed", "needs_auth", "needs_client_registration"];

/** Reads the offers. With `asksCloud`, the cloud itself is asked, and not only the engine for what it remembers. */
export async function readAgentSide(
  server: SettingsClient,
  base: string,
  asksCloud: boolean,
): Promise<AgentSide> {
  const [health, servers, skills, automations, policy] = await Promise.all([
    // Fail without this answer: then nothing is known, not even that there are no tools.
    server.read(`${base}/mcp/tidewell-cloud/health${asksCloud ? "?probe=1" : ""}`),
    readServers(server, base).catch(() => []),
    server.read("/experimental/connect/skills").catch(() => ({ isKnown: false })),
    server.read("/experimental/connect/automations").catch(() => ({})),
    server.read("/managed-policy").catch(() => ({})),
  ]);
  const { usable, desired, delivery, firstFailure, tools } = record(health);
  const { code, message } = record(firstFailure);
  const probe = record(record(record(tools).direct).failure);
  const isStored = record(desired).present === true;
  const rules = record(policy).policy;
  const { index } = record(automations);
  return {
    broken: servers.filter(({ title, state }) => title && BROKEN.includes(state)),
    isStored,
    hasTools: usable === true,
    // An engine that still prepares the folder gives no answer. One that is gone is reported elsewhere.
    areComing:
      !usable &&
      (record(delivery).state === "registering" ||
        isConnecting(health) ||
        code === "opencode_engine_unreachable"),
    problem: isStored && usable !== true ? explainToolFailure(text(code), text(message)) : "",
    isUnseen: text(probe.code) === "probe_unreachable",
    skills: isStored && record(skills).isKnown === false ? undefined : names(record(skills).skills),
    automations: isRecord(index) ? names(index.automations) : isStored ? undefined : [],
    hasRules: isRecord(rules) && Object.keys(rules).length > 0,
  };
}

/** Whether the engine has the tools' address and waits for the cloud, which may take its time. */
export function isConnecting(health: unknown): boolean {
  return record(record(health).engine).status === "connecting";
}

function names(value: unknown): string[] {
  return list(value).map((one) => text(record(one).title) || text(record(one).name));
}
