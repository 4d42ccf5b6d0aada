// Runs a task on demand: never twice at once, and with a pause at least as long as the last run. A failed run is
// repeated.

export interface Refresher {
  /** Runs the task soon. Several calls lead to one run. */
  soon(): void;
  /** Runs the task at once, or again if it is just running. Settles when that run is done. */
  now(): Promise<void>;
}

const FIRST_RETRY_MS = 500;
const LAST_RETRY_MS = 16_000;

/** Makes a refresher. After a long run it pauses for as long as that took, so that the page can do other work. */
export function createRefresher(task: () => Promise<void>, pauseMs: number): Refresher {
  let running: Promise<void> | undefined;
  let next: Promise<void> | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** Time at which the timer ends. */
  let due = 0;
  let lastMs = 0;
  let retryMs = FIRST_RETRY_MS;

  const run = async () => {
    clearTimeout(timer);
    timer = undefined;
    const began = performance.now();
    running = task();
    try {
      await running;
      retryMs = FIRST_RETRY_MS;
    } catch (error) {
      runIn(retryMs);
      retryMs = Math.min(retryMs * 2, LAST_RETRY_MS);
      throw error;
    } finally {
      running = undefined;
      lastMs = performance.now() - began;
    }
  };
  const now = () => {
    if (!running) return run();
    next ??= running
      .catch(() => {})
      .then(() => {
        next = undefined;
        return run();
      });
    return next;
  };
  const runIn = (ms: number) => {
    const end = performance.now() + ms;
    if (timer !== undefined && due <= end) return;
    clearTimeout(timer);
    due = end;
    timer = setTimeout(() => {
      timer = undefined;
      now().catch(() => {});
    }, ms);
  };
  return { now, soon: () => runIn(Math.max(pauseMs, lastMs)) };
}
