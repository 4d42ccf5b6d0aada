// A workspace's folder is made once. When it is missing later, it was renamed, or lies on a drive that is not
// plugged in: an empty one in its place would be taken for the workspace, and written into. So would the one that a drive
// leaves behind where it was mounted.
import { realpath } from "node:fs/promises";
import { join, sep } from "node:path";
import { askFolder, type FolderAnswer } from "@tidewell/base/answering-folder.ts";
import { ApiError, errorMessage } from "@tidewell/base/errors.ts";
import { mountPoints } from "@tidewell/base/mount-points.ts";
import { diskFailure } from "../../core/disk-failure.ts";
import { noteLeftOutSettings } from "../../engine/configuration/left-out-settings.ts";
import { assertEngineCanName } from "../../platform/model/engine-directory.ts";
import { perConfigState } from "../../platform/model/per-config.ts";
import {
  driveIsSilent,
  requireAnsweringFolder,
  START_WAIT_MS,
  whileFolderAnswers,
} from "../../platform/model/silent-drive.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { pathAsNamed } from "../../platform/model/workspace-records.ts";
import { createWorkspaceKvStore } from "../../platform/store/kv-store.ts";
import { tellMovedRunMode } from "../permissions/decided-run-modes.ts";
import { settingsDecision } from "../trust/settings-decision.ts";
import { type BootstrapResult, ensureWorkspaceFiles } from "./files.ts";

/** Where each workspace's folder was last seen, as the person has named it; with a slash at its end for the top of a drive. */
const store = createWorkspaceKvStore<string>({
  tableName: "workspace_folders",
  valueColumn: "path",
  parse: (path) => path,
  serialize: (path) => path,
});
/** The same in memory: every request asks. */
const seen = perConfigState(() => new Map<string, string>());

type Folder = Pick<WorkspaceInfo, "id" | "path" | "namedPath">;

/** Makes the folder ready to be served; one that was there and is gone fails. */
export async function prepareWorkspaceFolder(config: ServerConfig, folder: Folder): Promise<BootstrapResult> {
  const result = await makeReady(config, folder);
  await remember(config, [folder]).catch((error) => {
    // To read needs no room on the disk. It is tried again with the next request.
    if (!diskFailure(error)) throw error;
  });
  return result;
}

async function makeReady(config: ServerConfig, folder: Folder): Promise<BootstrapResult> {
  const { id, path } = folder;
  const answer = await requireAnsweringFolder(path);
  const place = await lastPlace(config, id);
  requireDrive(folder, answer, place);
  const result = await ensureWorkspaceFiles(path, {
    isNew: !isPlace(folder, place),
    decide: settingsDecision(config, { id, path }),
    tellRefused: (refused) => noteLeftOutSettings(config, id, refused).catch(() => {}),
  });
  // A disk that is full must not keep anybody from working here.
  if (result.changed) await tellMovedRunMode(config, path).catch(() => {});
  return result;
}

/** One write for all of them: each takes as long as the disk needs. */
async function remember(config: ServerConfig, folders: readonly Folder[]): Promise<void> {
  const places = await Promise.all(
    folders.map(async (folder) => {
      const before = await lastPlace(config, folder.id);
      const isDrive = before === topOfDrive(folder) || (await askFolder(folder.path)).isMountPoint;
      return { id: folder.id, before, now: isDrive ? topOfDrive(folder) : pathAsNamed(folder) };
    }),
  );
  const moved = places.filter(({ before, now }) => before !== now);
  if (moved.length > 0)
    await store.transact(config, (table) => {
      for (const { id, now } of moved) table.set(id, now);
    });
  for (const { id, now } of places) seen(config).set(id, now);
}

/** Before the agent begins to work there: it would make a folder that is gone anew, and write into that. */
export async function requireWorkspaceFolder(config: ServerConfig, workspace: WorkspaceInfo): Promise<void> {
  const { workspaceType, path } = workspace;
  if (workspaceType === "remote") return;
  const place = await lastPlace(config, workspace.id);
  requireDrive(workspace, await requireAnsweringFolder(path), place);
  // With the slash at its end only a folder is found.
  const real = await realpath(join(path, sep)).catch(() => undefined);
  if (real !== undefined) return assertEngineCanName(real);
  // One that was never here is another computer's, whose engine was named to this server.
  if (!isPlace(workspace, place)) return;
  throw new ApiError(409, "workspace_inaccessible", folderIsGone(pathAsNamed(workspace)), { path });
}

export function folderIsGone(path: string): string {
  return `${path} was moved or removed, or lies on a drive that is not plugged in.`;
}

/** The drive itself may have another number each time that it is plugged in. */
function requireDrive(
  folder: Folder,
  { realPath = folder.path }: FolderAnswer,
  place: string | undefined,
): void {
  // Asked anew: it may have been unplugged since the folder has answered.
  if (place !== topOfDrive(folder) || mountPoints().has(realPath)) return;
  const path = pathAsNamed(folder);
  const message = `The drive that belongs at ${path} isn't there. Plug it in or connect it again. If the folder is to do without it from now on, take it from the list and open it anew.`;
  throw new ApiError(409, "workspace_inaccessible", message, { path });
}

function topOfDrive(folder: Folder): string {
  return pathAsNamed(folder) + sep;
}

function isPlace(folder: Folder, place: string | undefined): boolean {
  return place === pathAsNamed(folder) || place === topOfDrive(folder);
}

/** The workspace is no longer served: when somebody adds it again, its folder may be made again. */
export async function forgetWorkspaceFolder(config: ServerConfig, id: string): Promise<void> {
  seen(config).delete(id);
  if (await store.has(config, id)) await store.set(config, id, "");
}

/** At start-up; a workspace that cannot be served costs one warning line, and is made ready by its first request. */
export async function prepareLocalWorkspaceFolders(config: ServerConfig): Promise<void> {
  const local = config.workspaces.filter(
    ({ workspaceType, path }) => workspaceType !== "remote" && path.trim() !== "",
  );
  // Outside the `try`: a broken database must stop the start, not just this workspace.
  for (const { id } of local) await lastPlace(config, id);
  // Asked side by side: disks may have to start first, and some drives never answer.
  const answers = await Promise.all(local.map(({ path }) => askFolder(path, START_WAIT_MS)));
  const ready: Folder[] = [];
  for (const [index, workspace] of local.entries()) {
    const { path } = workspace;
    try {
      if (answers[index]?.isSilent) throw new Error(driveIsSilent(path));
      await whileFolderAnswers(path, () => makeReady(config, workspace));
      ready.push(workspace);
    } catch (error) {
      console.error(`Failed to provision workspace files at ${path}: ${errorMessage(error)}`);
    }
  }
  await remember(config, ready).catch((error) => {
    console.error(`Failed to note where the workspaces lie: ${errorMessage(error)}`);
  });
}

async function lastPlace(config: ServerConfig, id: string): Promise<string | undefined> {
  return seen(config).get(id) ?? (await store.get(config, id));
}
