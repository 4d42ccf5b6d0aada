// A plugin's files in the workspace. The workspace may contain links to anywhere, so every write and every deletion
// first finds out the real place.
import { lstat, rm, rmdir } from "node:fs/promises";
import { join, posix } from "node:path";
import { hashToken } from "@tidewell/base/digests.ts";
import { ApiError, errorCode } from "@tidewell/base/errors.ts";
import { ifMissing, readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { requireEntryWithin } from "../../workspace/files/real-place.ts";
import { replaceWithContent } from "../../workspace/files/replace-file.ts";
import { MAX_COMPONENT_BYTES } from "./contracts.ts";
import type { Fingerprints } from "./mcp-servers.ts";

/** A file by its path from the workspace's root, with "/" as separator. */
export interface PlacedFile {
  path: string;
  content: string;
}

/** Returns the folders that must be made for these files. */
export async function missingFolders(root: string, files: readonly PlacedFile[]): Promise<string[]> {
  const missing: string[] = [];
  for (const folder of foldersOf(files)) if (!(await isThere(root, folder))) missing.push(folder);
  return missing;
}

/** All folders on the way to these files. */
export function foldersOf(files: readonly PlacedFile[]): Set<string> {
  const folders = new Set<string>();
  for (const { path } of files) {
    let folder = posix.dirname(path);
    while (folder !== "." && !folders.has(folder)) {
      folders.add(folder);
      folder = posix.dirname(folder);
    }
  }
  return folders;
}

/** Whether something exists at the path. A link counts, wherever it leads. */
export async function isThere(root: string, path: string): Promise<boolean> {
  return (await lstat(join(root, path)).catch(ifMissing)) !== undefined;
}

export async function placeFiles(root: string, files: readonly PlacedFile[]): Promise<void> {
  for (const { path, content } of files) await replaceWithContent({ root, path: join(root, path) }, content);
}

/**
 * Returns those of the plugin's files that somebody else has changed. `written` holds the digests of the plugin's own
 * texts.
 */
export async function changedFiles(root: string, written: Fingerprints): Promise<Set<string>> {
  const changed = new Set<string>();
  for (const [path, known] of Object.entries(written)) {
    const options = { maxBytes: MAX_COMPONENT_BYTES, within: root };
    // A file that is too long, or no regular one, can't be the plugin's. The empty text makes it count as changed.
    const text = await readBoundedRegularTextFile(join(root, path), options)
      .catch(ifMissing)
      .catch(() => "");
    if (text !== undefined && !known.includes(hashToken(text))) changed.add(path);
  }
  return changed;
}

/** Deletes the plugin's files. Leaves a path alone that has become a folder, or now leads out of the workspace. */
export async function removeFiles(root: string, paths: Iterable<string>): Promise<void> {
  for (const path of paths) {
    const entry = await entryInside(root, path);
    const info = entry && (await lstat(entry).catch(ifMissing));
    if (entry && info && !info.isDirectory()) await rm(entry, { force: true });
  }
}

/** Removes the empty folders and returns those that are still in use. */
export async function removeEmptyFolders(root: string, folders: readonly string[]): Promise<string[]> {
  const used: string[] = [];
  // In reverse order, so that a folder comes after the folders inside it.
  for (const folder of [...folders].sort().reverse()) {
    const entry = await entryInside(root, folder);
    if (!entry) continue;
    await rmdir(entry).catch((error) => {
      if (!["ENOENT", "ENOTDIR"].includes(errorCode(error) ?? "")) used.push(folder);
    });
  }
  return used;
}

async function entryInside(root: string, path: string): Promise<string | undefined> {
  try {
    return await requireEntryWithin(root, join(root, path));
  } catch (error) {
    if (error instanceof ApiError) return undefined;
    throw error;
  }
}
