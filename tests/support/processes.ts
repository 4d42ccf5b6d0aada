// What a program has started lives on when it is killed.
import { readdirSync, readFileSync } from "node:fs";
import { processAlive } from "@tidewell/base/process-alive.ts";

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
