import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { createQuitSequencer, type QuitSequencerOptions } from "./quit-sequence.ts";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * With a step that never settles, only a timer can move the sequence on.
 */
const never = () => new Promise<never>(() => {});

/** A shell that quits as the real one does, and tells what happened in order. */
function start(options: Partial<QuitSequencerOptions>, closesWindows = true) {
  const told: string[] = [];
  const sequencer = createQuitSequencer({
    stop: async () => {},
    quit: () => {
      told.push("quit");
      // Without `handleWillQuit` the phase stays "quitting", so the failsafe timer is not cleared.
      if (askToQuit() && closesWindows) sequencer.handleWillQuit();
    },
    exit: () => told.push("exit"),
    report: (message) => told.push(message),
    ...options,
  });
  const askToQuit = () => {
    let isLetThrough = true;
    sequencer.handleBeforeQuit({
      preventDefault: () => {
        isLetThrough = false;
      },
    });
    return isLetThrough;
  };
  return { told, sequencer, askToQuit };
}

describe("the quit sequence", () => {
  it("stops once, however often it is asked, and quits in a later turn of the event loop", async () => {
    const stop = vi.fn(async () => {});
    const { told, sequencer, askToQuit } = start({ stop });
    expect([askToQuit(), askToQuit()]).toEqual([false, false]);
    // This runs microtasks but no timers. Stopping is over by then, yet the quit still waits for
    // its own timer.
    await Promise.resolve().then(() => {});
    expect([sequencer.phase(), told]).toEqual(["quitting", []]);
    await vi.runAllTimersAsync();
    expect([sequencer.phase(), told, stop.mock.calls.length]).toEqual(["gone", ["quit"], 1]);
    // Once gone, a notice is no longer cancelled, and both the deadline and the failsafe have been
    // cleared.
    expect([askToQuit(), vi.getTimerCount()]).toEqual([true, 0]);
  });

  it.each([
    ["fails", () => Promise.reject(new Error("no"))],
    [
      "throws",
      () => {
        throw new Error("no");
      },
    ],
  ])("goes on when stopping %s", async (_how, stop) => {
    const { told, askToQuit } = start({ stop });
    askToQuit();
    await vi.runAllTimersAsync();
    expect(told).toEqual(["[desktop] stop services before quit failed", "quit"]);
  });

  it("kills what does not stop in time, and waits no longer than that may take", async () => {
    const { told, askToQuit } = start({
      stop: never,
      forceKill: () => {
        told.push("kill");
        return never();
      },
    });
    askToQuit();
    await vi.advanceTimersByTimeAsync(9_999);
    expect(told).toEqual([]);
    await vi.advanceTimersByTimeAsync(1);
    expect(told).toEqual(["kill"]);
    await vi.advanceTimersByTimeAsync(5_999);
    expect(told).toEqual(["kill"]);
    await vi.advanceTimersByTimeAsync(1);
    // The timer for the quit is set only when the kill's 6000 ms are over, so it needs a further
    // step.
    await vi.advanceTimersByTimeAsync(1);
    expect(told.slice(1)).toEqual([
      "[desktop] stopping services took longer than 10000ms; quitting anyway",
      "quit",
    ]);
  });

  it("ends the process when the windows do not close", async () => {
    const { told, askToQuit } = start({}, false);
    askToQuit();
    // The failsafe counts from the quit, which comes at 0 ms here, and so fires at 5000.
    await vi.advanceTimersByTimeAsync(4_999);
    expect(told).toEqual(["quit"]);
    await vi.advanceTimersByTimeAsync(1);
    expect(told.slice(1)).toEqual(["[desktop] quit did not complete; exiting", "exit"]);
  });
});
