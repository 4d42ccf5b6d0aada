// Keeping paths inside a folder.
import { readlink, realpath } from "node:fs/promises";
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from "node:path";
import { ApiError, errorCode } from "./errors.ts";

/** As many links in a row as operating systems follow. */
const MAX_LINKS = 40;

/**
 * The segments joined onto the root's real path. Links are followed for the check only, also on the way
 * to something that does not exist yet: creating it must not lead outside either.
 */
export async function resolveWithinRoot(root: string, ...segments: string[]): Promise<string> {
  if (segments.some((segment) => segment.includes("\0"))) {
    throw new ApiError(400, "invalid_path", "Path must not hold a null character");
  }
  const realRoot = await realpath(root);
  const candidate = resolve(realRoot, ...segments);
  if (!liesWithin(realRoot, await realTarget(candidate))) throw escapes();
  return candidate;
}

/**
 * Where a file that is written at this path comes to lie: at the path itself, unless a link on the way leads
 * elsewhere. Links on the way to the root do not count.
 */
export async function writtenPath(root: string, path: string): Promise<string> {
  const target = await realTarget(path);
  const unlinked = resolve(await realTarget(root), relative(root, path));
  return target === unlinked ? path : target;
}

/** The one name of a place for comparisons, whatever links lead there; a path that leads nowhere stays as it is. */
export function canonicalPath(path: string): Promise<string> {
  return realTarget(path).catch(() => path);
}

/** What every file system takes as the name of one file. */
export function assertNameLength(name: string): void {
  if (Buffer.byteLength(name) > 255) throw pathTooLong();
}

export function assertAbsolute(path: string): void {
  if (!isAbsolute(path)) throw new ApiError(400, "invalid_path", "Path must be absolute");
}

/** Whether an absolute, normalised path is the root or lies below it; it looks at the texts only. */
export function liesWithin(root: string, path: string): boolean {
  return path === root || path.startsWith(root.endsWith(sep) ? root : root + sep);
}

/** Of folders inside each other the innermost one that holds the path; undefined if none does. All are real paths. */
export function innermostHolding(folders: readonly string[], path: string): string | undefined {
  return folders
    .filter((folder) => liesWithin(folder, path))
    .reduce<string | undefined>((one, other) => (one && one.length >= other.length ? one : other), undefined);
}

/** The folders above, the nearest first. */
export function parentsOf(path: string): string[] {
  const parent = dirname(path);
  return parent === path ? [] : [parent, ...parentsOf(parent)];
}

/** Where a path leads, whether or not something is there. */
export async function realTarget(path: string, linksLeft = MAX_LINKS): Promise<string> {
  try {
    return await realpath(path);
  } catch (error) {
    if (errorCode(error) === "ENAMETOOLONG") throw pathTooLong();
    if (errorCode(error) === "ELOOP" || linksLeft === 0) throw escapes();
  }
  const parent = dirname(path);
  if (parent === path) return path;
  assertNameLength(basename(path));
  const realParent = await realTarget(parent, linksLeft);
  const link = await readlink(path).catch(() => undefined);
  // A link to nothing: a file written through it appears at its target.
  if (link !== undefined) return realTarget(resolve(realParent, link), linksLeft - 1);
  return join(realParent, basename(path));
}

function escapes(): ApiError {
  return new ApiError(400, "path_escape", "Path escapes workspace root");
}

function pathTooLong(): ApiError {
  return new ApiError(400, "path_too_long", "A name in the path is too long");
}
