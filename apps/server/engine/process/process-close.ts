// Tells whether a child process is alive, and ends it.
import type { ChildProcess } from "node:child_process";
import { sleep } from "@tidewell/base/deadline.ts";
import { agentCommandsOf, endPrograms } from "./started-programs.ts";
import { removeUnpackedLibraries } from "./unpacked-libraries.ts";

export interface ManagedProcessClose {
  isAlive: () => boolean;
  /** Resolves when the process has ended, for whatever reason. */
  exited: Promise<void>;
  /** Ends the process. Further calls share the first one's outcome. */
  close: () => Promise<void>;
}

export function createManagedProcessClose(
  child: ChildProcess,
  options: { termTimeoutMs?: number; killTimeoutMs?: number } = {},
): ManagedProcessClose {
  const { termTimeoutMs = 1000, killTimeoutMs = 500 } = options;
  let hasExited = false;
  const exited = new Promise<void>((resolve) => {
    child.once("exit", () => {
      hasExited = true;
      resolve();
    });
  });
  const isAlive = () => !hasExited && child.exitCode === null && child.signalCode === null;

  const stop = async () => {
    if (!isAlive()) return;
    const commands = child.pid === undefined ? [] : agentCommandsOf(child.pid);
    if (child.pid !== undefined) removeUnpackedLibraries(child.pid);
    await end();
    endPrograms(commands);
  };
  const end = async () => {
    for (const [signal, limitMs] of [
      ["SIGTERM", termTimeoutMs],
      ["SIGKILL", killTimeoutMs],
    ] as const) {
      send(child, signal);
      await Promise.race([exited, sleep(limitMs)]);
      if (!isAlive()) return;
    }
    throw new Error("Managed OpenCode process did not exit after SIGKILL");
  };

  let closing: Promise<void> | undefined;
  return { isAlive, exited, close: () => (closing ??= stop()) };
}

function send(child: ChildProcess, signal: NodeJS.Signals): void {
  try {
    child.kill(signal);
  } catch {
    // Ignore the failure: the process may have ended by itself. Its exit event decides.
  }
}
