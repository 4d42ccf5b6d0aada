// Ends the agent's work in a folder that is no longer a workspace. Nobody could see this work there, or stop it.
import { isCloudName } from "../../platform/model/cloud-names.ts";
import { resolveOpencodeDirectory } from "../../platform/model/engine-directory.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { readEffectiveRuntimeOpencodeConfig } from "../../platform/store/engine-config.ts";
import { runtimeMcpMap } from "../../platform/store/engine-config-merge.ts";
import { engineAddress } from "../calls/call.ts";
import { hasInstance } from "../calls/instances.ts";
import { turnsStartingIn } from "../calls/starting-turns.ts";
import { enginePoolForConfig } from "../process/pool/for-config.ts";
import { disconnectMcpFromOpencodeEngine } from "./mcp/mcp-registration.ts";
import { activeEngineMcpServerState } from "./mcp/mcp-state.ts";
import { disposeEngineInstance, withoutMcpEvidence } from "./reload.ts";

/** Whether another workspace has the same folder. A link may have made two workspaces of one folder. */
export function isServedByAnotherName(config: ServerConfig, removed: WorkspaceInfo): boolean {
  const folderOf = (workspace: WorkspaceInfo) =>
    workspace.workspaceType === "remote" ? null : resolveOpencodeDirectory(workspace);
  const folder = folderOf(removed);
  return folder !== null && config.workspaces.some((workspace) => folderOf(workspace) === folder);
}

/** Ends work only in engines of our own. In other engines, somebody else may work in the same folder. Never fails. */
export async function endWorkInRemovedWorkspace(
  config: ServerConfig,
  workspace: WorkspaceInfo,
): Promise<void> {
  if (workspace.workspaceType === "remote") return takeBackCloudEntries(config, workspace);
  const directory = resolveOpencodeDirectory(workspace);
  if (directory === null) return;
  // Wait for starting turns. A turn that begins after the disposal would go on.
  await Promise.all(turnsStartingIn(config, directory));
  // Include replaced engines, which may still finish a turn.
  const connections = (enginePoolForConfig(config)?.connections() ?? []).filter(({ baseUrl }) =>
    hasInstance(baseUrl, directory),
  );
  const dispose = () =>
    Promise.allSettled(
      connections.map((connection) => disposeEngineInstance(config, engineAddress(connection, directory))),
    );
  await withoutMcpEvidence(activeEngineMcpServerState(config), workspace.id, dispose);
}

/**
 * Removes the cloud's MCP entries from a remote engine. They contain the member's credential, and a later sign-out
 * doesn't reach this workspace any more.
 */
async function takeBackCloudEntries(config: ServerConfig, workspace: WorkspaceInfo): Promise<void> {
  const row = await readEffectiveRuntimeOpencodeConfig(config, workspace.id).catch(() => ({}));
  const names = Object.keys(runtimeMcpMap(row)).filter(isCloudName);
  await Promise.allSettled(names.map((name) => disconnectMcpFromOpencodeEngine(config, workspace, name)));
}
