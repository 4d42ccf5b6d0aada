// Finishes a fresh start once the app has ended. Runs as a program of its own: <payload file>
import { rm, rmdir } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, dirname } from "node:path";
import { runNukeCleanupWorker } from "./nuke-worker.ts";

const [, script = "", payloadPath = ""] = process.argv;
try {
  await runNukeCleanupWorker(payloadPath);
} catch {
  process.exitCode = 1;
}
await removeOwnCopy().catch(() => {});

/**
 * Removes the copies of the app's programs. A one-file app has left them for this process, which alone can remove them.
 */
async function removeOwnCopy(): Promise<void> {
  const folder = dirname(script);
  if (dirname(folder) !== tmpdir() || !basename(folder).startsWith("tidewell-nuke-worker-")) return;
  for (const path of [script, process.execPath])
    if (dirname(path) === folder) await rm(path, { force: true });
  await rmdir(folder);
}
