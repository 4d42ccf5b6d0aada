// Makes a workspace's folder only once. If the folder is missing later, it was renamed, or is on a drive that isn't
// plugged in. An empty folder in its place would look like the workspace, and get its files. The same holds for the
// empty folder that a drive leaves where it was mounted.
import { realpath } from "node:fs/promises";
import { join, sep } from "node:path";
import { askFolder, type FolderAnswer } from "@tidewell/base/answering-folder.ts";
import { ApiError, errorMessage } from "@tidewell/base/errors.ts";
import { mountPoints } from "@tidewell/base/mount-points.ts";
import { diskFailure } from "../../core/disk-failure.ts";
import { keepCopiesOfMoved } from "../../engine/calls/kept-copies.ts";
import { noteLeftOutSettings } from "../../engine/configuration/left-out-settings.ts";
import { assertEngineCanName } from "../../platform/model/engine-directory.ts";
import { perConfigState } from "../../platform/model/per-config.ts";
import { requireNoSettings } from "../../platform/model/settings-folder.ts";
import {
  driveIsSilent,
  requireAnsweringFolder,
  START_WAIT_MS,
  whileFolderAnswers,
} from "../../platform/model/silent-drive.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { pathAsNamed } from "../../platform/model/workspace-records.ts";
import { createWorkspaceKvStore } from "../../platform/store/kv-store.ts";
import { settingsDecision } from "../trust/settings-decision.ts";
import { type BootstrapResult, ensureWorkspaceFiles } from "./files.ts";
import { hidePackages } from "./hidden-packages.ts";

/**
 * The path at which each workspace's folder was last seen, with the name that the person uses. A slash at its end marks
 * the top of a drive.
 */
const store = createWorkspaceKvStore<string>({
  tableName: "workspace_folders",
  valueColumn: "path",
  parse: (path) => path,
  serialize: (path) => path,
});
/** The same paths in memory, as every request needs them. */
const seen = perConfigState(() => new Map<string, string>());

type Folder = Pick<WorkspaceInfo, "id" | "path" | "namedPath">;

/** Prepares the folder to be served. Throws if it existed before and is gone. */
export async function prepareWorkspaceFolder(config: ServerConfig, folder: Folder): Promise<BootstrapResult> {
  const result = await makeReady(config, folder);
  await remember(config, [folder]).catch((error) => {
    // Ignore a full disk, as reading needs no space. The next request tries to store the path again.
    if (!diskFailure(error)) throw error;
  });
  return result;
}

async function makeReady(config: ServerConfig, folder: Folder): Promise<BootstrapResult> {
  const { path } = folder;
  const isNew = await requireUsablePlace(config, folder);
  const result = await takeUpFiles(config, folder, isNew);
  // Most folders have no packages, and some can't be written.
  await hidePackages(path).catch(() => {});
  // Ignore the failure if this was done before.
  if (folder.namedPath) await keepCopiesOfMoved(path, folder.namedPath).catch(() => {});
  return result;
}

/** Throws if nobody can work in the folder now. Returns whether it is new here, and may be made. */
async function requireUsablePlace(config: ServerConfig, folder: Folder): Promise<boolean> {
  const answer = await requireAnsweringFolder(folder.path);
  const place = await lastPlace(config, folder.id);
  requireDrive(folder, answer, place);
  // Asked only once, as it takes longer than all else here.
  const isKnown = isPlace(folder, seen(config).get(folder.id));
  if (!isKnown) await requireNoSettings(folder.path, config.configPath);
  return !isPlace(folder, place);
}

/** Takes up the settings that the folder brings, and tells what becomes of them. */
async function takeUpFiles(config: ServerConfig, { id, path }: Folder, isNew: boolean) {
  return ensureWorkspaceFiles(path, {
    isNew,
    decide: settingsDecision(config, { id, path }),
    tellRefused: (refused) => noteLeftOutSettings(config, id, refused).catch(() => {}),
  });
}

/** Stores the paths of all folders with one write, as each write waits for the disk. */
async function remember(config: ServerConfig, folders: readonly Folder[]): Promise<void> {
  const places = await Promise.all(
    folders.map(async (folder) => {
      const before = await lastPlace(config, folder.id);
      const isDrive = before === topOfDrive(folder) || (await isMountPoint(folder.path));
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

async function isMountPoint(path: string): Promise<boolean> {
  const { realPath } = await askFolder(path);
  return realPath !== undefined && mountPoints().has(realPath);
}

/**
 * Throws if the workspace's folder is gone. Called before the agent begins to work: the agent would make the folder
 * again, and write into that.
 */
export async function requireWorkspaceFolder(config: ServerConfig, workspace: WorkspaceInfo): Promise<void> {
  const { workspaceType, path } = workspace;
  if (workspaceType === "remote") return;
  const place = await lastPlace(config, workspace.id);
  requireDrive(workspace, await requireAnsweringFolder(path), place);
  // Add a slash to the end, so that only a folder is found.
  const real = await realpath(join(path, sep)).catch(() => undefined);
  if (real !== undefined) return assertEngineCanName(real);
  // Accept a folder that never existed here. It is on another computer, whose engine was named to this server.
  if (!isPlace(workspace, place)) return;
  throw new ApiError(409, "workspace_inaccessible", folderIsGone(pathAsNamed(workspace)), { path });
}

export function folderIsGone(path: string): string {
  return `${path} was moved or removed, or lies on a drive that is not plugged in. Its conversations are kept: they come back with the folder under its old name, or with a link of that name.`;
}

/**
 * Throws if the folder's drive isn't there. The drive is recognised by its place, as its number may change each time it
 * is plugged in.
 */
function requireDrive(
  folder: Folder,
  { realPath = folder.path }: FolderAnswer,
  place: string | undefined,
): void {
  // Read the mount points again, as the drive may have been unplugged since the folder answered.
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

/**
 * Forgets the folder of a workspace that is no longer served. If the workspace is added again, its folder may be made
 * again.
 */
export async function forgetWorkspaceFolder(config: ServerConfig, id: string): Promise<void> {
  seen(config).delete(id);
  if (await store.has(config, id)) await store.set(config, id, "");
}

/** Whether a workspace was taken from the list, and is served nowhere. */
export async function isForgottenFolder(config: ServerConfig, id: string): Promise<boolean> {
  return config.workspaces.every((one) => one.id !== id) && (await lastPlace(config, id)) === "";
}

/**
 * Prepares the folders at the start. A workspace that can't be served causes a warning, and its first request tries
 * again.
 */
export async function prepareLocalWorkspaceFolders(config: ServerConfig): Promise<void> {
  const local = config.workspaces.filter(
    ({ workspaceType, path }) => workspaceType !== "remote" && path.trim() !== "",
  );
  // Read the paths outside the `try`: a broken database must stop the start, not only affect one workspace.
  for (const { id } of local) await lastPlace(config, id);
  // Ask all folders at the same time, as some disks have to start first, and some drives never answer.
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
