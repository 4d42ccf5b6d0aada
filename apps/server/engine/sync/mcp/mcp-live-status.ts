// Asks the engine for the state of its MCP servers, which it doesn't report by itself. Everything that can change the
// state leads to a question: a sign-in, a tool that has failed, and changed tools.
import { isDeepStrictEqual } from "node:util";
import { asText, ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";
import type { ServerConfig, WorkspaceInfo } from "../../../platform/model/types.ts";
import { callEngine, readEngineJson } from "../../calls/call.ts";
import { engineTarget } from "../../proxy/connection.ts";
import type { EventReader } from "../engine-follower.ts";
import { longestStartMs } from "./mcp-entry-registration.ts";
import { refreshEngineMcpRegistrationFromLiveStatus } from "./mcp-evidence.ts";
import {
  disconnectMcpFromOpencodeEngine,
  runtimeMcpEntries,
  syncRuntimeMcpToOpencodeEngine,
} from "./mcp-registration.ts";
import { activeEngineMcpServerState, type WorkspaceMcpEvidence } from "./mcp-state.ts";
import { hasEngineSignIn } from "./sign-in-owners.ts";
import { projectedNamePiece } from "./tool-name-piece.ts";

const STATUS_MS = 5000;
/**
 * Matches the error of a server that has forgotten its client. Many do so with a restart, and then answer 400 in place
 * of the 404 that the engine knows.
 */
const LOST_SESSION = /^Streamable HTTP error: .*\bsession\b/is;
const CONNECT = { method: "POST", timeoutMs: 15_000 };

/** Renews the records of the workspace's servers. Returns the engine's answer about each server, by name. */
export async function refreshMcpEvidence(
  config: ServerConfig,
  workspace: WorkspaceInfo,
): Promise<Map<string, unknown>> {
  const target = engineTarget(config, workspace);
  if (!target) return new Map();
  const answer = await readEngineJson(target, "/mcp", { timeoutMs: STATUS_MS });
  const live = new Map(Object.entries(ensurePlainObject(answer)));
  for (const [name, entry] of await runtimeMcpEntries(config, workspace)) {
    const { status, error } = ensurePlainObject(live.get(name));
    refreshEngineMcpRegistrationFromLiveStatus(config, workspace, name, entry, status, error);
  }
  return live;
}

/**
 * Notes servers whose tools have changed, for a look before the next turn. A server that has ended sends the same event
 * as one with new tools, and there may be thousands of such events.
 */
export function watchChangedTools(
  config: ServerConfig,
  workspaceIdForDirectory: (directory: string) => Promise<string | null>,
): EventReader {
  return {
    types: ["mcp.tools.changed"],
    async take({ directory, properties }) {
      const id = await workspaceIdForDirectory(directory);
      const evidence = activeEngineMcpServerState(config)?.evidenceByWorkspace.get(id ?? "");
      evidence?.changed.add(asText(properties.server));
    },
  };
}

/**
 * Starts servers that have ended or failed. The engine leaves them as they are, and their tools would be missing. Until
 * one has connected, the engine goes on calling it failed.
 */
export async function restartEndedServers(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  { restarting }: WorkspaceMcpEvidence,
  isMeant: (name: string, entry: JsonRecord) => boolean,
): Promise<void> {
  const live = await refreshMcpEvidence(config, workspace);
  const target = engineTarget(config, workspace);
  const ended = (await runtimeMcpEntries(config, workspace)).filter(
    ([name, entry]) =>
      ensurePlainObject(live.get(name)).status === "failed" &&
      ensurePlainObject(entry).enabled !== false &&
      isMeant(name, ensurePlainObject(entry)) &&
      !restarting.has(name),
  );
  if (ended.length === 0 || !target) return;
  const start = async ([name, entry]: [string, unknown]) => {
    restarting.add(name);
    try {
      await callEngine(target, connection(name, "connect"), { ...CONNECT, timeoutMs: longestStartMs(entry) });
    } finally {
      restarting.delete(name);
    }
    const [[, stored] = []] = await runtimeMcpEntries(config, workspace, [name]);
    if (isDeepStrictEqual(stored, entry)) return;
    // The person has changed the entry or switched it off meanwhile, but of two starts the last one to end counts.
    await disconnectMcpFromOpencodeEngine(config, workspace, name);
    await syncRuntimeMcpToOpencodeEngine(config, workspace, { onlyNames: [name] });
  };
  await Promise.allSettled(ended.map(start));
  await refreshMcpEvidence(config, workspace);
}

export function watchFailedTools(
  config: ServerConfig,
  workspaceIdForDirectory: (directory: string) => Promise<string | null>,
): EventReader {
  const examine = async (directory: string, tool: string, error: string) => {
    const id = await workspaceIdForDirectory(directory);
    const workspace = config.workspaces.find((one) => one.id === id);
    const entries = workspace ? await runtimeMcpEntries(config, workspace) : [];
    // Take the longest name that fits, as another server's name may begin with this one's.
    const [entry] = entries
      .filter(([name]) => tool.startsWith(`${projectedNamePiece(name)}_`))
      .sort(([one], [other]) => other.length - one.length);
    if (!workspace || !entry) return;
    const [name, mcpConfig] = entry;
    const isSignedOut = error === "Unauthorized" && hasEngineSignIn(mcpConfig);
    if (isSignedOut || LOST_SESSION.test(error)) await connectMcpAnew(config, workspace, name);
    else await refreshMcpEvidence(config, workspace);
  };
  return {
    types: ["message.part.updated"],
    matters: (frame) => frame.includes('"status":"error"'),
    take({ directory, properties }) {
      const { type, tool, state } = ensurePlainObject(properties.part);
      const { status, error } = ensurePlainObject(state);
      if (type !== "tool" || status !== "error") return;
      examine(directory, asText(tool), asText(error)).catch(() => {});
    },
  };
}

/**
 * Connects a server that has lost its session or its sign-in. Until then, the engine calls the server connected, but
 * each use of a tool fails.
 */
export async function connectMcpAnew(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  name: string,
): Promise<void> {
  const target = engineTarget(config, workspace);
  if (!target) return;
  for (const verb of ["disconnect", "connect"]) await callEngine(target, connection(name, verb), CONNECT);
  await refreshMcpEvidence(config, workspace);
}

const connection = (name: string, verb: string) => `/mcp/${encodeURIComponent(name)}/${verb}`;
