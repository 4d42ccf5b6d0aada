// Keeps what an engine runs from taking the whole computer's memory. The system's own limits count reserved addresses,
// of which ordinary programs reserve far more than there is memory. So this watches how much is left, and ends the
// program that has taken it once there is hardly any.
import { readFileSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { totalmem } from "node:os";
import { programsBelow } from "./started-programs.ts";

/** A program can take a gigabyte in half a second. */
const LOOK_MS = 250;
/** Part of the memory that must stay available, and as much as is enough on any computer. */
const LEAST_PART = 0.05;
const ENOUGH = 2 ** 30;
/** A program that holds a smaller part of the memory isn't the cause. */
const GREAT_PART = 0.25;
/**
 * The engine itself is ended above this, and only if none of its programs is the cause, as all conversations end with
 * it. It needs one gigabyte, and grows while it reads something endless, such as the output of a command.
 */
const MUCH_FOR_ENGINE = 2 * 2 ** 30;
/** If the system itself has to end programs, this makes it choose the engine's before the person's own. */
const FIRST_TO_END = "500";
const TOTAL = totalmem();

/** Watches an engine with all that it has started. Returns the function that ends the watch. */
export function guardMemory(engine: number, memory = readMemory): () => void {
  if (process.platform !== "linux") return () => {};
  writeFile(`/proc/${engine}/oom_score_adj`, FIRST_TO_END).catch(() => {});
  const timer = setInterval(() => {
    const { total, available } = memory();
    if (available >= Math.min(total * LEAST_PART, ENOUGH)) return;
    const programs = programsBelow(engine).map(({ pid }) => heldBy(pid));
    const great = programs.filter(({ bytes }) => bytes > total * GREAT_PART);
    const own = heldBy(engine);
    if (great.length === 0 && own.bytes > Math.min(total / 2, MUCH_FOR_ENGINE)) great.push(own);
    for (const program of great) end(program);
  }, LOOK_MS).unref();
  return () => clearInterval(timer);
}

interface Held {
  pid: number;
  bytes: number;
}

function heldBy(pid: number): Held {
  return { pid, bytes: amount(`/proc/${pid}/status`, "RssAnon", "VmSwap") };
}

function end({ pid, bytes }: Held): void {
  try {
    process.kill(pid, "SIGKILL");
    const held = (bytes / 2 ** 30).toFixed(1);
    console.warn(`[engine] program ${pid} was ended: it held ${held} GB of memory`);
  } catch {
    // Ignore a program that has ended by itself.
  }
}

/**
 * Reads how much memory is left. Free swap space on the disk counts, as a large program goes on there, though slowly.
 */
function readMemory() {
  return { total: TOTAL, available: amount("/proc/meminfo", "MemAvailable", "SwapFree") };
}

/** Reads amounts from one of the system's tables, and returns their sum in bytes. */
function amount(path: string, ...names: string[]): number {
  try {
    const found = readFileSync(path, "utf8").matchAll(/^(\w+):\s*(\d+) kB/gm);
    return (
      [...found].reduce((sum, [, name = "", size]) => sum + (names.includes(name) ? Number(size) : 0), 0) *
      1024
    );
  } catch {
    return 0;
  }
}
