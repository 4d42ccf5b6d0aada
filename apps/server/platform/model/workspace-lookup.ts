// Finds a workspace by the id in a request, or by a place on this computer. Nothing here writes into the workspace.
import { resolve } from "node:path";
import { realFolder } from "@tidewell/base/answering-folder.ts";
import { innermostHolding, liesWithin } from "@tidewell/base/contain.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { resolveOpencodeDirectory } from "./engine-directory.ts";
import { requireAnsweringFolder } from "./silent-drive.ts";
import type { ServerConfig, WorkspaceInfo } from "./types.ts";
import { pathAsNamed } from "./workspace-records.ts";

/** Guests may put this before the host's own id of a workspace. */
export const GUEST_PREFIX = "rem_";

/** A copy of the record with its absolute path, which lies under an authorized root, on a drive that answers. */
export async function resolveWorkspaceWithoutBootstrap(
  config: ServerConfig,
  id: string,
): Promise<WorkspaceInfo> {
  const workspace = findWorkspace(config, id);
  // The path belongs to another computer. Here it might name something else.
  if (workspace.workspaceType === "remote") throw livesElsewhere(workspace);
  return answering(config, workspace);
}

/**
 * Works like `resolveWorkspaceWithoutBootstrap`, but also returns remote workspaces. The caller sends the request on,
 * or refuses it itself.
 */
export async function resolveWorkspaceForInspection(
  config: ServerConfig,
  id: string,
): Promise<WorkspaceInfo> {
  const workspace = findWorkspace(config, id);
  return workspace.workspaceType === "remote" ? { ...workspace } : answering(config, workspace);
}

/**
 * Whether the path is an authorised folder. Blank paths never count, as they would stand for the working directory of
 * the process.
 */
export function isAuthorizedRoot(path: string, roots: readonly string[]): boolean {
  if (!path.trim()) return false;
  const target = resolve(path);
  return roots.some((root) => root.trim() !== "" && liesWithin(resolve(root), target));
}

export function findWorkspace(config: ServerConfig, requestedId: string): WorkspaceInfo {
  const id = requestedId.trim();
  const byId = (wanted: string) => config.workspaces.find((workspace) => workspace.id === wanted);
  const isGuestId = id.startsWith(GUEST_PREFIX) && !config.formerRemoteIds?.includes(id);
  const found = byId(id) ?? (isGuestId ? byId(id.slice(GUEST_PREFIX.length)) : undefined);
  if (!found) throw new ApiError(404, "workspace_not_found", "Workspace not found");
  return found;
}

/**
 * The workspace to which a folder of this computer belongs: of several, one inside the other, the innermost. Links on the
 * way to the folder don't count.
 */
export async function workspaceHolding(
  config: ServerConfig,
  folder: string,
): Promise<WorkspaceInfo | undefined> {
  const folderOf = (workspace: WorkspaceInfo) =>
    workspace.workspaceType === "remote" ? null : resolveOpencodeDirectory(workspace);
  const folders = config.workspaces.map(folderOf).filter((folder) => folder !== null);
  const innermost = innermostHolding(folders, await realFolder(folder));
  return config.workspaces.find((workspace) => innermost !== undefined && folderOf(workspace) === innermost);
}

function livesElsewhere({ name }: WorkspaceInfo): ApiError {
  const message = `"${name}" is on another computer. From here only its conversations can be used.`;
  return new ApiError(403, "workspace_unauthorized", message);
}

/**
 * Returns the workspace once its drive answers. If its real path has changed, as the folder was moved or its drive was
 * silent at the start, the new path is noted in the configuration.
 */
async function answering(config: ServerConfig, workspace: WorkspaceInfo): Promise<WorkspaceInfo> {
  const found = authorized(config, workspace);
  const { realPath } = await requireAnsweringFolder(found.path);
  // A folder that was moved, with a link left in its place, may be back there.
  const path = realPath ?? (await requireAnsweringFolder(pathAsNamed(found))).realPath ?? found.path;
  if (path === found.path) return found;
  const moved = { path, namedPath: pathAsNamed(found) };
  config.workspaces = config.workspaces.map((one) => (one.id === found.id ? { ...one, ...moved } : one));
  return { ...found, ...moved };
}

/** Returns a workspace that may be served, without a look at its drive. */
export function authorized(config: ServerConfig, workspace: WorkspaceInfo): WorkspaceInfo {
  if (!isAuthorizedRoot(pathAsNamed(workspace), config.authorizedRoots)) {
    throw new ApiError(403, "workspace_unauthorized", "Workspace is not authorized");
  }
  return { ...workspace, path: resolve(workspace.path) };
}
