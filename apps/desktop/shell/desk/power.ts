// Waking up and unlocking, as the Linux login service tells them.
import { spawn } from "node:child_process";
import { createInterface } from "node:readline";

export type PowerEvent = "resume" | "unlock-screen";

/** Answers the function that ends the watch. Without the service nothing is ever told. */
export function watchPower(tell: (event: PowerEvent) => void): () => void {
  if (process.platform !== "linux") return () => {};
  const monitor = ["gdbus", "monitor", "--system", "--dest", "org.freedesktop.login1"];
  // The watcher must not outlive this process, however that ends.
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
  return () => {
    child.kill();
  };
}

export function powerEventOf(line: string): PowerEvent | undefined {
  if (line.includes("login1.Manager.PrepareForSleep (false")) return "resume";
  if (line.includes("login1.Session.Unlock (")) return "unlock-screen";
  return undefined;
}
