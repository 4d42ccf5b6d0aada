// The workspace that a request names, ready to be worked in.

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
/** An engine takes longer than this from a request to the files of a folder that it loads for it. */
const SHARED_LOOK_MS = 50;
/** When a workspace's folder held nothing new, by id. */
const lastLooks = perConfigState(() => new Map<string, number>());

export async function resolveWorkspace(config: ServerConfig, id: string): Promise<WorkspaceInfo> {
  const workspace = await resolveWorkspaceWithoutBootstrap(config, id);
  // A remote workspace has no folder here, whatever its record says.
  if (!config.readOnly && workspace.workspaceType !== "remote") {
    await whileFolderAnswers(workspace.path, () => prepareWorkspace(config, workspace));
  }
  return workspace;
}

/**
 * Before a request reaches the engine, which would read a new engine file of the folder by itself. A look at the disk
 * costs as much as a tenth of a small read: reads of one moment share it, and all else gets its own.
 */
export async function settleNewSettings(config: ServerConfig, id: string, isRead = false): Promise<void> {
  const { workspaceType, path } = findWorkspace(config, id);
  if (workspaceType === "remote") return;
  const looks = lastLooks(config);
  const now = performance.now();
  if (isRead && now - (looks.get(id) ?? -Infinity) < SHARED_LOOK_MS) return;
  if (await whileFolderAnswers(path, () => hasNewSettings(path))) await resolveWorkspace(config, id);
  // Only now: whoever comes meanwhile waits for the move, too.
  looks.set(id, now);
}

/** Brings a workspace's files up to date, which nearly every request does; what changed reaches the engine. */
async function prepareWorkspace(config: ServerConfig, workspace: WorkspaceInfo): Promise<void> {
  const { reloadReasons } = await prepareWorkspaceFolder(config, workspace);
  const repaired = await repairCommands(workspace.path);
  const reasons = repaired ? [...reloadReasons, "commands" as const] : reloadReasons;
  if (reasons.length === 0) return;
  await reloadBaselineRefresher.get(config)?.(workspace.id, reasons);
  reloadOpencodeEngineAfterInternalBootstrap(config, workspace);
  // The folder's settings hold for all workspaces now, from the next turn on.
  if (reloadReasons.includes("config")) enginePoolForConfig(config)?.renewSoon(BOOTSTRAP_REASON);
}

/** The request does not wait for it. */
function reloadOpencodeEngineAfterInternalBootstrap(config: ServerConfig, workspace: WorkspaceInfo): void {
  if (!resolveWorkspaceOpencodeConnection(config, workspace).baseUrl?.trim()) return;
  // `manual`, since the pool compares only the file that the server writes, and this change was made elsewhere.
  const options = { reason: BOOTSTRAP_REASON, manual: true };
  reloadOpencodeEngine(config, workspace, undefined, options).catch((error) => {
    const message = `Bootstrap engine reload failed for workspace ${workspace.id}.`;
    createServerLogger(config).log("error", message, {
      "workspace.id": workspace.id,
      "engine.reload.failure": errorMessage(error),
    });
  });
}
