/*
 * Drives a pool of engines through reload calls and checks each outcome together with its traces:
 * which folders were rebuilt, which engines live and which one is the primary. Each test starts
 * its own pool with hooks that hold up, fail or record one step of a rollover. Time is fake and
 * moves only when a test advances it, so intervals, drains and deadlines pass without real
 * waiting. After advancing, the tests call settle or until, because the pool goes on in promises
 * that the clock doesn't drive.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { settle, startPool, until } from "./pool.fixture.ts";
import type { EnginePoolHooks } from "./types.ts";

const POLL_MS = 5000;
const RELOADED = { action: "reloaded_in_place" };
const UNCHANGED = { action: "skipped", reason: "unchanged" };
/**
 * A parked request resolves at once with this action. Its later run has no waiters, so tests look
 * at the engines to see what came of it.
 */
const PARKED = { action: "coalesced" };
/**
 * Matches loosely, as a rollover also reports details such as drainingSessions.
 */
const ROLLED_OVER = expect.objectContaining({ action: "rolled_over" });

let fixture: Awaited<ReturnType<typeof startPool>>;
const start = async (hooks: Partial<EnginePoolHooks> = {}) => {
  fixture = await startPool({ hooks });
  return fixture;
};

beforeEach(() => {
  // Date has to be faked with the timers: the pool compares Date.now() with lastSpawnAt, so the
  // spawn interval would not pass otherwise. What isn't listed, such as setImmediate, stays real.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval", "Date"] });
});
afterEach(async () => {
  // Stop the pool before the real timers return, as a timer made under the fake clock can only be
  // cleared by the fake clearTimeout.
  await fixture.stop();
  vi.useRealTimers();
});

it("rebuilds an idle directory once for each change of the configuration", async () => {
  const { reload, reloads, writeConfig, engines } = await start();
  expect(await reload("/a")).toEqual(UNCHANGED);
  await writeConfig("second");
  expect(await reload("/a")).toEqual(RELOADED);
  expect(await reload("/a")).toEqual(UNCHANGED);
  expect(await reload("/b")).toEqual(RELOADED);
  // The configuration is as at the start of the process again, but "/a" was rebuilt with another one.
  await writeConfig("first");
  // The folder's entry in reloadedDirectories outweighs the digest of the process. It still says
  // "second", so "/a" counts as stale although the process itself began with "first".
  expect(await reload("/a")).toEqual(RELOADED);
  expect(await reload("/a", { manual: true })).toEqual(RELOADED);
  // Six calls led to four rebuilds. The last one happened without a change, as manual requests are
  // exempt from that check.
  expect(reloads).toEqual(["/a", "/b", "/a", "/a"]);
  expect(engines).toHaveLength(1);
});

it("moves a busy engine's work to a second one, and never starts a third", async () => {
  const seeded: unknown[] = [];
  const { pool, config, reload, engineAt, live, workspace } = await start({
    // Notes the primary at the moment of the call, which shows that the standby is prepared before
    // it takes over. `pool` is unset until start() returns, so this hook must not run for the
    // first engine.
    prepareStandby: async (_config, standby) => void seeded.push([standby.baseUrl, pool.primaryUrl()]),
  });
  workspace("/b").directory = "/elsewhere";
  const [old] = [engineAt(0)];
  old.setBusy("/a", "one");
  old.setBusy("/elsewhere", "two");
  // Only "/a" was asked for, yet both sessions count, because the whole engine drains.
  expect(await reload("/a", { manual: true })).toMatchObject({ action: "rolled_over", drainingSessions: 2 });
  expect(seeded).toEqual([[engineAt(1).url, old.url]]);
  expect(config.opencodeBaseUrl).toBe(engineAt(1).url);

  engineAt(1).setBusy("/a", "three");
  // One draining engine is the limit for a request that isn't urgent, so even a manual one is
  // parked here.
  expect(await reload("/a", { manual: true })).toEqual(PARKED);
  await vi.advanceTimersByTimeAsync(POLL_MS * 3);
  await settle();
  expect(live()).toHaveLength(2);

  old.setBusy("/a");
  old.setBusy("/elsewhere");
  await vi.advanceTimersByTimeAsync(POLL_MS);
  // The parked request kept `manual`, since its folder was busy. Engine 1 still works on "three",
  // so the retry needs another engine and can't rebuild in place.
  await until(() => pool.primaryUrl() !== engineAt(1).url);
  expect(old.alive).toBe(false);
  expect(live()).toHaveLength(2);
});

