// Finds the workspace that a request names, and prepares its folder.

import { errorMessage } from "@tidewell/base/errors.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { workspaceOpencodeConfigCandidates } from "@tidewell/paths";
import type { EngineRequestFacts } from "../engine/calls/path.ts";
import { enginePoolForConfig } from "../engine/process/pool/for-config.ts";
import { engineTarget } from "../engine/proxy/connection.ts";
import { haveFilesReadAgain, reloadOpencodeEngine } from "../engine/sync/reload.ts";
import { createServerLogger } from "../platform/log/logger.ts";
import { perConfigState } from "../platform/model/per-config.ts";
import { whileFolderAnswers } from "../platform/model/silent-drive.ts";
import type { ServerConfig, WorkspaceInfo } from "../platform/model/types.ts";
import { findWorkspace, resolveWorkspaceWithoutBootstrap } from "../platform/model/workspace-lookup.ts";
import { reloadBaselineRefresher } from "../workspace/changes/reload-watcher.ts";
import { folderSettingsFiles, refusedSettingsIn } from "../workspace/records/engine-config-view.ts";
import { prepareWorkspaceFolder } from "../workspace/records/folder.ts";
import { markOf, markOfReadOnce } from "../workspace/resources/changed-code.ts";
import { repairCommands } from "../workspace/resources/commands.ts";
import { hasNewSettings } from "../workspace/trust/adopt-engine-config.ts";

const BOOTSTRAP_REASON = "workspace_bootstrap";
/**
 * How long reads share one check of the folder. An engine takes longer than this from a request to reading the folder's
 * files.
 */
const SHARED_LOOK_MS = 50;

/** The engine answers these requests from texts and code that it has read only once. */
const TELLS_TEXTS = /^\/(?:agent|command|skill|experimental\/tool\/ids)$/;

/** These requests stop a turn, or answer what it asks. They need nothing of the folder, and nobody waits to stop. */
const STOPS_AND_ANSWERS = /\/(?:abort|reply|reject|permissions\/[^/]+)$/;

/** What was last seen of the files that a folder brings for the engine. */
interface Look {
  at: number;
  /** The places where the engine looks for settings there. */
  files: string[];
  /** A text that changes with the content of these files. */
  mark: string;
  /** A text that changes with the folder's commands, skills, agents, plugins and tools. */
  markOfOthers: string;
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
 * Takes up new files of the folder before a request reaches the engine, which wouldn't notice them, or would read them by
 * itself. A check of the settings costs a tenth of a small read. So reads at the same moment share it, and all other
 * requests check themselves. Commands, skills, agents, plugins and tools, which a `git pull` may have changed as well,
 * are checked only for a turn, and for requests that list them.
 */
export async function settleNewFiles(
  config: ServerConfig,
  id: string,
  facts?: Pick<EngineRequestFacts, "isRead" | "turn" | "plain">,
): Promise<void> {
  const workspace = findWorkspace(config, id);
  const { workspaceType, path } = workspace;
  if (workspaceType === "remote") return;
  if (facts && !facts.isRead && STOPS_AND_ANSWERS.test(facts.plain)) return;
  const isWhole = !facts || facts.turn !== undefined || TELLS_TEXTS.test(facts.plain);
  const { last, chain } = looks(config);
  const isNews = async () => {
    const known = last.get(id);
    const now = performance.now();
    if (!known?.isSettled || (await markOf(known.files)) !== known.mark) return true;
    if (isWhole && (await markOfReadOnce(path)) !== known.markOfOthers) return true;
    known.at = now;
    return false;
  };
  const isShared = facts?.isRead && !isWhole;
  if (isShared && performance.now() - (last.get(id)?.at ?? -Infinity) < SHARED_LOOK_MS) return;
  if (!(await whileFolderAnswers(path, isNews))) return;
  // Requests that come meanwhile wait, too.
  await chain.run(id, async () => {
    if (!(await whileFolderAnswers(path, isNews))) return;
    const known = last.get(id);
    const look = await whileFolderAnswers(path, async () => {
      if (await hasNewSettings(path)) await resolveWorkspace(config, id);
      return { ...(await marksOf(path)), isSettled: !(await hasNewSettings(path)) };
    });
    // Other requests leave new texts and code to the next turn, as reading them again ends the folder's MCP servers.
    const isChanged =
      known && (look.mark !== known.mark || (isWhole && look.markOfOthers !== known.markOfOthers));
    // While a merge is going on, the engine would refuse the folder. It works on with the settings that it knows.
    if (isChanged && !(await refusedSettingsIn(look.files))) await haveFilesReadAgain(config, workspace);
    const { markOfOthers } = isChanged || !known ? look : known;
    // The next read looks for itself: the engine is about to load the folder again.
    last.set(id, { ...look, markOfOthers, at: -Infinity });
  });
}

/**
 * Notes a folder's files before the server itself has the engine load it, as they may change before the first request.
 */
export async function noteFirstFiles(config: ServerConfig, workspace: WorkspaceInfo): Promise<void> {
  const { id, path, workspaceType } = workspace;
  const { last } = looks(config);
  if (workspaceType === "remote" || last.has(id)) return;
  const marks = await whileFolderAnswers(path, () => marksOf(path));
  if (!last.has(id)) last.set(id, { ...marks, isSettled: false, at: -Infinity });
}

/** Runs a reload that has the engine read the folder's files. It counts for the files as they are before. */
export async function readingFiles(
  config: ServerConfig,
  { id, path }: WorkspaceInfo,
  reload: () => Promise<boolean>,
): Promise<boolean> {
  const marks = await whileFolderAnswers(path, () => marksOf(path));
  const isRead = await reload();
  if (isRead) looks(config).last.set(id, { ...marks, isSettled: true, at: -Infinity });
  return isRead;
}

async function marksOf(workspaceRoot: string): Promise<Pick<Look, "files" | "mark" | "markOfOthers">> {
  const kept = await folderSettingsFiles(workspaceRoot);
  const files = [...workspaceOpencodeConfigCandidates(workspaceRoot), ...kept];
  const [mark, markOfOthers] = await Promise.all([markOf(files), markOfReadOnce(workspaceRoot)]);
  return { files, mark, markOfOthers };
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
  if (!engineTarget(config, workspace)) return;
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
