// Waiting in tests for what files, sockets and other processes bring about.

/** Only what never comes takes so long, also on a very busy machine. */
const LIMIT_MS = 60_000;
/** Looking again and again costs the time of those that are waited for: the longer it takes, the rarer. */
const LONGEST_PAUSE_MS = 50;

// The real clock, also for tests that replace it.
const { setTimeout } = globalThis;
const now = performance.now.bind(performance);

type Condition<T> = () => T | Promise<T>;

/**
 * Tries until the condition holds and gives its value. A wait in vain fails with what it waited for, in the given words
 * or else in the condition's own text.
 */
export async function until<T>(
  ...[first, second]: [condition: Condition<T>] | [what: string, condition: Condition<T>]
): Promise<NonNullable<T>> {
  const condition = typeof first === "string" ? second : first;
  const what = typeof first === "string" ? first : String(first).replace(/\s+/g, " ");
  const begin = now();
  for (let waited = 0; waited < LIMIT_MS; waited = now() - begin) {
    const value = await condition?.();
    if (value) return value;
    await new Promise((resolve) => setTimeout(resolve, Math.min(2 + waited / 10, LONGEST_PAUSE_MS)));
  }
  throw new Error(`Waited ${LIMIT_MS / 1000} s in vain until ${what}`);
}
