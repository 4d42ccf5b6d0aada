// What a program has started lives on when it is killed.
import { readdirSync, readFileSync } from "node:fs";
import { processAlive } from "@tidewell/base/process-alive.ts";
import { until } from "./until.ts";

/** Their command line or their environment holds the text. */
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

/** Ends all that bears this entry in its environment: engines, and the commands and servers that they started. */
export async function endProcessesOf(variable: string): Promise<void> {
  await until("the engines have ended", () => {
    const left = processesWith("environ", `${variable}\0`);
    for (const pid of left) kill(pid);
    return left.length === 0;
  });
}

function kill(pid: number): void {
  try {
    process.kill(pid, "SIGKILL");
  } catch {
    // It has ended by itself just now.
  }
}
