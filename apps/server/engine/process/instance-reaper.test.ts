/*
 * Drives the reaper by hand, with a settable clock and mocked hooks instead of its timer and an
 * engine. Before each test, "/active" and "/idle" are noted as used at time 0, so "/idle" falls
 * due at 1000. `sweepAt` moves the clock and runs one sweep, whose result is the number of
 * evictions.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { EngineInstanceReaper } from "./instance-reaper.ts";

const TTL_MS = 1000;
const ENGINE = "http://127.0.0.1:1";

let now: number;
let engineBaseUrl: string | null;
let reaper: EngineInstanceReaper;
const directoryBusy = vi.fn(async () => false);
const dispose = vi.fn(async () => {});

beforeEach(() => {
  // Each sweep reads this variable again, so a test can change it later.
  vi.stubEnv("TIDEWELL_ENGINE_INSTANCE_IDLE_TTL_MS", String(TTL_MS));
  now = 0;
  engineBaseUrl = ENGINE;
  directoryBusy.mockReset().mockResolvedValue(false);
  dispose.mockReset().mockResolvedValue();
  reaper = new EngineInstanceReaper({
    engineBaseUrl: () => engineBaseUrl,
    activeDirectory: () => "/active",
    directoryBusy,
    dispose,
    now: () => now,
  });
  reaper.noteUsed(use("/active"));
  reaper.noteUsed(use("/idle"));
});
afterEach(() => {
  reaper.close();
  vi.unstubAllEnvs();
});

const use = (directory: string, url = ENGINE) => ({ directory, workspaceId: directory, engineBaseUrl: url });
const sweepAt = (time: number) => {
  now = time;
  return reaper.sweep();
};
const tracked = () => reaper.snapshot().map(({ directory }) => directory);

it("disposes of an idle instance at its time, never of the active one, and tells its next user once", async () => {
  expect(await sweepAt(TTL_MS - 1)).toBe(0);
  expect(await sweepAt(TTL_MS)).toBe(1);
  expect(tracked()).toEqual(["/active"]);
  expect([reaper.noteUsed(use("/idle")), reaper.noteUsed(use("/idle"))]).toEqual([true, false]);
});

// Two holds are taken and one release is called twice. Only its first call counts, so one hold
// remains.
it("spares an instance while a client watches it", async () => {
  const release = reaper.holdStream(use("/idle"));
  reaper.holdStream(use("/idle"));
  release();
  release();
  expect(await sweepAt(TTL_MS * 9)).toBe(0);
  expect(reaper.snapshot()[1]).toMatchObject({ streamHolds: 1 });
});

it("spares an instance that is busy, comes into use meanwhile, or cannot be asked or disposed of", async () => {
  // A busy answer at 1000 counts as a use, so at 1999 the instance has been idle for only 999.
  directoryBusy.mockResolvedValueOnce(true);
  expect(await sweepAt(TTL_MS)).toBe(0);
  expect(await sweepAt(TTL_MS * 2 - 1)).toBe(0);
  // The use during the question moves the last use to 3000, and the check after the answer spares
  // the instance.
  directoryBusy.mockImplementationOnce(async () => {
    reaper.noteUsed(use("/idle"));
    return false;
  });
  expect(await sweepAt(TTL_MS * 3)).toBe(0);
  directoryBusy.mockRejectedValueOnce(new Error("no answer"));
  expect(await sweepAt(TTL_MS * 4)).toBe(0);
  expect(dispose).not.toHaveBeenCalled();
  // A refused disposal keeps the entry and marks nothing as evicted, so the next sweep can succeed
  // at the same time.
  dispose.mockRejectedValueOnce(new Error("refused"));
  expect(await sweepAt(TTL_MS * 4)).toBe(0);
  expect(reaper.noteUsed(use("/other"))).toBe(false);
  expect(await sweepAt(TTL_MS * 4)).toBe(1);
});

// The open stream keeps the entry, yet the workspace still counts as evicted. The release at 9000
// restarts the idle time, so eviction comes at 10000.
it("keeps the hold of a stream that is opened while the instance is disposed of", async () => {
  let release = () => {};
  dispose.mockImplementationOnce(async () => {
    release = reaper.holdStream(use("/idle"));
  });
  expect(await sweepAt(TTL_MS)).toBe(1);
  expect(await sweepAt(TTL_MS * 9)).toBe(0);
  expect(reaper.noteUsed(use("/idle"))).toBe(true);
  release();
  expect(await sweepAt(TTL_MS * 10)).toBe(1);
});

it("forgets the instances of an engine that is gone, and does nothing without an engine", async () => {
  engineBaseUrl = null;
  expect(await sweepAt(TTL_MS)).toBe(0);
  expect(tracked()).toHaveLength(2);
  engineBaseUrl = "http://127.0.0.1:2";
  // This hold belongs to the old engine's entry, which the next use replaces. Releasing it must
  // not push the new entry's count below 0.
  const release = reaper.holdStream(use("/idle"));
  reaper.noteUsed(use("/idle", engineBaseUrl));
  release();
  expect(await sweepAt(TTL_MS)).toBe(0);
  expect(reaper.snapshot()).toEqual([expect.objectContaining({ directory: "/idle", streamHolds: 0 })]);
  expect(dispose).not.toHaveBeenCalled();
});

it("can be switched off, and stays closed", async () => {
  vi.stubEnv("TIDEWELL_ENGINE_INSTANCE_IDLE_TTL_MS", "0");
  expect(await sweepAt(TTL_MS * 9)).toBe(0);
  vi.stubEnv("TIDEWELL_ENGINE_INSTANCE_IDLE_TTL_MS", String(TTL_MS));
  reaper.close();
  reaper.holdStream(use("/idle"))();
  expect([await reaper.sweep(), reaper.noteUsed(use("/idle")), tracked()]).toEqual([0, false, []]);
});
