// Deletes a throw-away profile once the app that used it has ended. Runs as a program of its own: <process id> <folder>
import { existsSync } from "node:fs";
import { rm } from "node:fs/promises";
import { setTimeout } from "node:timers/promises";
import { processAlive } from "@tidewell/base/process-alive.ts";

const LOOKS = 600;
const LOOK_AGAIN_MS = 100;
const TRIES = 10;
const LAST_WRITES_MS = 1_000;

const [, , idText = "", rootPath = ""] = process.argv;
const parent = Number.parseInt(idText, 10);
if (parent > 0 && rootPath !== "") {
  for (let look = 0; look < LOOKS && processAlive(parent); look++) await setTimeout(LOOK_AGAIN_MS);
  if (!processAlive(parent)) await deleteProfile();
}

/**
 * Deletes the profile again if need be: processes that the app has started may still end, and write there meanwhile.
 */
async function deleteProfile(): Promise<void> {
  for (let tries = 0; tries < TRIES; tries++) {
    await rm(rootPath, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 }).catch(() => {});
    await setTimeout(LAST_WRITES_MS);
    if (!existsSync(rootPath)) return;
  }
  process.exitCode = 1;
}
