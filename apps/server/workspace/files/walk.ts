// Finds everything below a folder without following links, a few folders at a time: other requests go on meanwhile.
import { lstat, type Stats } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { promisify } from "node:util";
import { errorCode } from "../../platform/base/errors.ts";

const FOLDERS_AT_A_TIME = 16;
/** How many files are looked at together. */
const STATS_AT_A_TIME = 256;
/** Costs a third less than the one of `node:fs/promises`, which counts with 100,000 files. */
const readStats = promisify(lstat);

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
  /** Names of folders that are left out with all they hold. */
  without?: ReadonlySet<string>;
  signal?: AbortSignal;
}

/** Fails only when the folder itself cannot be read. */
export async function walkFolder(root: string, { without, signal }: WalkOptions = {}): Promise<Walk> {
  const walk: Walk = { found: [], skipped: [] };
  const waiting = [""];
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

/** What was found, with its metadata; what has vanished or changed its kind since is left out. */
export async function withStats<T extends Found>(
  root: string,
  found: readonly T[],
): Promise<(T & { stats: Stats })[]> {
  const results: (T & { stats: Stats })[] = [];
  for (let start = 0; start < found.length; start += STATS_AT_A_TIME) {
    const group = found.slice(start, start + STATS_AT_A_TIME).map(async (entry) => {
      const stats = await readStats(join(root, entry.path)).catch(() => undefined);
      const isSame = entry.kind === "file" ? stats?.isFile() : stats?.isDirectory();
      return stats && isSame ? [{ ...entry, stats }] : [];
    });
    results.push(...(await Promise.all(group)).flat());
  }
  return results;
}
