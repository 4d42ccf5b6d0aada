// Waits with a time limit, which the caller can cut short.
import { setMaxListeners } from "node:events";

/** The longest time that a timer accepts. A larger one would fire at once. */
export const MAX_TIMER_MS = 2 ** 31 - 1;

/**
 * Makes a signal for requests, which fires after `ms`, or with the caller's own signal. Not made with
 * `AbortSignal.any`: such a signal loses its time limit when Node 20 collects garbage. The timer here keeps it.
 */
export function deadlineSignal(ms: number, signal?: AbortSignal | null): AbortSignal {
  const limit = new AbortController();
  if (signal?.aborted) {
    limit.abort(signal.reason);
    return limit.signal;
  }
  const timer = setTimeout(
    () => {
      // Removed by hand: with the option `signal`, Node 20 would forget to remove most listeners.
      signal?.removeEventListener("abort", onAbort);
      limit.abort(new DOMException(`Timed out after ${ms} ms`, "TimeoutError"));
    },
    Math.min(Math.max(0, ms), MAX_TIMER_MS),
  );
  timer.unref();
  const onAbort = () => {
    clearTimeout(timer);
    limit.abort(signal?.reason);
  };
  if (signal) {
    // Many requests at a time may end with one signal, which Node would take for a leak. The limit is Infinity, not 0:
    // with 0, Node 20 refuses to tell the limit, and every fetch with the signal fails.
    setMaxListeners(Infinity, signal);
    signal.addEventListener("abort", onAbort, { once: true });
  }
  return limit.signal;
}

/**
 * Runs `work` and returns its result. Throws the error of `onTimeout` after `ms`, or the reason of the caller's signal.
 * In these two cases the signal for `work` fires, and its later result is dropped.
 */
export async function withDeadline<T>(
  ms: number,
  work: (signal: AbortSignal) => Promise<T>,
  options: { signal?: AbortSignal | null; onTimeout?: () => Error } = {},
): Promise<T> {
  const outer = options.signal;
  outer?.throwIfAborted();
  const inner = new AbortController();
  let giveUp = (_reason: unknown) => {};
  const ended = new Promise<never>((_resolve, reject) => {
    giveUp = (reason) => {
      reject(reason);
      inner.abort(reason);
    };
  });
  const timer = setTimeout(
    () => giveUp(options.onTimeout?.() ?? new DOMException(`Timed out after ${ms} ms`, "TimeoutError")),
    Math.min(ms, MAX_TIMER_MS),
  );
  const onAbort = () => giveUp(outer?.reason);
  // One signal may end any number of waits, which is no leak.
  if (outer) setMaxListeners(Infinity, outer);
  outer?.addEventListener("abort", onAbort, { once: true });
  // An async function, so that an error thrown at once becomes a rejection, too. Otherwise the timer would go on, and
  // its rejection would reach nobody.
  const running = (async () => work(inner.signal))();
  running.catch(() => {});
  try {
    return await Promise.race([running, ended]);
  } finally {
    clearTimeout(timer);
    outer?.removeEventListener("abort", onAbort);
  }
}

/** Waits without keeping the process alive. Ends early, without an error, when the signal fires. */
export function sleep(ms: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    if (signal?.aborted) return resolve();
    const done = () => {
      clearTimeout(timer);
      signal?.removeEventListener("abort", done);
      resolve();
    };
    const timer = setTimeout(done, Math.min(ms, MAX_TIMER_MS));
    timer.unref();
    signal?.addEventListener("abort", done, { once: true });
  });
}
