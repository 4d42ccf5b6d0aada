// Ends a pool in the middle of each of its steps. No engine may remain.
import { afterEach, expect, it, vi } from "vitest";
import { readEngineRegistry } from "../registry.ts";
import { settle, startPool, until } from "./pool.fixture.ts";
import type { EnginePoolHooks } from "./types.ts";

const DISPOSED = { action: "skipped", reason: "disposed" };

let fixture: Awaited<ReturnType<typeof startPool>>;
afterEach(() => fixture.stop());

/** Makes a step that waits until the test lets it go on. */
function gate() {
  let open = () => {};
  // The promise runs this function at once, so open already holds resolve when the object below is
  // built. Callers would otherwise get the empty function.
  const passed = new Promise<void>((resolve) => {
    open = resolve;
  });
  const reached = vi.fn(() => passed);
  return { open, reached, isReached: () => reached.mock.calls.length > 0 };
}

/**
 * Reads fixture only when called, as the table below is built before a test assigns it.
 */
const newEngine = () => fixture.newEngine();

/** Steps that can't be interrupted are waited for. All others must not delay the end. */
it.each<{
  step: string;
  flag: string;
  /**
   * The gate is never opened for these steps, so the test can end only if disposal doesn't wait
   * for the hook.
   */
  endless?: boolean;
  hooks: (wait: () => Promise<void>) => Partial<EnginePoolHooks>;
}>([
  {
    step: "writes the configuration",
    flag: "forceStandby",
    hooks: (wait) => ({ writeRuntimeConfigFile: wait }),
  },
  {
    step: "looks for work",
    flag: "manual",
    hooks: (wait) => ({ engineBusy: () => wait().then(() => true) }),
  },
  { step: "reloads in place", flag: "manual", hooks: (wait) => ({ reloadInPlace: wait }) },
  {
    step: "starts the standby",
    flag: "forceStandby",
    // The engine comes into being only after disposal has begun, so the pool must still close it
    // for live() to be empty.
    hooks: (wait) => ({ spawn: () => wait().then(newEngine) }),
  },
  {
    step: "awaits its health",
    flag: "forceStandby",
    endless: true,
    hooks: (wait) => ({ waitForHealthy: wait }),
  },
  { step: "prepares it", flag: "forceStandby", endless: true, hooks: (wait) => ({ prepareStandby: wait }) },
])("ends a rollover that $step", async ({ flag, endless, hooks }) => {
  const { open, reached, isReached } = gate();
  fixture = await startPool({ hooks: hooks(reached) });
  const { pool, reload, live, config } = fixture;
  const running = reload("/a", { [flag]: true });
  await until(isReached);
  // This second rollover is asked for while the first is held. It must give up before the gate
  // opens, which is why its result is awaited first.
  const waiting = reload("/b");
  const disposal = pool.disposeAll();
  expect(await waiting).toEqual(DISPOSED);
  if (!endless) open();
  await disposal;
  expect(live()).toEqual([]);
  expect(await running).toEqual(DISPOSED);
  expect(await reload("/a")).toEqual(DISPOSED);
  expect(pool.connections()).toEqual([]);
  expect(await readEngineRegistry(config)).toEqual([]);
});

it("ends the recovery of a dead engine, and never starts another", async () => {
  const { open, reached, isReached } = gate();
  fixture = await startPool({ hooks: { spawn: () => reached().then(() => fixture.newEngine()) } });
  const { pool, engineAt, failRequests, engines, live } = fixture;
  engineAt(0).alive = false;
  failRequests();
  await until(isReached);
  const disposal = pool.disposeAll();
  open();
  await disposal;
  failRequests();
  await settle();
  // The two engines are the first one and the one held in spawn. A third would mean that the
  // failure after disposal began a new recovery.
  expect([live(), engines.length, pool.primaryUrl()]).toEqual([[], 2, null]);
});

it("waits for an engine whose retirement is under way", async () => {
  const { open, reached, isReached } = gate();
  fixture = await startPool();
  const { pool, engineAt, reload } = fixture;
  const close = engineAt(0).close;
  // Holds the close of the first engine, so that its retirement is still running when disposal
  // starts. Disposal must then wait for that same close.
  engineAt(0).close = () => reached().then(close);
  await reload("/a", { forceStandby: true });
  await until(isReached);
  let ended = false;
  const disposal = pool.disposeAll().then(() => {
    ended = true;
  });
  await settle();
  expect(ended).toBe(false);
  open();
  await disposal;
  expect(engineAt(0).alive).toBe(false);
});

it("reports every engine that would not exit, and keeps its record for the next start", async () => {
  const onDisposed = vi.fn();
  fixture = await startPool({ hooks: { onDisposed } });
  const { pool, engineAt, reload, config } = fixture;
  // The running session keeps the old engine draining beside the new primary, so two engines fail
  // to close. A single failure would be thrown as it is, without the message expected below.
  engineAt(0).setBusy("/a", "run");
  await reload("/a", { manual: true });
  for (const engine of [engineAt(0), engineAt(1)]) engine.stubborn = true;
  await expect(pool.disposeAll()).rejects.toThrow("Failed to close managed engines");
  expect((await readEngineRegistry(config)).map(({ pid }) => pid)).toEqual([engineAt(1).pid]);
  // disposeAll keeps its first promise, so the second call rejects with the same error and
  // onDisposed isn't called again.
  await expect(pool.disposeAll()).rejects.toThrow("Failed to close managed engines");
  expect(onDisposed).toHaveBeenCalledTimes(1);
});
