// Whether a program that is used for long holds more than it did after a while: for comparisons run by hand.
import { readFile } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";

/** How long a minute of the use takes here. */
export const MINUTE_MS = 5000;

/**
 * Lives by the habits and compares what is measured at the end with what it was after the first minutes.
 * @param {object} life
 * @param {number} life.minutes how long it takes in all
 * @param {number} [life.settled] after how many of them everything has been in use once
 * @param {{ every: number, act: (time: number) => Promise<unknown> }[]} life.habits what happens every so many minutes
 *   of the use; each is told which time it is
 * @param {boolean} [life.inTurn] one after the other, as one person does it
 * @param {() => Promise<Record<string, number>>} life.measure when nothing is under way any more
 * @param {Record<string, number>} life.allowed what may have come on top
 */
export async function findGrowth({ minutes, settled = 1, habits, inTurn = false, measure, allowed }) {
  const [done, failures] = [new Map(), new Map()];
  let now = 0;

  /** What takes longer than its turn goes on beside the others. */
  const live = async () => {
    const running = new Set();
    for (const end = Date.now() + 60_000; Date.now() < end; ) {
      now += 1;
      const next = sleep(MINUTE_MS);
      for (const { every, act } of habits) {
        if (now % every > 0) continue;
        const acting = act(now / every)
          .then(() => count(done, act.name))
          .catch((error) => count(failures, `${act.name}: ${error.message}`))
          .finally(() => running.delete(acting));
        running.add(acting);
        if (inTurn) await acting;
      }
      await next;
    }
    await Promise.all(running);
  };

  let beginning = {};
  let end = {};
  for (let minute = 1; minute <= minutes; minute++) {
    await live();
    if (minute !== settled && minute % 5 > 0 && minute < minutes) continue;
    end = await measure();
    if (minute === settled) beginning = end;
    const facts = Object.entries(end).map(([name, value]) => `${Math.round(value * 10) / 10} ${name}`);
    console.log(`after ${minute} min: ${facts.join(", ")}`);
  }
  console.log("done:", Object.fromEntries(done));
  if (failures.size > 0) console.log("failed:", Object.fromEntries(failures));
  const grown = Object.keys(allowed).filter((name) => !(end[name] <= beginning[name] + allowed[name]));
  console.log(grown.length > 0 ? `GROWN: ${grown.join(", ")}` : "nothing has grown");
  process.exitCode = grown.length > 0 || failures.size > 0 ? 1 : 0;
}

function count(counts, name) {
  counts.set(name, (counts.get(name) ?? 0) + 1);
}

/** Bytes that this process has in use after a collection of what is not; it needs `--expose-gc`. */
export async function memoryInUse() {
  for (let turn = 0; turn < 3; turn++) {
    await sleep(50);
    global.gc?.();
  }
  const { heapUsed, external } = process.memoryUsage();
  return heapUsed + external;
}

export async function descendants(pid) {
  const text = await readFile(`/proc/${pid}/task/${pid}/children`, "utf8").catch(() => "");
  const children = text.split(" ").filter(Boolean);
  return [...children, ...(await Promise.all(children.map(descendants))).flat()];
}
