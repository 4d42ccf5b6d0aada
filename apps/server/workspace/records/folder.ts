// A workspace's folder is made once. When it is missing later, it was renamed, or lies on a drive that is not
// plugged in: an empty one in its place would be taken for the workspace, and written into.
import { realpath } from "node:fs/promises";
import { join, sep } from "node:path";
import { ApiError, errorMessage } from "@tidewell/base/errors.ts";
import { diskFailure } from "../../core/disk-failure.ts";
import { noteLeftOutSettings } from "../../engine/configuration/left-out-settings.ts";
import { assertEngineCanName } from "../../platform/model/engine-directory.ts";
import { perConfigState } from "../../platform/model/per-config.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { pathAsNamed } from "../../platform/model/workspace-records.ts";
import { createWorkspaceKvStore } from "../../platform/store/kv-store.ts";
import { tellMovedRunMode } from "../permissions/decided-run-modes.ts";
import { settingsDecision } from "../trust/settings-decision.ts";
import { type BootstrapResult, ensureWorkspaceFiles } from "./files.ts";

/** Where each workspace's folder was last seen, as the person has named it. */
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
  const result = await ensureWorkspaceFiles(path, {
    isNew: !(await wasSeen(config, folder)),
    decide: settingsDecision(config, { id, path }),
    tellRefused: (refused) => noteLeftOutSettings(config, id, refused).catch(() => {}),
  });
  // A disk that is full must not keep anybody from working here.
  if (result.changed) await tellMovedRunMode(config, path).catch(() => {});
  return result;
}

/** One write for all of them: each takes as long as the disk needs. */
async function remember(config: ServerConfig, folders: readonly Folder[]): Promise<void> {
  const places = await Promise.all(folders.map(({ id }) => lastPlace(config, id)));
  const moved = folders.filter((folder, index) => places[index] !== pathAsNamed(folder));
  if (moved.length > 0)
    await store.transact(config, (table) => {
      for (const folder of moved) table.set(folder.id, pathAsNamed(folder));
    });
  for (const folder of folders) seen(config).set(folder.id, pathAsNamed(folder));
}

/** Before the agent begins to work there: it would make a folder that is gone anew, and write into that. */
export async function requireWorkspaceFolder(config: ServerConfig, workspace: WorkspaceInfo): Promise<void> {
  const { workspaceType, path } = workspace;
  if (workspaceType === "remote") return;
  // With the slash at its end only a folder is found.
  const real = await realpath(join(path, sep)).catch(() => undefined);
  if (real !== undefined) return assertEngineCanName(real);
  // One that was never here is another computer's, whose engine was named to this server.
  if (!(await wasSeen(config, workspace))) return;
  throw new ApiError(409, "workspace_inaccessible", folderIsGone(pathAsNamed(workspace)), { path });
}

export function folderIsGone(path: string): string {
  return `${path} was moved or removed, or lies on a drive that is not plugged in.`;
}

/** The workspace is no longer served: when somebody adds it again, its folder may be made again. */
export async function forgetWorkspaceFolder(config: ServerConfig, id: string): Promise<void> {
  seen(config).delete(id);
  if (await store.has(config, id)) await store.set(config, id, "");
}

/** At start-up; a workspace that cannot be served costs one warning line. */
export async function prepareLocalWorkspaceFolders(config: ServerConfig): Promise<void> {
  const ready: Folder[] = [];
  for (const workspace of config.workspaces) {
    const { workspaceType, path } = workspace;
    if (workspaceType === "remote" || path.trim() === "") continue;
    // Outside the `try`: a broken database must stop the start, not just this workspace.
    await lastPlace(config, workspace.id);
    try {
      await makeReady(config, workspace);
      ready.push(workspace);
    } catch (error) {
      console.error(`Failed to provision workspace files at ${path}: ${errorMessage(error)}`);
    }
  }
  await remember(config, ready).catch((error) => {
    console.error(`Failed to note where the workspaces lie: ${errorMessage(error)}`);
  });
}

async function wasSeen(config: ServerConfig, folder: Folder): Promise<boolean> {
  return (await lastPlace(config, folder.id)) === pathAsNamed(folder);
}

async function lastPlace(config: ServerConfig, id: string): Promise<string | undefined> {
  return seen(config).get(id) ?? (await store.get(config, id));
}
