// Keeps paths inside a folder.
import { readlink, realpath } from "node:fs/promises";
import { basename, dirname, isAbsolute, join, relative, resolve, sep } from "node:path";
import { ApiError, errorCode } from "./errors.ts";

/** As many links in a row as operating systems follow. */
export const MAX_LINKS = 40;

/**
 * Joins the segments to the root's real path, and throws if the result lies outside. Links are followed for this check
 * only. They count on the way to a missing file, too, as making that file must not lead outside.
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
 * Returns the real place of a file that is written at this path. That is the path itself, unless a link below the root
 * leads elsewhere. Links above the root don't count.
 */
export async function writtenPath(root: string, path: string): Promise<string> {
  const target = await realTarget(path);
  const unlinked = resolve(await realTarget(root), relative(root, path));
  return target === unlinked ? path : target;
}

/**
 * Returns the real path of a place, to compare places whatever links lead there. A path that leads nowhere is returned
 * unchanged.
 */
export function canonicalPath(path: string): Promise<string> {
  return realTarget(path).catch(() => path);
}

/** Checks a file's name against the shortest limit among file systems. */
export function assertNameLength(name: string): void {
  if (Buffer.byteLength(name) > 255) throw pathTooLong();
}

export function assertAbsolute(path: string): void {
  if (!isAbsolute(path)) throw new ApiError(400, "invalid_path", "Path must be absolute");
}

/** Whether an absolute, normalised path is the root or lies below it. Only compares the texts. */
export function liesWithin(root: string, path: string): boolean {
  return path === root || path.startsWith(root.endsWith(sep) ? root : root + sep);
}

/** Returns the innermost of the folders that contains the path, or undefined. All must be real paths. */
export function innermostHolding(folders: readonly string[], path: string): string | undefined {
  return folders
    .filter((folder) => liesWithin(folder, path))
    .reduce<string | undefined>((one, other) => (one && one.length >= other.length ? one : other), undefined);
}

/** Returns the folders above, the nearest first. */
export function parentsOf(path: string): string[] {
  const parent = dirname(path);
  return parent === path ? [] : [parent, ...parentsOf(parent)];
}

/** Returns the real path, whether or not something exists there. */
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
  // A broken link: a file written through it appears at its target.
  if (link !== undefined) return realTarget(resolve(realParent, link), linksLeft - 1);
  return join(realParent, basename(path));
}

function escapes(): ApiError {
  return new ApiError(400, "path_escape", "Path escapes workspace root");
}

function pathTooLong(): ApiError {
  return new ApiError(400, "path_too_long", "A name in the path is too long");
}
