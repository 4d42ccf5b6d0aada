// Keeps what an engine runs from taking the whole computer's memory. The system's own limits count reserved addresses,
// of which ordinary programs reserve far more than there is memory. So this watches how much is left, and ends the
// program that has taken it once there is hardly any.
import { readFileSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { programsBelow } from "./started-programs.ts";

/** A program can take a gigabyte in half a second. */
const LOOK_MS = 250;
/** Part of the memory that must stay available. */
const LEAST_PART = 0.05;
/** A program that holds a smaller part of the memory isn't the cause. */
const GREAT_PART = 0.25;
/**
 * An engine needs one gigabyte. But it reads files by itself that may have no end, such as a folder's lists of what
 * searches leave out.
 */
const MOST_FOR_ENGINE = 4 * 2 ** 30;
/** Has the system itself, when it runs out, choose these programs before the person's own. */
const FIRST_TO_END = "500";

/** Returns the function that ends the guard. */
export function guardMemory(engine: number, memory = readMemory): () => void {
  if (process.platform !== "linux") return () => {};
  writeFile(`/proc/${engine}/oom_score_adj`, FIRST_TO_END).catch(() => {});
  const timer = setInterval(() => {
    const { total, available } = memory();
    if (total === 0) return;
    const own = heldBy(engine);
    if (own.bytes > Math.min(MOST_FOR_ENGINE, total / 2)) end(own);
    if (available >= total * LEAST_PART) return;
    for (const { pid } of programsBelow(engine)) {
      const held = heldBy(pid);
      if (held.bytes > total * GREAT_PART) end(held);
    }
  }, LOOK_MS).unref();
  return () => clearInterval(timer);
}

interface Held {
  pid: number;
  bytes: number;
}

function heldBy(pid: number): Held {
  return { pid, bytes: amount(`/proc/${pid}/status`, "RssAnon") };
}

function end({ pid, bytes }: Held): void {
  try {
    process.kill(pid, "SIGKILL");
    const held = (bytes / 2 ** 30).toFixed(1);
    console.warn(`[engine] program ${pid} was ended: it held ${held} GB of memory`);
  } catch {
    // It has ended by itself.
  }
}

function readMemory() {
  return { total: amount("/proc/meminfo", "MemTotal"), available: amount("/proc/meminfo", "MemAvailable") };
}

/** Reads an amount of bytes from one of the system's tables, or 0. */
function amount(path: string, name: string): number {
  try {
    return (
      Number(new RegExp(`^${name}:\\s*(\\d+) kB`, "m").exec(readFileSync(path, "utf8"))?.[1] ?? 0) * 1024
    );
  } catch {
    return 0;
  }
}
