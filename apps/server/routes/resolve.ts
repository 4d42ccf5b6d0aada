// The workspace that a request names, with its folder brought up to date.

import { resolveWorkspaceOpencodeConnection } from "../engine/proxy/connection.ts";
import { reloadOpencodeEngine } from "../engine/sync/reload.ts";
import { errorMessage } from "../platform/base/errors.ts";
import { createServerLogger } from "../platform/log/logger.ts";
import type { ReloadReason, ServerConfig, WorkspaceInfo } from "../platform/model/types.ts";
import { resolveWorkspaceWithoutBootstrap } from "../platform/model/workspace-lookup.ts";
import { reloadBaselineRefresher } from "../workspace/changes/reload-watcher.ts";
import { ensureWorkspaceFiles } from "../workspace/records/files.ts";
import { repairCommands } from "../workspace/resources/commands.ts";

export async function resolveWorkspace(config: ServerConfig, id: string): Promise<WorkspaceInfo> {
  const workspace = await resolveWorkspaceWithoutBootstrap(config, id);
  // A remote workspace has no folder here, whatever its record says.
  if (config.readOnly || workspace.workspaceType === "remote") return workspace;
  const reasons = await bootstrap(workspace);
  if (reasons.length > 0) {
    await reloadBaselineRefresher.get(config)?.(workspace.id, reasons);
    reloadOpencodeEngineAfterInternalBootstrap(config, workspace);
  }
  return workspace;
}

async function bootstrap(workspace: WorkspaceInfo): Promise<ReloadReason[]> {
  const { reloadReasons } = await ensureWorkspaceFiles(workspace.path, workspace.preset || "starter");
  const repaired = await repairCommands(workspace.path);
  return repaired ? [...reloadReasons, "commands"] : reloadReasons;
}

/** The request does not wait for it. */
export function reloadOpencodeEngineAfterInternalBootstrap(
  config: ServerConfig,
  workspace: WorkspaceInfo,
): void {
  if (!resolveWorkspaceOpencodeConnection(config, workspace).baseUrl?.trim()) return;
  reloadOpencodeEngine(config, workspace, undefined, { reason: "workspace_bootstrap" }).catch((error) => {
    const message = `Bootstrap engine reload failed for workspace ${workspace.id}.`;
    createServerLogger(config).log("error", message, {
      "workspace.id": workspace.id,
      "engine.reload.failure": errorMessage(error),
    });
  });
}
