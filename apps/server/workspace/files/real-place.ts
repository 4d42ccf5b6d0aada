// Finds the real place of a path. A workspace may contain links to anywhere, and may get new ones at any moment.
import type { Stats } from "node:fs";
import { type FileHandle, lstat, stat } from "node:fs/promises";
import { basename, dirname, join, relative, sep } from "node:path";
import { liesWithin, realTarget, writtenPath } from "@tidewell/base/contain.ts";
import { ApiError, errorCode } from "@tidewell/base/errors.ts";
import { ifMissing, openRegularFile } from "@tidewell/base/read-file.ts";
import { traversal } from "./paths.ts";

/** Returns the path without links. It must lie inside the folder, whether or not something exists there. */
export async function requireRealPathWithin(root: string, path: string): Promise<string> {
  try {
    const [realRoot, real] = await Promise.all([realTarget(root), realTarget(path)]);
    if (liesWithin(realRoot, real)) return real;
  } catch (error) {
    if (!isEscape(error)) throw error;
  }
  throw traversal(await findLink(root, path));
}

/** Returns the first link on the way from the root to the path. Undefined if the path doesn't lie below the root. */
async function findLink(root: string, path: string): Promise<string | undefined> {
  if (!liesWithin(root, path)) return undefined;
  let place = root;
  for (const name of relative(root, path).split(sep)) {
    place = join(place, name);
    const info = await lstat(place).catch(() => undefined);
    if (!info) return undefined;
    if (info.isSymbolicLink()) return place;
  }
  return undefined;
}

/**
 * Returns the directory entry itself, to replace, move or remove it. If the entry is a link, the link isn't followed.
 */
export async function requireEntryWithin(root: string, path: string): Promise<string> {
  return join(await requireRealPathWithin(root, dirname(path)), basename(path));
}

/**
 * Returns the real places of directory entries, for the host who decides about them. An entry outside the folder keeps
 * its given path; the change itself will refuse it.
 */
export async function entryPlaces(root: string, paths: readonly string[]): Promise<string[]> {
  const roots = [root, await realTarget(root)];
  return Promise.all(
    paths.map(async (path) => {
      const folder = await writtenPath(root, dirname(path)).catch(() => undefined);
      const isInside = folder !== undefined && roots.some((one) => liesWithin(one, folder));
      return isInside ? join(folder, basename(path)) : path;
    }),
  );
}

/** Returns the metadata of a path inside the folder, or undefined if nothing exists there. */
export async function statWithin(root: string, path: string): Promise<Stats | undefined> {
  return stat(await requireRealPathWithin(root, path)).catch(ifMissing);
}

/**
 * Opens a regular file inside the folder for reading, or returns undefined if there is none. The caller must close the
 * file.
 */
export async function openWithin(root: string, path: string): Promise<FileHandle | undefined> {
  const real = await requireRealPathWithin(root, path);
  try {
    return await openRegularFile(real, { within: root });
  } catch (error) {
    if (error instanceof ApiError) {
      if (isEscape(error)) throw traversal();
      return undefined;
    }
    return ifMissing(error);
  }
}

function isEscape(error: unknown): boolean {
  return errorCode(error) === "path_escape";
}

export function kindOf(stats: Stats): "file" | "dir" | "other" {
  if (stats.isFile()) return "file";
  return stats.isDirectory() ? "dir" : "other";
}
