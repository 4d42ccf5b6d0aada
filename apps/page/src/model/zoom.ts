// Sets the size at which the page is drawn. People choose it in the app's menu or by its keys, and it is kept for the
// next start.
import type { Memory } from "./memory.ts";

const LEVELS = [0.5, 0.67, 0.75, 0.8, 0.9, 1, 1.1, 1.25, 1.5, 1.75, 2, 2.5, 3];

export class Zoom {
  readonly #apply: (factor: number) => Promise<unknown>;
  readonly #memory: Memory;
  #changed = Promise.resolve();

  /** `apply` returns true if the window has taken the factor. */
  constructor(apply: (factor: number) => Promise<unknown>, memory: Memory) {
    this.#apply = apply;
    this.#memory = memory;
  }

  /** Applies the kept factor. The window remembers one too, but this one counts. */
  async restore(): Promise<void> {
    await this.#apply(this.#factor);
  }

  /** Takes "in", "out" or "reset". */
  change(direction: string): Promise<void> {
    // Take one step after the other, as a key that is held down asks again before the last step is done.
    const step = () => this.#step(direction);
    this.#changed = this.#changed.then(step, step);
    return this.#changed;
  }

  async #step(direction: string): Promise<void> {
    const factor = this.#factor;
    const larger = LEVELS.find((level) => level > factor);
    const smaller = LEVELS.findLast((level) => level < factor);
    const next = direction === "in" ? larger : direction === "out" ? smaller : 1;
    if (next === undefined) return;
    // Keep the factor before the window changes: a page that is loaded anew at this moment reads it.
    this.#memory.keep("zoom", String(next));
    let isTaken = false;
    try {
      isTaken = (await this.#apply(next)) === true;
    } finally {
      if (!isTaken) this.#memory.keep("zoom", String(factor));
    }
  }

  get #factor(): number {
    return Number(this.#memory.recall("zoom")) || 1;
  }
}
