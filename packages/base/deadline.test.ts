/*
 * Puts `deadlineSignal` and `withDeadline` through what could break a time limit: collected
 * garbage, many waits on one signal, and work that hangs or throws. Most tests run on real timers
 * of a few milliseconds, and the last one on fake timers, which can be counted. The forced
 * collection relies on the V8 flag set before the tests.
 */
import { getEventListeners } from "node:events";
import { setImmediate as turn } from "node:timers/promises";
import { setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { expect, onTestFinished, test, vi } from "vitest";
import { deadlineSignal, withDeadline } from "./deadline.ts";

setFlagsFromString("--expose_gc");
/**
 * The flag comes too late for the global object that exists already, but a new context gets `gc`.
 */
const collectGarbage: () => void = runInNewContext("gc");

const never = () => new Promise<never>(() => {});

test("a deadline holds although nobody else holds its signal", async () => {
  const fired = new Promise((resolve) => {
    deadlineSignal(60, new AbortController().signal).addEventListener("abort", resolve);
  });
  collectGarbage();
  // The deadline's own timer doesn't keep the process alive.
  const alive = setInterval(() => {}, 1000);
  await fired;
  clearInterval(alive);
});

test("a deadline leaves nothing behind on its caller's signal", async () => {
  const { signal } = new AbortController();
  const deadlines = [20, 20, 20].map((ms) => deadlineSignal(ms, signal));
  await turn();
  collectGarbage();
  // The deadlines' timers are unref'd, so these turns of the event loop also keep the process
  // alive until all three have fired.
  while (!deadlines.every(({ aborted }) => aborted)) await turn();
  expect(getEventListeners(signal, "abort")).toEqual([]);
});

test("any number of waits may end with one signal, without a warning of leaks", async () => {
  const warn = vi.spyOn(process, "emitWarning");
  onTestFinished(() => warn.mockRestore());
  const { signal } = new AbortController();
  // Each call adds its listener before its first `await`, so all 20 are on the signal at once,
  // above Node's usual limit of 10.
  const waits = Array.from({ length: 20 }, () => withDeadline(1000, async () => "done", { signal }));
  await Promise.all(waits);
  expect(warn).not.toHaveBeenCalled();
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

test("work that throws at once leaves no deadline that would end the process later", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const work = () => {
    throw new Error("at once");
  };
  await expect(withDeadline(1000, work)).rejects.toThrow("at once");
  // The 1000 ms timer was started before `work` threw, so only the `finally` in `withDeadline` can
  // have cleared it.
  expect(vi.getTimerCount()).toBe(0);
});
