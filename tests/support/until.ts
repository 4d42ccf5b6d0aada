// Waiting in tests for what files, sockets and other processes bring about.

const LIMIT_MS = 25_000;

// The real clock, also for tests that replace it.
const { setTimeout } = globalThis;
const now = performance.now.bind(performance);

/** Tries until the condition holds and gives its value. A wait in vain fails with the condition's own text. */
export async function until<T>(condition: () => T | Promise<T>): Promise<NonNullable<T>> {
  const end = now() + LIMIT_MS;
  while (now() < end) {
    const value = await condition();
    if (value) return value;
    await new Promise((resolve) => setTimeout(resolve, 2));
  }
  throw new Error(`Waited ${LIMIT_MS / 1000} s in vain until ${String(condition).replace(/\s+/g, " ")}`);
}
