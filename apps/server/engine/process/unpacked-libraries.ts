// With its first turn an engine unpacks a library among the temporary files, 5 MB for itself alone, and leaves it there.
import { readFileSync, rmSync } from "node:fs";

const UNPACKED = /\/\S.*\/\.[0-9a-f]{16}-[0-9a-f]{8}\.so$/gm;

/** Right before its end: what a process has loaded stays with it without the file. Only Linux tells which one it is. */
export function removeUnpackedLibraries(engine: number): void {
  try {
    const loaded = readFileSync(`/proc/${engine}/maps`, "utf8").match(UNPACKED);
    for (const library of new Set(loaded)) rmSync(library, { force: true });
  } catch {
    // It has ended by itself, or is somebody else's.
  }
}
