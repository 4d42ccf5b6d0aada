// Finds everything below a folder without following links, a few folders at a time: other requests go on meanwhile.
import { readdir } from "node:fs/promises";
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
