/*
 * Checks that runs never overlap and that a failed one is repeated, first by holding runs open by
 * hand, then with a fake clock.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { createRefresher } from "./refresher.ts";

test("a task never runs twice at once, and a call during a run is followed by another run", async () => {
  const ends: (() => void)[] = [];
  const refresher = createRefresher(() => new Promise((resolve) => ends.push(resolve)), 0);
  const first = refresher.now();
  // Both calls come during the first run and share the one that follows.
  const later = [refresher.now(), refresher.now()];
  expect(ends).toHaveLength(1);
  ends[0]?.();
  await first;
  await expect.poll(() => ends.length).toBe(2);
  ends[1]?.();
  await Promise.all(later);
  expect(ends).toHaveLength(2);
});

test("a task that has failed is tried again by itself until it succeeds, and at once when it is wanted", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  let runs = 0;
  const refresher = createRefresher(async () => {
    runs += 1;
    if (runs < 3) throw new Error("no");
  }, 0);
  await expect(refresher.now()).rejects.toThrow("no");
  await vi.advanceTimersByTimeAsync(500);
  expect(runs).toBe(2);
  // The second failure has set a retry 1000 ms away. With no pause, `soon` replaces that timer
  // with an earlier one, so 10 ms are enough.
  refresher.soon();
  await vi.advanceTimersByTimeAsync(10);
  expect(runs).toBe(3);
});
