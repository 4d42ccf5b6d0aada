// Waits in tests for effects of files, sockets and other processes.

/** Very long, so that even on a busy machine only something that never comes takes this time. */
const LIMIT_MS = 180_000;
/**
 * Longest pause between two checks. The pauses grow, as checks take time away from the processes that are waited for.
 */
const LONGEST_PAUSE_MS = 50;

// The real clock, even if a test has replaced it.
const { setTimeout } = globalThis;
const now = performance.now.bind(performance);

type Condition<T> = () => T | Promise<T>;

/**
 * Tries until the condition returns a value, and returns that. When the time is up, the error names what was missing,
 * in the given words or as the condition's own text.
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
