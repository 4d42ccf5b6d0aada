/*
 * Checks the three helpers that keep a failure in one part from ending the app. Clock, reports and
 * socket class are passed in, so the tests need neither real waiting nor a real crash, and Node's
 * own `Socket` stays unpatched.
 */
import { describe, expect, it, vi } from "vitest";
import {
  createRendererCrashRecovery,
  installSocketTypeOfServiceGuard,
  runDetachedTask,
} from "./process-resilience.ts";

describe("detached tasks", () => {
  it("start later, and their failure is only reported", async () => {
    const report = vi.fn();
    const failure = new Error("no");
    const task = vi.fn(() => {
      throw failure;
    });
    runDetachedTask("try", task, report);
    // The task runs in a promise callback, so it can't have started in this same turn.
    expect(task).not.toHaveBeenCalled();
    await expect.poll(() => report).toHaveBeenCalledWith("[desktop] try failed", failure);
  });
});

describe("recovery from a crashed page", () => {
  it("reloads once within 30 seconds, and not after an end in order", async () => {
    let time = 0;
    const reload = vi.fn();
    const onRepeatedCrash = vi.fn();
    const recover = createRendererCrashRecovery({
      reload,
      onRepeatedCrash,
      report: () => {},
      now: () => time,
    });
    const crash = (at: number, reason: string) => {
      time = at;
      return recover({ reason });
    };
    // The exit in order at 0 doesn't count as a reload, so the crash at 1 reloads. At 30,000 only
    // 29,999 ms have passed, which is too soon. That crash doesn't restart the wait: at 30,001 the
    // full 30,000 ms since the reload are over.
    expect([
      crash(0, "clean-exit"),
      crash(1, "crashed"),
      crash(30_000, "killed"),
      crash(30_001, "crashed"),
    ]).toEqual([false, true, false, true]);
    await expect.poll(() => reload).toHaveBeenCalledTimes(2);
    expect(onRepeatedCrash.mock.calls).toEqual([[{ reason: "killed" }]]);
  });
});

describe("the guard of traffic-class hints", () => {
  it("ignores the one harmless refusal, and is installed once", () => {
    let failure: Error | undefined;
    class TestSocket {
      setTypeOfService(value: number): unknown {
        if (failure) throw failure;
        return value;
      }
    }
    const options = { socketClass: TestSocket, warn: () => {} };
    // A class without the setter has nothing to wrap.
    expect(installSocketTypeOfServiceGuard({ socketClass: class {} })).toBe(false);
    expect(installSocketTypeOfServiceGuard(options)).toBe(true);
    expect(installSocketTypeOfServiceGuard(options)).toBe(false);
    const socket = new TestSocket();
    expect(socket.setTypeOfService(3)).toBe(3);
    failure = Object.assign(new Error("refused"), { code: "EINVAL", syscall: "setTypeOfService" });
    // The swallowed refusal returns the socket itself, so chained calls go on.
    expect(socket.setTypeOfService(3)).toBe(socket);
    // Each differs from the harmless refusal in one point, and the message doesn't name the
    // setter, so code and syscall alone decide.
    for (const other of [
      { code: "EINVAL", syscall: "connect" },
      { code: "EBADF", syscall: "setTypeOfService" },
    ]) {
      failure = Object.assign(new Error("refused"), other);
      expect(() => socket.setTypeOfService(3)).toThrow("refused");
    }
  });
});
