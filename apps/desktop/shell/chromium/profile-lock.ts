// Removes the lock of a Chromium that is gone, or one with another computer's name. Chromium would ask the person about
// such a lock. That is needless, as only the holder of the app's own lock starts a Chromium here.
import { readFileSync, readlinkSync, rmSync } from "node:fs";
import { hostname } from "node:os";
import { join } from "node:path";
import { processAlive } from "@tidewell/base/process-alive.ts";

const FILES = ["SingletonLock", "SingletonSocket", "SingletonCookie"];

export function clearOldLock(dataDir: string): void {
  const [, host, pid] = /^(.*)-(\d+)$/.exec(lockOf(dataDir)) ?? [];
  // The lock's process may still be ending, if its program was just killed.
  if (host === undefined || (host === hostname() && isRunningOn(dataDir, Number(pid)))) return;
  for (const name of FILES) rmSync(join(dataDir, name), { force: true });
}

/** Reads the lock: the target of the link names the holder. */
function lockOf(dataDir: string): string {
  try {
    return readlinkSync(join(dataDir, "SingletonLock"));
  } catch {
    return "";
  }
}

/**
 * Whether the process is a Chromium with this folder. After a crash of the computer, the id may belong to another
 * program.
 */
function isRunningOn(dataDir: string, pid: number): boolean {
  if (!processAlive(pid)) return false;
  try {
    return readFileSync(`/proc/${pid}/cmdline`, "utf8").split("\0").includes(`--user-data-dir=${dataDir}`);
  } catch {
    return process.platform !== "linux";
  }
}
