// Waiting in tests for what files, sockets and other processes bring about.

const LIMIT_MS = 25_000;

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
  const end = now() + LIMIT_MS;
  while (now() < end) {
    const value = await condition?.();
    if (value) return value;
    await new Promise((resolve) => setTimeout(resolve, 2));
  }
  throw new Error(`Waited ${LIMIT_MS / 1000} s in vain until ${what}`);
}
