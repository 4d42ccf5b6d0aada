// Finds the workspace that a request names, and prepares its folder.

import { errorMessage } from "@tidewell/base/errors.ts";
import { enginePoolForConfig } from "../engine/process/pool/for-config.ts";
import { resolveWorkspaceOpencodeConnection } from "../engine/proxy/connection.ts";
import { reloadOpencodeEngine } from "../engine/sync/reload.ts";
import { createServerLogger } from "../platform/log/logger.ts";
import { perConfigState } from "../platform/model/per-config.ts";
import { whileFolderAnswers } from "../platform/model/silent-drive.ts";
import type { ServerConfig, WorkspaceInfo } from "../platform/model/types.ts";
import { findWorkspace, resolveWorkspaceWithoutBootstrap } from "../platform/model/workspace-lookup.ts";
import { reloadBaselineRefresher } from "../workspace/changes/reload-watcher.ts";
import { prepareWorkspaceFolder } from "../workspace/records/folder.ts";
import { repairCommands } from "../workspace/resources/commands.ts";
import { hasNewSettings } from "../workspace/trust/adopt-engine-config.ts";

const BOOTSTRAP_REASON = "workspace_bootstrap";
/**
 * How long reads share one check of the folder. An engine takes longer than this from a request to reading the folder's
 * files.
 */
const SHARED_LOOK_MS = 50;
/** The time when each workspace's folder last had no new settings, by workspace id. */
const lastLooks = perConfigState(() => new Map<string, number>());

export async function resolveWorkspace(config: ServerConfig, id: string): Promise<WorkspaceInfo> {
  const workspace = await resolveWorkspaceWithoutBootstrap(config, id);
  // Skip remote workspaces. They have no folder here, even if their record names one.
  if (!config.readOnly && workspace.workspaceType !== "remote") {
    await whileFolderAnswers(workspace.path, () => prepareWorkspace(config, workspace));
  }
  return workspace;
}

/**
 * Adopts new settings of the folder before a request reaches the engine, which would read them by itself. A check of
 * the disk costs a tenth of a small read. So reads at the same moment share it, and all other requests check
 * themselves.
 */
export async function settleNewSettings(config: ServerConfig, id: string, isRead = false): Promise<void> {
  const { workspaceType, path } = findWorkspace(config, id);
  if (workspaceType === "remote") return;
  const looks = lastLooks(config);
  const now = performance.now();
  if (isRead && now - (looks.get(id) ?? -Infinity) < SHARED_LOOK_MS) return;
  if (await whileFolderAnswers(path, () => hasNewSettings(path))) await resolveWorkspace(config, id);
  // Note the time only now, so that requests which come meanwhile wait for the adoption, too.
  looks.set(id, now);
}

/** Updates a workspace's files, which nearly every request does first. The engine gets all changes. */
async function prepareWorkspace(config: ServerConfig, workspace: WorkspaceInfo): Promise<void> {
  const { reloadReasons } = await prepareWorkspaceFolder(config, workspace);
  const repaired = await repairCommands(workspace.path);
  const reasons = repaired ? [...reloadReasons, "commands" as const] : reloadReasons;
  if (reasons.length === 0) return;
  await reloadBaselineRefresher.get(config)?.(workspace.id, reasons);
  reloadOpencodeEngineAfterInternalBootstrap(config, workspace);
  // The folder's settings now hold for all workspaces, beginning with their next turn.
  if (reloadReasons.includes("config")) enginePoolForConfig(config)?.renewSoon(BOOTSTRAP_REASON);
}

/** Reloads the engine. The request does not wait for that. */
function reloadOpencodeEngineAfterInternalBootstrap(config: ServerConfig, workspace: WorkspaceInfo): void {
  if (!resolveWorkspaceOpencodeConnection(config, workspace).baseUrl?.trim()) return;
  // Set `manual`, since the pool compares only the file that the server writes, and this change was made elsewhere.
  const options = { reason: BOOTSTRAP_REASON, manual: true };
  reloadOpencodeEngine(config, workspace, undefined, options).catch((error) => {
    const message = `Bootstrap engine reload failed for workspace ${workspace.id}.`;
    createServerLogger(config).log("error", message, {
      "workspace.id": workspace.id,
      "engine.reload.failure": errorMessage(error),
    });
  });
}
