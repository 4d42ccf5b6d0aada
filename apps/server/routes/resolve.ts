// Finds the workspace that a request names, and prepares its folder.

import { stat } from "node:fs/promises";
import { errorMessage } from "@tidewell/base/errors.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { globalEngineConfigEnabled, workspaceOpencodeConfigCandidates } from "@tidewell/paths";
import { enginePoolForConfig } from "../engine/process/pool/for-config.ts";
import { resolveWorkspaceOpencodeConnection } from "../engine/proxy/connection.ts";
import { haveFilesReadAgain, reloadOpencodeEngine } from "../engine/sync/reload.ts";
import { createServerLogger } from "../platform/log/logger.ts";
import { perConfigState } from "../platform/model/per-config.ts";
import { whileFolderAnswers } from "../platform/model/silent-drive.ts";
import type { ServerConfig, WorkspaceInfo } from "../platform/model/types.ts";
import { findWorkspace, resolveWorkspaceWithoutBootstrap } from "../platform/model/workspace-lookup.ts";
import { reloadBaselineRefresher } from "../workspace/changes/reload-watcher.ts";
import { findRefusedSettings, keptSettingsFiles } from "../workspace/records/engine-config-view.ts";
import { prepareWorkspaceFolder } from "../workspace/records/folder.ts";
import { repairCommands } from "../workspace/resources/commands.ts";
import { hasNewSettings } from "../workspace/trust/adopt-engine-config.ts";

const BOOTSTRAP_REASON = "workspace_bootstrap";
/**
 * How long reads share one check of the folder. An engine takes longer than this from a request to reading the folder's
 * files.
 */
const SHARED_LOOK_MS = 50;

/** What was last seen of the settings that a folder brings. */
interface Look {
  at: number;
  /** The places where the engine looks for settings there. */
  files: string[];
  /** Tells these files from any later ones. */
  mark: string;
  /** False while settings wait for a decision. */
  isSettled: boolean;
}

const looks = perConfigState(() => ({ last: new Map<string, Look>(), chain: new KeyedChain() }));

export async function resolveWorkspace(config: ServerConfig, id: string): Promise<WorkspaceInfo> {
  const workspace = await resolveWorkspaceWithoutBootstrap(config, id);
  // Skip remote workspaces. They have no folder here, even if their record names one.
  if (!config.readOnly && workspace.workspaceType !== "remote") {
    await whileFolderAnswers(workspace.path, () => prepareWorkspace(config, workspace));
  }
  return workspace;
}

/**
 * Takes up new settings of the folder before a request reaches the engine, which wouldn't notice them, or would read
 * them by itself. A check of the disk costs a tenth of a small read. So reads at the same moment share it, and all other
 * requests check themselves.
 */
export async function settleNewSettings(config: ServerConfig, id: string, isRead = false): Promise<void> {
  const workspace = findWorkspace(config, id);
  const { workspaceType, path } = workspace;
  if (workspaceType === "remote" || !globalEngineConfigEnabled()) return;
  const { last, chain } = looks(config);
  const isNews = async () => {
    const known = last.get(id);
    const now = performance.now();
    if (!known?.isSettled || (await markOf(known.files)) !== known.mark) return true;
    known.at = now;
    return false;
  };
  if (isRead && performance.now() - (last.get(id)?.at ?? -Infinity) < SHARED_LOOK_MS) return;
  if (!(await whileFolderAnswers(path, isNews))) return;
  // Requests that come meanwhile wait, too.
  await chain.run(id, async () => {
    if (!(await whileFolderAnswers(path, isNews))) return;
    const known = last.get(id);
    const look = await whileFolderAnswers(path, async () => {
      if (await hasNewSettings(path)) await resolveWorkspace(config, id);
      const places = [...workspaceOpencodeConfigCandidates(path), ...(await keptSettingsFiles(path))];
      const files = [...new Set(places)];
      return { files, mark: await markOf(files), isSettled: !(await hasNewSettings(path)) };
    });
    // While a merge is going on, the engine would refuse the folder. It works on with the settings that it knows.
    if (known && look.mark !== known.mark && !(await findRefusedSettings(path)))
      await haveFilesReadAgain(config, workspace);
    // The next read looks for itself: the engine is about to load the folder again.
    last.set(id, { ...look, at: -Infinity });
  });
}

async function markOf(files: readonly string[]): Promise<string> {
  const marks = await Promise.all(
    files.map((file) =>
      stat(file).then(
        ({ ino, size, mtimeMs }) => [file, ino, size, mtimeMs].join(" "),
        () => "",
      ),
    ),
  );
  return marks.filter(Boolean).join("\n");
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
