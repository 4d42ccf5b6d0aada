// Replaces a file's content, unless the file has changed since the writer has read it.
import type { Stats } from "node:fs";
import { chmod, rename, stat, utimes } from "node:fs/promises";
import { dirname } from "node:path";
import { ApiError, errorCode } from "@tidewell/base/errors.ts";
import { changedMeanwhile, changeFile, writeFileAtomic } from "@tidewell/base/files.ts";
import { ensureDir } from "@tidewell/base/own-files.ts";
import { ifMissing } from "@tidewell/base/read-file.ts";
import { invalidPath } from "./paths.ts";
import { requireEntryWithin, requireRealPathWithin } from "./real-place.ts";

export interface Replacement {
  /** The folder that the file may not leave. */
  root: string;
  path: string;
  /** Modification time of the file when the writer read it. If absent, any file is replaced. */
  baseUpdatedAt?: number;
}

/** Returns the present file's metadata if it may be replaced, or undefined if there is no file yet. */
export async function checkReplaceable({
  root,
  path,
  baseUpdatedAt,
}: Replacement): Promise<Stats | undefined> {
  const current = await stat(await requireRealPathWithin(root, path)).catch(ifMissing);
  if (!current) return undefined;
  if (!current.isFile()) throw invalidPath("Path must point to a file");
  const currentUpdatedAt = current.mtimeMs;
  if (baseUpdatedAt !== undefined && baseUpdatedAt !== currentUpdatedAt) {
    const message = "File changed since it was loaded";
    throw new ApiError(409, "conflict", message, { baseUpdatedAt, currentUpdatedAt });
  }
  return current;
}

/**
 * Writes the file in one step and returns its new metadata. If a link stands in its place, the link itself is replaced.
 */
export function replaceWithContent(replacement: Replacement, content: string | Uint8Array): Promise<Stats> {
  return replace(replacement, async (entry, recheck) => {
    await writeFileAtomic(entry, content, { replaceLink: true, beforeReplacing: recheck });
  });
}

/** Works like `replaceWithContent`, with a finished file on the same disk. */
export function replaceWithFile(replacement: Replacement, finished: string): Promise<Stats> {
  return replace(replacement, async (entry, recheck) => {
    await ensureDir(dirname(entry));
    const current = await recheck();
    if (current) await chmod(finished, current.mode & 0o7777);
    await rename(finished, entry);
  });
}

function replace(
  replacement: Replacement,
  put: (entry: string, recheck: () => Promise<Stats | undefined>) => Promise<void>,
): Promise<Stats> {
  const { root, path } = replacement;
  return changeFile(path, async () => {
    const before = await checkReplaceable(replacement);
    const entry = await requireEntryWithin(root, path);
    const recheck = async () => {
      const current = await checkReplaceable(replacement);
      if ((await requireEntryWithin(root, path)) !== entry) throw changedMeanwhile(path);
      return current;
    };
    try {
      await put(entry, recheck);
    } catch (error) {
      throw isFolderInTheWay(error) ? invalidPath("A folder on the way to the path is a file") : error;
    }
    return distinctFrom(before, entry);
  });
}

function isFolderInTheWay(error: unknown): boolean {
  return ["ENOTDIR", "EEXIST"].includes(errorCode(error) ?? "");
}

/**
 * Makes sure that the modification time has changed, even if the file system's clock has not ticked between two writes.
 */
async function distinctFrom(before: Stats | undefined, path: string): Promise<Stats> {
  const after = await stat(path);
  if (after.mtimeMs !== before?.mtimeMs) return after;
  await utimes(path, after.atime, new Date(Math.floor(after.mtimeMs) + 1));
  return stat(path);
}
