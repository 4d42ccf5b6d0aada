// The time of one run.

export interface RunClock {
  now: () => number;
  /** Fires when nobody waits for the report any more. */
  signal: AbortSignal | undefined;
}

export function elapsed({ now }: RunClock, sinceMs: number): number {
  return Math.max(0, Math.round(now() - sinceMs));
}
