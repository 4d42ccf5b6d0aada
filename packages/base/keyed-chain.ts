// One queue for each key: work under a key runs one at a time, in the order in which it was added.

export class KeyedChain<Key = string> {
  readonly #tails = new Map<Key, Promise<void>>();

  /** Runs `work` once everything asked for earlier under `key` has settled, whether it failed or not. */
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

  /** Settles when everything asked for so far under `key` has; never fails. */
  settled(key: Key): Promise<void> {
    return this.#tails.get(key) ?? Promise.resolve();
  }

  isBusy(key: Key): boolean {
    return this.#tails.has(key);
  }
}
