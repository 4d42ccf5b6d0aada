// Keeps the engine's running calls, so that the engine can cancel them.

export interface RunningCall {
  /** Fires when the answer is no longer wanted. */
  signal: AbortSignal;
  end(): void;
}

/** The calls by the engine's ids. These are unique only within each of its connections. */
export class RunningCalls {
  readonly #calls = new Map<string, Set<AbortController>>();

  begin(key: string, disconnected: AbortSignal): RunningCall {
    const call = new AbortController();
    const abort = () => call.abort(disconnected.reason);
    if (disconnected.aborted) abort();
    disconnected.addEventListener("abort", abort, { once: true });
    const sameId = this.#calls.get(key) ?? new Set();
    this.#calls.set(key, sameId.add(call));
    return {
      signal: call.signal,
      end: () => {
        disconnected.removeEventListener("abort", abort);
        sameId.delete(call);
        if (sameId.size === 0) this.#calls.delete(key);
      },
    };
  }

  /** Cancels a call. If two calls have the same id, both go on, as nobody can tell which one is meant. */
  cancel(key: string): void {
    const [call, ...others] = this.#calls.get(key) ?? [];
    if (others.length === 0) call?.abort(new Error("The engine has given up."));
  }
}
