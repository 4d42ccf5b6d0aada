// Finishes a fresh start once the app has ended, and opens the app again.
import { spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { setTimeout } from "node:timers/promises";
import { errorMessage } from "@tidewell/base/errors.ts";
import { processAlive } from "@tidewell/base/process-alive.ts";
import { type PendingNukeCleanupResult, runPendingNukeCleanup } from "./pending.ts";
import { type NukeWorkerPayload, validateNukeWorkerPayload } from "./worker-payload.ts";

const LOOK_AGAIN_MS = 500;

/**
 * Both defaults can be replaced, which lets a caller run the worker without real waiting or
 * deleting.
 */
export interface NukeWorkerOptions {
  pause?: () => Promise<unknown>;
  cleanUp?: typeof runPendingNukeCleanup;
}

/**
 * Waits for the app to end, but no longer than the payload's first deadline, then cleans up and
 * repeats that while places remain and the second deadline hasn't passed. A payload that can't be
 * read or validated makes it reject before anything is deleted or opened.
 */
export async function runNukeCleanupWorker(
  payloadPath: string,
  { pause = () => setTimeout(LOOK_AGAIN_MS), cleanUp = runPendingNukeCleanup }: NukeWorkerOptions = {},
): Promise<{ cleanup: PendingNukeCleanupResult; launchPid: number | null }> {
  const payload = validateNukeWorkerPayload(JSON.parse(await readFile(payloadPath, "utf8")));
  const { parentPid, parentWaitDeadlineAt, deadlineAt, nukeInput } = payload;
  // Process numbers are reused. If this process has got the app's old number, it would otherwise
  // wait for itself until the deadline.
  const appRuns = () => parentPid !== process.pid && processAlive(parentPid);
  while (Date.now() < parentWaitDeadlineAt && appRuns()) await pause();

  // Files changed from now on are kept: the person may have opened the app again by hand.
  const since = Date.now();
  // All tries share one `since`, so files made between two tries are kept too.
  const cleanUpOnce = () => cleanUp(nukeInput, { since }).catch(failedCleanup);
  let cleanup = await cleanUpOnce();
  while (cleanup.pendingRetry.length > 0 && Date.now() < deadlineAt) {
    await pause();
    cleanup = await cleanUpOnce();
  }
  await pause();
  // A payload file that can't be deleted must not keep the app from opening.
  await rm(payloadPath, { force: true }).catch(() => {});
  return { cleanup, launchPid: await openApp(payload) };
}

/**
 * `pendingRetry` is empty, which ends the loop of tries after an unexpected failure.
 */
function failedCleanup(error: unknown): PendingNukeCleanupResult {
  const errors = [{ path: "nuke-cleanup-worker", message: errorMessage(error) }];
  return { ran: false, invalid: false, deleted: [], pendingRetry: [], errors };
}

async function openApp({ appExecutablePath, appArgv, nukeInput }: NukeWorkerPayload): Promise<number | null> {
  const app = spawn(appExecutablePath, appArgv, {
    detached: true,
    stdio: "ignore",
    windowsHide: true,
    // The folder in which the app was started may be deleted by now.
    cwd: [currentFolder(), nukeInput.homedir].find((folder) => existsSync(folder)) ?? tmpdir(),
  });
  // `once` rejects if the process emits "error" first, for example when the program doesn't exist.
  // After `unref`, this process can end while the app runs on.
  await once(app, "spawn");
  app.unref();
  return app.pid ?? null;
}

/**
 * Node's `process.cwd()` throws when the folder has been deleted.
 */
function currentFolder(): string {
  try {
    return process.cwd();
  } catch {
    return "";
  }
}
