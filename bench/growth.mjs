// Finds out whether a program holds more after long use than after a while. For comparisons run by hand.
import { readFile } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";

/** How long a minute of use takes here. */
export const MINUTE_MS = 5000;

/**
 * Repeats the habits, and compares the last measurement with that after the first minutes.
 * @param {object} life
 * @param {number} life.minutes duration of the whole run
 * @param {number} [life.settled] minutes after which everything has been in use once
 * @param {{ every: number, act: (time: number) => Promise<unknown> }[]} life.habits actions, each repeated every so
 * many minutes of use; `time` counts the calls
 * @param {boolean} [life.inTurn] whether actions run one after the other, as with one person
 * @param {() => Promise<Record<string, number>>} life.measure called when nothing is running any more
 * @param {Record<string, number>} life.allowed growth that is fine
 */
export async function findGrowth({ minutes, settled = 1, habits, inTurn = false, measure, allowed }) {
  const [done, failures] = [new Map(), new Map()];
  let now = 0;

  /** Runs the habits for a minute. An action that takes longer than its turn goes on beside the others. */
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

/** Collects garbage, and returns how many bytes this process then uses. Needs `--expose-gc`. */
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
