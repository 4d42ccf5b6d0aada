// Notices of waking up and unlocking, from the Linux login service.
import { spawn } from "node:child_process";
import { createInterface } from "node:readline";

export type PowerEvent = "resume" | "unlock-screen";

/** Begins the watch. Without the service, no notice ever comes. */
export function watchPower(tell: (event: PowerEvent) => void): void {
  if (process.platform !== "linux") return;
  const monitor = ["gdbus", "monitor", "--system", "--dest", "org.freedesktop.login1"];
  // `setpriv` ends the watcher with this process, however this process ends.
  const child = spawn("setpriv", ["--pdeathsig", "TERM", ...monitor], {
    stdio: ["ignore", "pipe", "ignore"],
  });
  child.on("error", () => {});
  child.unref();
  if (child.stdout) {
    createInterface(child.stdout).on("line", (line) => {
      const event = powerEventOf(line);
      if (event) tell(event);
    });
  }
}

export function powerEventOf(line: string): PowerEvent | undefined {
  if (line.includes("login1.Manager.PrepareForSleep (false")) return "resume";
  if (line.includes("login1.Session.Unlock (")) return "unlock-screen";
  return undefined;
}
