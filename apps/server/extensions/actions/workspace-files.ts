// Finds the files that a call wants to send, inside the folders that the server may read.
import type { Stats } from "node:fs";
import { realpath, stat } from "node:fs/promises";
import { isAbsolute, resolve } from "node:path";
import { liesWithin } from "@tidewell/base/contain.ts";
import { ApiError, errorCode } from "@tidewell/base/errors.ts";
import { ifMissing } from "@tidewell/base/read-file.ts";
import { type JsonRecord, nonBlank } from "@tidewell/base/values.ts";
import type { ServerConfig } from "../../platform/model/types.ts";

/** For each file, and for all files of one call together. */
export const DIRECT_UPLOAD_MAX_BYTES = 4 * 1024 * 1024;

export interface AuthorizedFile {
  /** Without links. */
  path: string;
  /** The authorized folder in which it really lies. */
  root: string;
}

/** A relative path is looked for below the caller's folders first, then below every authorized one. */
export async function resolveAuthorizedFile(
  config: ServerConfig,
  { directory, worktree }: JsonRecord,
  requested: string,
): Promise<AuthorizedFile> {
  // A remote workspace's path is one on another computer.
  const local = config.workspaces.filter(({ workspaceType }) => workspaceType !== "remote");
  const roots = folders([...local.map(({ path }) => path), ...config.authorizedRoots]);
  if (roots.length === 0) {
    throw new ApiError(400, "invalid_payload", "No authorized workspace roots are available.");
  }
  const found = await Promise.all(roots.map((root) => realpath(root).catch(ifMissing)));
  const realRoots = found.filter((root) => root !== undefined);
  const isAuthorized = (path: string) => roots.some((root) => liesWithin(root, path));

  const bases = folders([directory, worktree, ...roots]).filter(isAuthorized);
  const candidates = isAbsolute(requested)
    ? [resolve(requested)]
    : bases.map((base) => resolve(base, requested));
  for (const candidate of candidates.filter(isAuthorized)) {
    const path = await realpath(candidate).catch(ifNoSuchPath);
    const root = path && realRoots.find((folder) => liesWithin(folder, path));
    if (!path || !root) continue;
    const info = await stat(path).catch(ifMissing);
    if (!info?.isFile()) continue;
    assertUploadSize(info);
    return { path, root };
  }
  const message = "File was not found inside an authorized workspace root.";
  throw new ApiError(404, "file_not_found", message, { path: requested });
}

/** What no file can be called is missing too. */
function ifNoSuchPath(error: unknown): undefined {
  const code = errorCode(error);
  if (code !== "ENAMETOOLONG" && code !== "ERR_INVALID_ARG_VALUE") ifMissing(error);
}

function folders(paths: readonly unknown[]): string[] {
  const given = paths.map(nonBlank).filter((path) => path !== undefined);
  return [...new Set(given.map((path) => resolve(path)))];
}

function assertUploadSize({ size }: Stats): void {
  if (size > 0 && size <= DIRECT_UPLOAD_MAX_BYTES) return;
  const message = `Direct uploads support files up to ${DIRECT_UPLOAD_MAX_BYTES} bytes.`;
  throw new ApiError(413, "file_too_large", message, { size, maxBytes: DIRECT_UPLOAD_MAX_BYTES });
}
