import { setTimeout as sleep } from "node:timers/promises";

/** Settles with the promise, or throws after `ms`. */
export async function within(ms, promise) {
  const done = new AbortController();
  const late = sleep(ms, undefined, { signal: done.signal }).then(() => {
    throw new Error(`No answer within ${ms} ms`);
  });
  try {
    return await Promise.race([promise, late]);
  } finally {
    done.abort();
  }
}
