// Finds the files that a call wants to send, within the folders that the server may read, or among what was attached in
// the caller's workspace.
import type { Stats } from "node:fs";
import { realpath, stat } from "node:fs/promises";
import { isAbsolute, resolve } from "node:path";
import { realFolder } from "@tidewell/base/answering-folder.ts";
import { innermostHolding } from "@tidewell/base/contain.ts";
import { ApiError, errorCode } from "@tidewell/base/errors.ts";
import { ifMissing } from "@tidewell/base/read-file.ts";
import { asStored } from "@tidewell/base/stored-name.ts";
import { type JsonRecord, nonBlank } from "@tidewell/base/values.ts";
import { realFolderOfCopy } from "../../engine/calls/kept-copies.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { pathAsNamed } from "../../platform/model/workspace-records.ts";

/** Limit for each file, and for all files of one call together. */
export const DIRECT_UPLOAD_MAX_BYTES = 4 * 1024 * 1024;

export interface AuthorizedFile {
  /** Real path of the file, without links. */
  path: string;
  /** The folder that holds the real path, from which no link may lead out. */
  root: string;
}

/**
 * Finds a file. An absolute path may lie in any authorised folder. A relative one is searched in the caller's own
 * workspace only, as another workspace may hold a file of the same name.
 */
export async function resolveAuthorizedFile(
  config: ServerConfig,
  context: JsonRecord,
  requested: string,
): Promise<AuthorizedFile> {
  const roots = await authorizedFolders(config);
  if (roots.length === 0) {
    throw new ApiError(400, "invalid_payload", "No authorized workspace roots are available.");
  }
  const folders = await callersFolders(context, roots);
  const workspace = folders.at(-1);
  const candidates = isAbsolute(requested)
    ? [requested]
    : folders.map((folder) => resolve(folder, requested));
  for (const candidate of candidates) {
    const path = await realpath(await asStored(candidate)).catch(ifNoSuchPath);
    if (!path) continue;
    const attached = workspace && (await realFolderOfCopy(workspace, candidate));
    const root = innermostHolding(attached ? [...roots, attached] : roots, path);
    if (!root) continue;
    const info = await stat(path).catch(ifMissing);
    if (!info?.isFile()) continue;
    assertUploadSize(info);
    return { path, root };
  }
  const message = "File was not found inside an authorized workspace root.";
  throw new ApiError(404, "file_not_found", message, { path: requested });
}

/** Returns the real paths of the folders whose files may be sent. */
async function authorizedFolders({ workspaces, authorizedRoots }: ServerConfig): Promise<string[]> {
  // The path of a remote workspace belongs to another computer.
  const local = workspaces.filter(({ workspaceType, path }) => workspaceType !== "remote" && path.trim());
  const known = new Set(local.map(pathAsNamed));
  // Don't ask for the workspaces' own folders: the drive of one that hangs would keep all others waiting.
  const others = authorizedRoots.filter((root) => root.trim() && !known.has(resolve(root)));
  const found = await Promise.all(others.map((root) => realFolder(root)));
  return [...new Set([...local.map(({ path }) => path), ...found])];
}

/** Treats a path that no file can have as missing, too. */
function ifNoSuchPath(error: unknown): undefined {
  const code = errorCode(error);
  if (code !== "ENAMETOOLONG" && code !== "ERR_INVALID_ARG_VALUE") ifMissing(error);
}

/** Returns the folder in which the caller works, then the authorised folder around it. */
async function callersFolders(
  { directory, worktree }: JsonRecord,
  roots: readonly string[],
): Promise<readonly string[]> {
  const named = nonBlank(directory) ?? nonBlank(worktree);
  if (named === undefined) return roots.length === 1 ? roots : [];
  const folder = await realFolder(named);
  const root = innermostHolding(roots, folder);
  return root === undefined ? [] : [folder, root];
}

function assertUploadSize({ size }: Stats): void {
  if (size > 0 && size <= DIRECT_UPLOAD_MAX_BYTES) return;
  const message = `Direct uploads support files up to ${DIRECT_UPLOAD_MAX_BYTES} bytes.`;
  throw new ApiError(413, "file_too_large", message, { size, maxBytes: DIRECT_UPLOAD_MAX_BYTES });
}
