// What the engine has asked for and may still take back.

export interface RunningCall {
  /** Fires when nobody wants the answer any more. */
  signal: AbortSignal;
  end(): void;
}

/** By the engine's ids, which are unique only within each of its connections. */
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

  /** Of two calls with one id nobody can tell which is meant, so both go on. */
  cancel(key: string): void {
    const [call, ...others] = this.#calls.get(key) ?? [];
    if (others.length === 0) call?.abort(new Error("The engine has given up."));
  }
}
