// Finds and ends the processes that a killed program has started, as they live on without it.
import { readdirSync, readFileSync } from "node:fs";
import { processAlive } from "@tidewell/base/process-alive.ts";
import { until } from "./until.ts";

/** Finds processes whose command line or environment contains the text. */
export function processesWith(file: "cmdline" | "environ", text: string): number[] {
  return readdirSync("/proc")
    .map(Number)
    .filter((pid) => {
      try {
        return pid > 0 && processAlive(pid) && readFileSync(`/proc/${pid}/${file}`, "utf8").includes(text);
      } catch {
        return false;
      }
    });
}

/**
 * Ends all processes with this entry in their environment: engines, and the commands and servers that they have
 * started.
 */
export async function endProcessesOf(variable: string): Promise<void> {
  await until("the engines have ended", () => {
    const left = processesWith("environ", `${variable}\0`);
    for (const pid of left) kill(pid);
    return left.length === 0;
  });
}

export function kill(pid: number): void {
  try {
    process.kill(pid, "SIGKILL");
  } catch {
    // The process has just ended by itself.
  }
}
