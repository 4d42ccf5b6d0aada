// Runs the work for each key one at a time, in the order in which it was added.

export class KeyedChain<Key = string> {
  readonly #tails = new Map<Key, Promise<void>>();

  /** Runs `work` once all earlier work for `key` has settled, successfully or not. */
  run<T>(key: Key, work: () => T | Promise<T>): Promise<T> {
    const previous = this.#tails.get(key) ?? Promise.resolve();
    const result = previous.then(work);
    const tail = result.then(
      () => {},
      () => {},
    );
    this.#tails.set(key, tail);
    void tail.then(() => {
      if (this.#tails.get(key) === tail) this.#tails.delete(key);
    });
    return result;
  }

  /** Settles when all present work for `key` has settled. Never throws. */
  settled(key: Key): Promise<void> {
    return this.#tails.get(key) ?? Promise.resolve();
  }

  isBusy(key: Key): boolean {
    return this.#tails.has(key);
  }
}
