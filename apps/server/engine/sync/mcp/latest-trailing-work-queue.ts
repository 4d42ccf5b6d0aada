// Runs repeated work, one run at a time for each key. Everything that is asked for during a run becomes one more run.
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";

type Work = () => Promise<void>;

interface WaitingRun {
  work: Work;
  done: Promise<void>;
}

export class LatestTrailingWorkQueue {
  readonly #runs = new KeyedChain();
  readonly #waiting = new Map<string, WaitingRun>();

  /** Settles with a run that begins after this call. That run does the work that was asked for last. */
  enqueue(key: string, work: Work): Promise<void> {
    const waiting = this.#waiting.get(key);
    if (waiting) {
      waiting.work = work;
      return waiting.done;
    }
    const done = this.#runs.run(key, () => {
      this.#waiting.delete(key);
      return run.work();
    });
    const run: WaitingRun = { work, done };
    this.#waiting.set(key, run);
    return done;
  }

  isBusy(key: string): boolean {
    return this.#runs.isBusy(key);
  }
}
