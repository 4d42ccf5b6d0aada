// A drive that can hang. It exists where root may use FUSE.
import { execFileSync, fork, spawn } from "node:child_process";
import { once } from "node:events";
import { existsSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import { resolve } from "node:path";
import { onTestFinished } from "vitest";

export const HAS_DRIVES = process.platform === "linux" && process.getuid?.() === 0 && existsSync("/dev/fuse");

export interface Drive {
  hang(): Promise<void>;
  goOn(): void;
  /** Leaves an empty folder. */
  unplug(): Promise<void>;
}

export async function plugIn(folder: string, ...files: string[]): Promise<Drive> {
  await mkdir(folder, { recursive: true });
  const drive = fork(resolve("tools/dev-drive/main.mjs"), [folder, ...files]);
  // End the drive even if this process is killed. Otherwise, every program that looks at the folder would hang.
  const guard = spawn("sh", ["-c", `cat; kill -9 ${drive.pid}`], { stdio: ["pipe", "ignore", "ignore"] });
  const ended = once(drive, "exit");
  const unplug = async () => {
    if (drive.exitCode !== null || drive.signalCode !== null) return;
    drive.kill("SIGKILL");
    await ended;
    execFileSync("umount", ["-l", folder]);
    guard.kill("SIGKILL");
  };
  onTestFinished(unplug);
  const told = () =>
    Promise.race([
      once(drive, "message"),
      ended.then(() => Promise.reject(new Error("The drive has ended"))),
    ]);
  await told();
  return {
    async hang() {
      drive.send("hang");
      await told();
    },
    goOn: () => void drive.kill("SIGCONT"),
    unplug,
  };
}