it("tries a parked change again when the spawn interval ends, not before, and without haste", async () => {
  const busyProbes = vi.fn(async () => true);
  const { pool, reload, writeConfig, engines } = await start({ engineBusy: busyProbes });
  await writeConfig("second");
  expect(await reload("/a")).toEqual(PARKED);
  await settle();
  expect(busyProbes).toHaveBeenCalledTimes(1);
  // Five steps of 5000 ms make 25,000 ms, still within the interval. The step after the loop
  // reaches 30,000 ms, and the second engine may start. Six probes are the first one and at most
  // one for each step.
  for (let elapsed = 0; elapsed < 25_000; elapsed += POLL_MS) {
    await vi.advanceTimersByTimeAsync(POLL_MS);
    await settle();
  }
  expect(engines).toHaveLength(1);
  expect(busyProbes.mock.calls.length).toBeLessThanOrEqual(6);
  await vi.advanceTimersByTimeAsync(POLL_MS);
  await until(() => pool.primaryUrl() === engines[1]?.url);
});

it("gives everybody who asks during a run the outcome of one further run, for all their directories", async () => {
  let finish = () => {};
  const first = new Promise<void>((resolve) => {
    finish = resolve;
  });
  const reloads: string[] = [];
  const { reload } = await start({
    reloadInPlace: async (_config, { path }) => {
      reloads.push(path);
      if (reloads.length === 1) await first;
    },
  });
  const outcomes = [reload("/a", { manual: true })];
  await until(() => reloads.length === 1);
  // These three merge into one request while the first run is held. A merge moves a repeated
  // folder to the end, so "/a", "/b", "/a" becomes "/b", "/a". The merged request is manual
  // because one part was, which is why "/a" is rebuilt again without a change.
  outcomes.push(reload("/a"), reload("/b", { manual: true }), reload("/a"));
  finish();
  expect(await Promise.all(outcomes)).toEqual([RELOADED, RELOADED, RELOADED, RELOADED]);
  expect(reloads).toEqual(["/a", "/b", "/a"]);
});

it("talks to the new engine for those who asked while the old one was the primary", async () => {
  const addresses: (string | undefined)[] = [];
  const { reload, engineAt } = await start({
    reloadInPlace: async ({ opencodeBaseUrl }) => void addresses.push(opencodeBaseUrl),
    postRefreshSync: async ({ opencodeBaseUrl }) => void addresses.push(opencodeBaseUrl),
  });
  await reload("/a", { forceStandby: true });
  await until(() => !fixture.isDraining());
  const outcomes = [reload("/a", { forceStandby: true }), reload("/b", { manual: true })];
  expect(await Promise.all(outcomes)).toEqual([ROLLED_OVER, RELOADED]);
  // The first two addresses come from the sync after each rollover, as an urgent request with room
  // to spare skips rebuilding in place. The third is the rebuild of "/b", which waited for the
  // second rollover and so reads the new address from the config.
  expect(addresses).toEqual([engineAt(1).url, engineAt(2).url, engineAt(2).url]);
});

it("replaces an engine with an older key beside old ones that work, up to a limit, and keeps nobody waiting", async () => {
  const { pool, reload, engineAt, engines, live } = await start();
  for (const index of [0, 1, 2]) {
    engineAt(index).setBusy("/a", `turn-${index}`);
    expect(await reload("/b", { forceStandby: true })).toEqual(ROLLED_OVER);
    // With index 2, three old engines drain, which is MAX_DRAINING.
    expect(pool.isFull()).toBe(index === 2);
  }
  expect([0, 1, 2].map((index) => fixture.targetOf(`/session/turn-${index}/message`).baseUrl)).toEqual(
    engines.slice(0, 3).map(({ url }) => url),
  );
  // The idle folder is still rebuilt before the request is parked, and it is parked without
  // `forceStandby`. So it starts no engine of its own later, and the next one below is engine 4.
  expect(await reload("/b", { forceStandby: true })).toEqual(PARKED);
  expect(await reload("/b", { manual: true })).toEqual(RELOADED);
  expect(live()).toHaveLength(4);

  engineAt(1).setBusy("/a");
  await vi.advanceTimersByTimeAsync(POLL_MS);
  await until(() => !pool.isFull());
  expect(await reload("/b", { forceStandby: true })).toEqual(ROLLED_OVER);
  // An engine without work makes room at once.
  await until(() => live().length === 3);
  expect(pool.primaryUrl()).toBe(engineAt(4).url);
});

