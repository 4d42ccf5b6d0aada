// Adds size and time of change to the entries of a folder. For many files, separate threads need only a fraction of the
// time that Node's shared ones do, and leave those to other requests.
import { constants } from "node:fs";
import { lstat } from "node:fs/promises";
import { join } from "node:path";
import { MessageChannel, Worker } from "node:worker_threads";
import type { StatsJob } from "./stats-worker.ts";
import type { Found } from "./walk.ts";

export interface FoundStats extends Found {
  size: number;
  mtimeMs: number;
}

/** From so many files on, workers are worth their start. */
const MANY = 1000;
const WORKERS = 4;
const IDLE_MS = 10_000;
const TYPES = { file: constants.S_IFREG, dir: constants.S_IFDIR };

/** The worker's file: beside this module in a build, else in the last build of the checkout. */
const WORKER_FILE = new URL(
  import.meta.url.endsWith(".ts") ? "../../../../dist/stats-worker.js" : "stats-worker.js",
  import.meta.url,
);

const workers: (Worker | undefined)[] = [];
let running = 0;
let idle: NodeJS.Timeout | undefined;

/** Returns the entries with their metadata. Leaves out those that have vanished, or changed their kind. */
export async function withStats(root: string, found: readonly Found[]): Promise<FoundStats[]> {
  if (found.length > MANY) return withStatsByWorkers(root, found);
  const entries = found.map(async ({ path, kind }) => {
    const stats = await lstat(join(root, path)).catch(() => undefined);
    return stats && isStill(kind, stats.mode)
      ? [{ path, kind, size: stats.size, mtimeMs: stats.mtimeMs }]
      : [];
  });
  return (await Promise.all(entries)).flat();
}

async function withStatsByWorkers(root: string, found: readonly Found[]): Promise<FoundStats[]> {
  clearTimeout(idle);
  running++;
  try {
    const share = Math.ceil(found.length / WORKERS);
    const shares = Array.from({ length: WORKERS }, (_, index) =>
      askWorker(index, root, found.slice(index * share, (index + 1) * share)),
    );
    return (await Promise.all(shares)).flat();
  } finally {
    running--;
    if (running === 0) idle = setTimeout(endWorkers, IDLE_MS).unref();
  }
}

async function askWorker(index: number, root: string, found: readonly Found[]): Promise<FoundStats[]> {
  workers[index] ??= startWorker(index);
  const { port1: port, port2: answer } = new MessageChannel();
  const paths = found.map(({ path }) => path).join("\0");
  workers[index].postMessage({ root, paths, answer } satisfies StatsJob, [answer]);
  try {
    const values = await new Promise<Float64Array>((resolve, reject) => {
      port.on("message", resolve);
      port.on("close", () => reject(new Error("The thread that looks at files has ended")));
    });
    const entries: FoundStats[] = [];
    let position = 0;
    for (const { path, kind } of found) {
      const [mode = 0, size = 0, mtimeMs = 0] = [values[position++], values[position++], values[position++]];
      if (isStill(kind, mode)) entries.push({ path, kind, size, mtimeMs });
    }
    return entries;
  } finally {
    port.close();
  }
}

function isStill(kind: Found["kind"], mode: number): boolean {
  return (mode & constants.S_IFMT) === TYPES[kind];
}

function startWorker(index: number): Worker {
  const worker = new Worker(WORKER_FILE, { execArgv: [] });
  // A job learns of the worker's end through its port. Without this listener, the error would end the server.
  worker.on("error", () => {});
  worker.on("exit", () => {
    if (workers[index] === worker) workers[index] = undefined;
  });
  // An idle worker must not keep the process alive. The open port of a job does.
  worker.unref();
  return worker;
}

function endWorkers(): void {
  for (const worker of workers.splice(0)) void worker?.terminate();
}
