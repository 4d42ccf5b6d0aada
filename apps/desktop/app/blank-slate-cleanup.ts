// Deletes a throw-away profile once the app that used it has ended. A program of its own: <process id> <folder>
import { rm } from "node:fs/promises";
import { setTimeout } from "node:timers/promises";
import { processAlive } from "../../server/platform/base/process-alive.ts";

const LOOKS = 600;
const LOOK_AGAIN_MS = 100;

const [, , idText = "", rootPath = ""] = process.argv;
const parent = Number.parseInt(idText, 10);
if (parent > 0 && rootPath !== "") {
  for (let look = 0; look < LOOKS && processAlive(parent); look++) await setTimeout(LOOK_AGAIN_MS);
  if (!processAlive(parent)) await deleteProfile();
}

async function deleteProfile(): Promise<void> {
  try {
    await rm(rootPath, { recursive: true, force: true, maxRetries: 10, retryDelay: 200 });
  } catch {
    process.exitCode = 1;
  }
}
