// The workspace that a request names, ready to be worked in.
import { resolveWorkspaceOpencodeConnection } from "../engine/proxy/connection.ts";
import { reloadOpencodeEngine } from "../engine/sync/reload.ts";
import { errorMessage } from "../platform/base/errors.ts";
import { createServerLogger } from "../platform/log/logger.ts";
import type { ServerConfig, WorkspaceInfo } from "../platform/model/types.ts";
import { resolveWorkspaceWithoutBootstrap } from "../platform/model/workspace-lookup.ts";
import { reloadBaselineRefresher } from "../workspace/changes/reload-watcher.ts";
import { prepareWorkspaceFolder } from "../workspace/records/folder.ts";
import { repairCommands } from "../workspace/resources/commands.ts";

export async function resolveWorkspace(config: ServerConfig, id: string): Promise<WorkspaceInfo> {
  const workspace = await resolveWorkspaceWithoutBootstrap(config, id);
  // A remote workspace has no folder here, whatever its record says.
  if (!config.readOnly && workspace.workspaceType !== "remote") await prepareWorkspace(config, workspace);
  return workspace;
}

/** Brings a workspace's files up to date, which nearly every request does; what changed reaches the engine. */
async function prepareWorkspace(config: ServerConfig, workspace: WorkspaceInfo): Promise<void> {
  const { reloadReasons } = await prepareWorkspaceFolder(config, workspace);
  const repaired = await repairCommands(workspace.path);
  const reasons = repaired ? [...reloadReasons, "commands" as const] : reloadReasons;
  if (reasons.length === 0) return;
  await reloadBaselineRefresher.get(config)?.(workspace.id, reasons);
  reloadOpencodeEngineAfterInternalBootstrap(config, workspace);
}

/** The request does not wait for it. */
function reloadOpencodeEngineAfterInternalBootstrap(config: ServerConfig, workspace: WorkspaceInfo): void {
  if (!resolveWorkspaceOpencodeConnection(config, workspace).baseUrl?.trim()) return;
  reloadOpencodeEngine(config, workspace, undefined, { reason: "workspace_bootstrap" }).catch((error) => {
    const message = `Bootstrap engine reload failed for workspace ${workspace.id}.`;
    createServerLogger(config).log("error", message, {
      "workspace.id": workspace.id,
      "engine.reload.failure": errorMessage(error),
    });
  });
}
