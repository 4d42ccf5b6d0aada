// Runs a task again and again on demand: never twice at once, and never faster than its last run allows.

export interface Refresher {
  /** Runs the task soon. Calls that come together are one. */
  soon(): void;
  /** Runs it for what is known now, also if it is just running, and tells when that is done. */
  now(): Promise<void>;
}

/** A task that takes long leaves the page as much time again. */
export function createRefresher(task: () => Promise<void>, pauseMs: number): Refresher {
  let running: Promise<void> | undefined;
  let next: Promise<void> | undefined;
  let timer: ReturnType<typeof setTimeout> | undefined;
  let lastMs = 0;

  const run = async () => {
    clearTimeout(timer);
    timer = undefined;
    const began = performance.now();
    running = task();
    try {
      await running;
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
  return {
    now,
    soon: () => {
      timer ??= setTimeout(
        () => {
          timer = undefined;
          now().catch(() => {});
        },
        Math.max(pauseMs, lastMs),
      );
    },
  };
}