it("starts no engine while an old one is still closing", async () => {
  const { reload, engineAt, engines } = await start();
  let exit = () => {};
  const { close } = engineAt(0);
  // Holds back the real close until exit() is called, so the old engine stays alive after its
  // drain has ended.
  engineAt(0).close = () =>
    new Promise((resolve) => {
      exit = () => resolve(close());
    });
  await reload("/a", { forceStandby: true });
  await until(() => !fixture.isDraining());
  const next = reload("/a", { forceStandby: true });
  // The urgent request waits in idleEngineGone for the closing engine, for at most IDLE_EXIT_MS.
  await settle();
  expect(engines).toHaveLength(2);
  exit();
  expect(await next).toEqual(ROLLED_OVER);
});

it("does not rebuild a directory under a prompt that arrives while it looks for work", async () => {
  const { reload, reloads, prompt } = await start({
    engineBusy: async () => {
      // The prompt arrives after the pool has noted the time and before the hook answers false.
      // promptedSince finds it, so the folder counts as busy in spite of that answer.
      prompt("new");
      return false;
    },
  });
  expect(await reload("/a", { manual: true })).toMatchObject({ action: "rolled_over", drainingSessions: 1 });
  expect(reloads).toEqual([]);
});

it("forgets a parked change with its workspace", async () => {
  const { config, reload, writeConfig, engines } = await start({ engineBusy: async () => true });
  await writeConfig("second");
  expect(await reload("/b")).toEqual(PARKED);
  // The last workspace has to be "/b", the one with the parked change.
  config.workspaces.pop();
  // Eight steps make 40,000 ms, well past the 30,000 ms after which a parked change starts an
  // engine in the test of the spawn interval.
  await vi.advanceTimersByTimeAsync(POLL_MS * 8);
  await settle();
  expect(engines).toHaveLength(1);
});

it.each<[string, Partial<EnginePoolHooks>, string]>([
  ["does not start", { spawn: () => Promise.reject(new Error("no such file")) }, "no such file"],
  ["never becomes healthy", { waitForHealthy: () => Promise.reject(new Error("ill")) }, "ill"],
  [
    "dies as soon as it is ready",
    {
      // The promise never settles, so only the exit of the engine can end the wait. Engine 1 is
      // the standby, and `fixture` is read when the hook runs, not when the table is built.
      waitForHealthy: () => {
        fixture.engineAt(1).alive = false;
        return new Promise(() => {});
      },
    },
    "The new OpenCode engine exited before it served",
  ],
  [
    "dies before it serves",
    { prepareStandby: async () => Object.assign(fixture.engineAt(1), { alive: false }) },
    "Standby OpenCode engine exited before it served",
  ],
  ["misses a credential", { prepareStandby: () => Promise.reject(new Error("no key")) }, "no key"],
  [
    "takes too long to prepare",
    { prepareStandby: () => new Promise(() => {}) },
    "Engine standby preparation did not complete within 30000ms",
  ],
])("keeps the live engine when the standby %s", async (_name, hooks, message) => {
  const { pool, reload, engineAt, live } = await start(hooks);
  let failure: Error | undefined;
  // Don't await this call, as the case that takes too long ends only when the loop below has moved
  // the clock by 30,000 ms. The handler is attached at once, so an early rejection isn't left
  // unhandled.
  reload("/a", { forceStandby: true }).catch((error: Error) => {
    failure = error;
  });
  while (!failure) {
    await vi.advanceTimersByTimeAsync(1000);
    await settle();
  }
  expect(failure.message).toBe(message);
  expect(pool.primaryUrl()).toBe(engineAt(0).url);
  expect(live()).toEqual([engineAt(0)]);
  // The failed standby must leave the pool's list as well as end its process, or it would still
  // count as a generation.
  expect(pool.snapshot().generations).toHaveLength(1);
});
