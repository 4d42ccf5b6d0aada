// Finds everything below a folder without following links. Reads a few folders at a time, so that other requests can go
// on.
import { lstat, opendir, readdir } from "node:fs/promises";
import { join } from "node:path";
import { errorCode } from "@tidewell/base/errors.ts";

const FOLDERS_AT_A_TIME = 16;

export interface Found {
  /** Path below the folder, with "/" between names. */
  path: string;
  kind: "file" | "dir";
  /** Only with `withLinks`. */
  isLink?: boolean;
}

export interface Walk {
  /** The entries, in no particular order. */
  found: Found[];
  /** Folders that could not be read. */
  skipped: string[];
}

export interface WalkOptions {
  /** Path below the folder. Limits the walk to this entry and everything below it. */
  from?: string;
  /** Names of folders to leave out, with all that they hold. */
  without?: ReadonlySet<string>;
  /** Whether links count as files, whatever they lead to. */
  withLinks?: boolean;
  signal?: AbortSignal;
}

/** Walks through the folder. Throws only when the folder itself can't be read. */
export async function walkFolder(root: string, options: WalkOptions = {}): Promise<Walk> {
  const { from = "", without, withLinks = false, signal } = options;
  const walk: Walk = { found: [], skipped: [] };
  const start = from && (await findStart(root, from, without));
  if (start) walk.found.push({ path: from, kind: start });
  const waiting = from === "" || start === "dir" ? [from] : [];
  const readNext = async (folder: string) => {
    try {
      for (const entry of await readdir(join(root, folder), { withFileTypes: true })) {
        const path = folder ? `${folder}/${entry.name}` : entry.name;
        if (entry.isFile()) walk.found.push({ path, kind: "file" });
        if (withLinks && entry.isSymbolicLink()) walk.found.push({ path, kind: "file", isLink: true });
        if (!entry.isDirectory() || without?.has(entry.name)) continue;
        walk.found.push({ path, kind: "dir" });
        waiting.push(path);
      }
    } catch (error) {
      if (folder === "") throw error;
      // A folder that has just vanished doesn't count as skipped.
      if (errorCode(error) !== "ENOENT") walk.skipped.push(folder);
    }
  };
  while (waiting.length > 0) {
    signal?.throwIfAborted();
    await Promise.all(waiting.splice(-FOLDERS_AT_A_TIME).map(readNext));
  }
  return walk;
}

/**
 * Returns the kind of the entry at which the walk starts. Undefined if a walk from the top would not find it, as it
 * lies behind a link or in a folder that is left out.
 */
async function findStart(
  root: string,
  path: string,
  without: WalkOptions["without"],
): Promise<Found["kind"] | undefined> {
  await (await opendir(root)).close();
  let folder = root;
  let kind: Found["kind"] | undefined = "dir";
  for (const name of path.split("/")) {
    if (kind !== "dir") return undefined;
    folder = join(folder, name);
    const stats = await lstat(folder).catch(() => undefined);
    if (stats?.isDirectory() && without?.has(name)) return undefined;
    kind = stats?.isDirectory() ? "dir" : stats?.isFile() ? "file" : undefined;
  }
  return kind;
}
