/*
 * Checks with short real timers how deadlines end: that garbage collection can't silence one, and
 * how `withDeadline` passes on a result, a timeout and a caller's abort.
 */
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { expect, test } from "vitest";
import { deadlineSignal, withDeadline } from "./deadline.ts";

const never = () => new Promise<never>(() => {});

test("a deadline holds although nobody else holds its signal", async () => {
  // Only a context made after this flag is set has a global `gc`, so the order of these two lines
  // matters.
  setFlagsFromString("--expose_gc");
  const collectGarbage: () => void = runInNewContext("gc");
  // Only the promise is kept, not the signal. If the collection took the signal, `fired` would
  // stay pending and the test would time out.
  const fired = new Promise((resolve) => {
    deadlineSignal(60, new AbortController().signal).addEventListener("abort", resolve);
  });
  collectGarbage();
  // The deadline's own timer keeps no process alive.
  const alive = setInterval(() => {}, 1000);
  await fired;
  clearInterval(alive);
});

test("work ends with its result, its deadline or its caller, whichever comes first", async () => {
  expect(await withDeadline(1000, async () => "done")).toBe("done");
  let inner: AbortSignal | undefined;
  const late = withDeadline(10, (signal) => {
    inner = signal;
    return never();
  });
  await expect(late).rejects.toThrow("Timed out after 10 ms");
  expect(inner?.aborted).toBe(true);
  const caller = new AbortController();
  const cancelled = withDeadline(1000, never, { signal: caller.signal });
  caller.abort(new Error("gone"));
  await expect(cancelled).rejects.toThrow("gone");
});
