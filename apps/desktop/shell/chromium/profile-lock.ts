// The lock that a Chromium which is gone has left in its folder, or one that bears another computer's name. Chromium
// would ask the person about it, though only the holder of the app's own lock starts one here.
import { readFileSync, readlinkSync, rmSync } from "node:fs";
import { hostname } from "node:os";
import { join } from "node:path";
import { processAlive } from "@tidewell/base/process-alive.ts";

const FILES = ["SingletonLock", "SingletonSocket", "SingletonCookie"];

export function clearOldLock(dataDir: string): void {
  const [, host, pid] = /^(.*)-(\d+)$/.exec(lockOf(dataDir)) ?? [];
  // The one of a program that was just killed may still be ending.
  if (host === undefined || (host === hostname() && isRunningOn(dataDir, Number(pid)))) return;
  for (const name of FILES) rmSync(join(dataDir, name), { force: true });
}

/** The link itself says whose it is. */
function lockOf(dataDir: string): string {
  try {
    return readlinkSync(join(dataDir, "SingletonLock"));
  } catch {
    return "";
  }
}

/** Since a crash of the computer, the id may be another program's. */
function isRunningOn(dataDir: string, pid: number): boolean {
  if (!processAlive(pid)) return false;
  try {
    return readFileSync(`/proc/${pid}/cmdline`, "utf8").split("\0").includes(`--user-data-dir=${dataDir}`);
  } catch {
    return process.platform !== "linux";
  }
}
