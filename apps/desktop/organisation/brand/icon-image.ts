// Reads pictures of any origin in a worker with limits on time and memory, as one may be made to do harm.
import { Worker } from "node:worker_threads";
import type { IconImage, PictureJob } from "./picture-worker.ts";

export type { IconImage } from "./picture-worker.ts";

/** Returns undefined if the bytes are no picture, or no icon can be made of it. */
export type ReadIconImage = (bytes: Uint8Array) => Promise<IconImage | undefined>;

const TIMEOUT_MS = 10_000;
const MAX_HEAP_MB = 768;

/** Makes the reader. `sizes` are the squares that the system wants besides the picture. */
export function createIconReader(workerPath: string, sizes: number[], timeoutMs = TIMEOUT_MS): ReadIconImage {
  return (bytes) =>
    new Promise((resolve) => {
      const job: PictureJob = { bytes, sizes };
      const worker = new Worker(workerPath, {
        workerData: job,
        resourceLimits: { maxOldGenerationSizeMb: MAX_HEAP_MB },
      });
      const timer = setTimeout(() => void worker.terminate(), timeoutMs);
      worker.on("message", resolve);
      worker.on("error", () => {});
      worker.on("exit", () => {
        clearTimeout(timer);
        resolve(undefined);
      });
    });
}
