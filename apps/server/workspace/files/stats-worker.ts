// Worker thread that reads the metadata of one file after another.
import { lstatSync, type Stats } from "node:fs";
import { type MessagePort, parentPort } from "node:worker_threads";

export interface StatsJob {
  root: string;
  /** All paths, joined with a NUL: one text is sent faster than thousands. */
  paths: string;
  /**
   * Receives a `Float64Array` with mode, size and time of change for each path. All three are 0 if nothing exists
   * there.
   */
  answer: MessagePort;
}

parentPort?.on("message", ({ root, paths, answer }: StatsJob) => {
  const names = paths.split("\0");
  const values = new Float64Array(3 * names.length);
  let position = 0;
  for (const name of names) {
    const stats = readStats(`${root}/${name}`);
    values[position++] = stats?.mode ?? 0;
    values[position++] = stats?.size ?? 0;
    values[position++] = stats?.mtimeMs ?? 0;
  }
  answer.postMessage(values, [values.buffer]);
});

function readStats(path: string): Stats | undefined {
  try {
    return lstatSync(path, { throwIfNoEntry: false });
  } catch {
    return undefined;
  }
}
