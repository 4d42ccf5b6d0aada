// Finds everything below a folder without following links, a few folders at a time: other requests go on meanwhile.
import { lstat, opendir, readdir } from "node:fs/promises";
import { join } from "node:path";
import { errorCode } from "@tidewell/base/errors.ts";

const FOLDERS_AT_A_TIME = 16;

export interface Found {
  /** Below the folder, with "/" between names. */
  path: string;
  kind: "file" | "dir";
}

export interface Walk {
  /** In no particular order. */
  found: Found[];
  /** Folders that could not be read. */
  skipped: string[];
}

export interface WalkOptions {
  /** Below the folder: only this entry and what lies below it. */
  from?: string;
  /** Names of folders that are left out with all they hold. */
  without?: ReadonlySet<string>;
  signal?: AbortSignal;
}

/** Fails only when the folder itself cannot be read. */
export async function walkFolder(root: string, options: WalkOptions = {}): Promise<Walk> {
  const { from = "", without, signal } = options;
  const walk: Walk = { found: [], skipped: [] };
  const start = from && (await findStart(root, from, without));
  if (start) walk.found.push({ path: from, kind: start });
  const waiting = from === "" || start === "dir" ? [from] : [];
  const readNext = async (folder: string) => {
    try {
      for (const entry of await readdir(join(root, folder), { withFileTypes: true })) {
        const path = folder ? `${folder}/${entry.name}` : entry.name;
        if (entry.isFile()) walk.found.push({ path, kind: "file" });
        if (!entry.isDirectory() || without?.has(entry.name)) continue;
        walk.found.push({ path, kind: "dir" });
        waiting.push(path);
      }
    } catch (error) {
      if (folder === "") throw error;
      // One that has vanished meanwhile is not missing from the result.
      if (errorCode(error) !== "ENOENT") walk.skipped.push(folder);
    }
  };
  while (waiting.length > 0) {
    signal?.throwIfAborted();
    await Promise.all(waiting.splice(-FOLDERS_AT_A_TIME).map(readNext));
  }
  return walk;
}

/** What a walk from the folder itself would have found there: nothing behind a link or in a folder that is left out. */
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
