// Removes the library that an engine leaves among the temporary files. Each engine unpacks one of 5 MB with its first
// turn.
import { readFileSync, rmSync } from "node:fs";

const UNPACKED = /\/\S.*\/\.[0-9a-f]{16}-[0-9a-f]{8}\.so$/gm;

/**
 * Removes the library that this engine has loaded. Call this right before the engine's end; a process keeps a loaded
 * library even without its file. Only Linux tells which file this is.
 */
export function removeUnpackedLibraries(engine: number): void {
  try {
    const loaded = readFileSync(`/proc/${engine}/maps`, "utf8").match(UNPACKED);
    for (const library of new Set(loaded)) rmSync(library, { force: true });
  } catch {
    // Ignore a process that has ended by itself, or belongs to another user.
  }
}
