// Waiting with a limit, and until the caller gives up.
import { setMaxListeners } from "node:events";

/** The longest time a timer takes; a larger one would fire at once. */
export const MAX_TIMER_MS = 2 ** 31 - 1;

/**
 * A signal that fires after `ms`, or with the caller's own signal. For requests that take a signal.
 * The timer holds it: a signal made of others loses its time limit when Node 20 collects garbage.
 */
export function deadlineSignal(ms: number, signal?: AbortSignal | null): AbortSignal {
  const limit = new AbortController();
  if (signal?.aborted) {
    limit.abort(signal.reason);
    return limit.signal;
  }
  const timer = setTimeout(
    () => {
      // Left to the limit's own signal, most listeners would stay: Node 20 forgets to remove them.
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
    // Many requests at a time may end with one signal; Node would take that for a leak. No limit at all is
    // written Infinity: with 0, Node 20 refuses to tell the limit, and every fetch with the signal fails.
    setMaxListeners(Infinity, signal);
    signal.addEventListener("abort", onAbort, { once: true });
  }
  return limit.signal;
}

/**
 * The result of `work`, or the failure of `onTimeout` after `ms`, or the signal's reason. The work gets a
 * signal that fires in the last two cases; what it still yields then is dropped.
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
  // As above: one signal may end any number of waits.
  if (outer) setMaxListeners(Infinity, outer);
  outer?.addEventListener("abort", onAbort, { once: true });
  // Work that throws before its first wait fails like any other: else the timer would go on and reject unheard.
  const running = (async () => work(inner.signal))();
  running.catch(() => {});
  try {
    return await Promise.race([running, ended]);
  } finally {
    clearTimeout(timer);
    outer?.removeEventListener("abort", onAbort);
  }
}

/** Waits without keeping the process alive; ends early, without failing, when the signal fires. */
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
