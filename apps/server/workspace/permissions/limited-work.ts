// Ends a calculation that would take too long. It counts steps, not time, so that a list of rules has the same outcome
// in the server and in the engine, and on a busy computer.

/** More than any list takes that somebody has written by hand. */
const MOST_STEPS = 1_000_000;

class TooManySteps extends Error {}

let left = Number.POSITIVE_INFINITY;

/**
 * Returns what `otherwise` returns if the work takes too many steps. There is one count for all, so the work must neither
 * wait nor call this again.
 */
export function withinLimit<T>(work: () => T, otherwise: () => T): T {
  left = MOST_STEPS;
  try {
    return work();
  } catch (error) {
    if (error instanceof TooManySteps) return otherwise();
    throw error;
  } finally {
    left = Number.POSITIVE_INFINITY;
  }
}

export function countSteps(steps: number): void {
  left -= steps;
  if (left < 0) throw new TooManySteps();
}
