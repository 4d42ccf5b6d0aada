// What writes that a crash cut short have left in a workspace.
import type { Dirent } from "node:fs";
import { readdir } from "node:fs/promises";
import { join } from "node:path";
import { removeLeftOverFiles } from "../../platform/store/left-over-files.ts";

/** Nobody writes there through the server, and they may hold more than all the rest. */
const SKIPPED = new Set([".git", "node_modules"]);

/** One folder after another, since nobody waits for it. Links are not followed. */
export async function removeLeftOversBelow(root: string, signal?: AbortSignal): Promise<void> {
  const waiting = [root];
  for (let folder = waiting.pop(); folder !== undefined && !signal?.aborted; folder = waiting.pop()) {
    const entries = await readdir(folder, { withFileTypes: true }).catch((): Dirent[] => []);
    if (entries.some(({ name }) => name.startsWith(".") && name.endsWith(".tmp"))) {
      await removeLeftOverFiles([folder]);
    }
    for (const entry of entries) {
      if (entry.isDirectory() && !SKIPPED.has(entry.name)) waiting.push(join(folder, entry.name));
    }
  }
}
