// Tells when and how the loading of a document ends.

/** The loads by the browser's name for each. An answer may come before or after the notices about its load. */
export class PageLoads {
  readonly #loads = new Map<string, PromiseWithResolvers>();

  settled(id: string): Promise<void> {
    return this.#get(id).promise;
  }

  begin(id: string): void {
    for (const [other, load] of this.#loads) {
      if (other !== id) load.reject(new Error("Another page was opened meanwhile"));
    }
    this.#get(id);
    for (const old of [...this.#loads.keys()].slice(0, -4)) this.#loads.delete(old);
  }

  finish(id: string): void {
    this.#get(id).resolve();
  }

  stop(id: string): void {
    this.#loads.get(id)?.reject(new Error("Loading was stopped"));
  }

  abort(): void {
    for (const load of this.#loads.values()) load.reject(new Error("The page was closed"));
  }

  #get(id: string): PromiseWithResolvers {
    const known = this.#loads.get(id);
    if (known) return known;
    const load = withResolvers();
    load.promise.catch(() => {});
    this.#loads.set(id, load);
    return load;
  }
}

interface PromiseWithResolvers {
  promise: Promise<void>;
  resolve(): void;
  reject(error: Error): void;
}

function withResolvers(): PromiseWithResolvers {
  let resolve = () => {};
  let reject = (_error: Error) => {};
  const promise = new Promise<void>((fulfil, fail) => {
    resolve = fulfil;
    reject = fail;
  });
  return { promise, resolve, reject };
}
