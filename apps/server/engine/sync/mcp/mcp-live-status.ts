// The engine tells nobody when one of its MCP servers has changed its state. So it is asked after whatever can have
// done that: a sign-in, and a tool that has failed.
import { asText, ensurePlainObject, isRecord } from "@tidewell/base/values.ts";
import type { ServerConfig, WorkspaceInfo } from "../../../platform/model/types.ts";
import { callEngine, readEngineJson } from "../../calls/call.ts";
import { engineTarget } from "../../proxy/connection.ts";
import type { EventReader } from "../engine-follower.ts";
import { refreshEngineMcpRegistrationFromLiveStatus } from "./mcp-evidence.ts";
import { runtimeMcpEntries } from "./mcp-registration.ts";
import { projectedNamePiece } from "./tool-name-piece.ts";

const STATUS_MS = 5000;
const CONNECT_MS = 15_000;

export async function refreshMcpEvidence(config: ServerConfig, workspace: WorkspaceInfo): Promise<void> {
  const target = engineTarget(config, workspace);
  if (!target) return;
  const live = ensurePlainObject(await readEngineJson(target, "/mcp", { timeoutMs: STATUS_MS }));
  for (const [name, entry] of await runtimeMcpEntries(config, workspace)) {
    const { status, error } = ensurePlainObject(Object.hasOwn(live, name) ? live[name] : undefined);
    refreshEngineMcpRegistrationFromLiveStatus(config, workspace, name, entry, status, error);
  }
}

export function watchFailedTools(
  config: ServerConfig,
  workspaceIdForDirectory: (directory: string) => Promise<string | null>,
): EventReader {
  const examine = async (directory: string, tool: string, error: string) => {
    const id = await workspaceIdForDirectory(directory);
    const workspace = config.workspaces.find((one) => one.id === id);
    const entries = workspace ? await runtimeMcpEntries(config, workspace) : [];
    const entry = entries.find(([name]) => tool.startsWith(`${projectedNamePiece(name)}_`));
    if (!workspace || !entry) return;
    const [name, mcpConfig] = entry;
    if (error === "Unauthorized" && hasEngineSignIn(mcpConfig)) await connectMcpAnew(config, workspace, name);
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

/** With a sign-in that has ended the engine goes on calling a server connected, until it has to connect again. */
export async function connectMcpAnew(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  name: string,
): Promise<void> {
  const target = engineTarget(config, workspace);
  if (!target) return;
  for (const verb of ["disconnect", "connect"]) {
    const path = `/mcp/${encodeURIComponent(name)}/${verb}`;
    await callEngine(target, path, { method: "POST", timeoutMs: CONNECT_MS });
  }
  await refreshMcpEvidence(config, workspace);
}

function hasEngineSignIn(entry: unknown): boolean {
  return isRecord(entry) && entry.type === "remote" && entry.oauth !== false;
}
