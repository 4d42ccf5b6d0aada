// The clean-up process: <payload file>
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

/** An app that was started from one file has left copies of its programs to this process alone. */
async function removeOwnCopy(): Promise<void> {
  const folder = dirname(script);
  if (dirname(folder) !== tmpdir() || !basename(folder).startsWith("tidewell-nuke-worker-")) return;
  for (const path of [script, process.execPath])
    if (dirname(path) === folder) await rm(path, { force: true });
  await rmdir(folder);
}
