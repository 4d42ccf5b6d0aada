// Runs a task again and again on demand: never twice at once, and never faster than its last run allows. One that has
// failed is tried again by itself.

export interface Refresher {
  /** Runs the task soon. Calls that come together are one. */
  soon(): void;
  /** Runs it for what is known now, also if it is just running, and tells when that is done. */
  now(): Promise<void>;
}

const FIRST_RETRY_MS = 500;
const LAST_RETRY_MS = 16_000;

/** A task that takes long leaves the page as much time again. */
export function createRefresher(task: () => Promise<void>, pauseMs: number): Refresher {
  let running: Promise<void> | undefined;
  let next: Promise<void> | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  /** When the timer ends. */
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
