/*
 * Checks when the pool replaces a primary engine that is dead or silent, when it holds back, and
 * how it retries. Fake engines are made to die, hang or refuse to exit, then failed requests are
 * reported and the fake clock is moved to the edge of a wait. Each test begins with `start`, which
 * puts its pool into the shared `fixture`. `serves` and the cleanup read that variable, so they
 * act on the pool started last.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { readEngineRequest } from "../../calls/path.ts";
import { type FakeEngine, settle, startPool, until } from "./pool.fixture.ts";
import type { EnginePoolHooks } from "./types.ts";

const INTERVAL_MS = 30_000;
/**
 * Must equal the text that `#retryLater` logs, as the tests wait for exactly this message.
 */
const FAILED = "Managed engine recovery failed; retry scheduled.";

let fixture: Awaited<ReturnType<typeof startPool>>;
const start = async (hooks: Partial<EnginePoolHooks> = {}) => {
  fixture = await startPool({ hooks });
  return fixture;
};

beforeEach(() => {
  // Date is faked along with the timers, because `#untilNextStart` measures by the clock while the
  // retry waits on a timer. Both must advance together.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval", "Date"] });
});
afterEach(async () => {
  await fixture.stop();
  vi.useRealTimers();
});

/**
 * Without a primary the pool's URL is null, while an engine that doesn't exist yet gives
 * undefined. So a missing engine never counts as serving.
 */
const serves = (engine: FakeEngine | undefined) => fixture.pool.primaryUrl() === engine?.url;

it("replaces a dead engine after three failures in a row, once, and not again within the interval unless the clock is set back", async () => {
  const delivered = vi.fn(async () => {});
  const { pool, config, engines, engineAt, failRequests, workspace } = await start({
    prepareStandby: delivered,
  });
  const fail = (error: unknown = { code: "ECONNREFUSED" }) =>
    pool.reportRequestFailure(pool.primaryUrl() ?? "", error, workspace("/a"));
  engineAt(0).alive = false;
  fail();
  fail();
  // The success sets the count back to 0. It is matched by origin, so the added path does no harm.
  // The next two failures make 2, and neither the aborted request nor the failure at another
  // address adds to them.
  pool.reportRequestSuccess(`${pool.primaryUrl()}/session`);
  fail();
  fail();
  fail(new DOMException("The operation was aborted", "AbortError"));
  pool.reportRequestFailure("http://127.0.0.1:1", { code: "ECONNREFUSED" }, workspace("/a"));
  await settle();
  expect(engines).toHaveLength(1);
  fail();
  failRequests();
  await until(() => serves(engines[1]));
  expect(config.opencodeBaseUrl).toBe(engineAt(1).url);
  // Credentials are delivered after the promotion without holding it up, so they may arrive later
  // than the new URL.
  await until(() => delivered.mock.calls.length === 1);

  engineAt(1).alive = false;
  failRequests();
  await vi.advanceTimersByTimeAsync(INTERVAL_MS - 1);
  await settle();
  expect(engines).toHaveLength(2);
  await vi.advanceTimersByTimeAsync(1);
  // The failures within the interval were counted and not reset, so a single further one is enough
  // now.
  fail();
  await until(() => serves(engines[2]));

  // The last start now lies an hour ahead. Plain subtraction would give a wait of 30,000 +
  // 3,600,000 = 3,630,000 ms, but a negative time since the last start counts as no wait.
  vi.setSystemTime(Date.now() - 3_600_000);
  engineAt(2).alive = false;
  failRequests();
  await until(() => serves(engines[3]));
});

it("leaves an engine alone that answers when it is asked for its health", async () => {
  const { engineAt, failRequests, engines } = await start();
  failRequests();
  await until(() => engineAt(0).calls.includes("GET /global/health"));
  await settle();
  expect([engineAt(0).alive, engines.length]).toEqual([true, 1]);
  // The first engine was not replaced, so the next replacement need not wait.
  engineAt(0).healthy = false;
  failRequests();
  await until(() => serves(engines[1]));
  // The unwell engine was still running, so this shows that the recovery closed it.
  expect(engineAt(0).alive).toBe(false);
});

it("replaces an engine that takes requests and answers none, however soon their clients leave", async () => {
  const { pool, engineAt, engines } = await start();
  const ask = () => {
    const facts = readEngineRequest("GET", "/session");
    const target = pool.routeRequest(facts)?.target;
    // Calling the returned function at once ends the request before any answer, like a client that
    // leaves.
    if (target) pool.beginRequest(target, facts)();
  };
  // A long turn alone is no reason to replace the engine.
  ask();
  await vi.advanceTimersByTimeAsync(30_000);
  await until(() => engineAt(0).calls.includes("GET /global/health"));
  await settle();
  expect(engines).toHaveLength(1);

  engineAt(0).healthy = false;
  await vi.advanceTimersByTimeAsync(20_000);
  // The answer starts the wait afresh. After the next step the engine has been unwell for 49,999
  // ms, but only 29,999 of them follow this answer.
  pool.reportRequestSuccess(engineAt(0).url);
  ask();
  await vi.advanceTimersByTimeAsync(29_999);
  await settle();
  expect(engines).toHaveLength(1);
  // The engine is replaced without another request, as a person waits for the answer.
  await vi.advanceTimersByTimeAsync(1);
  await until(() => serves(engines[1]));
  expect(engineAt(0).alive).toBe(false);
});

it("lets go of the sessions of an engine that has died", async () => {
  const { pool, engines, engineAt, failRequests } = await start();
  const [{ generationId = "" } = {}] = pool.connections();
  pool.observePendingRequests(generationId, [{ id: "per", sessionID: "one" }]);
  engineAt(0).alive = false;
  failRequests();
  await until(() => serves(engines[1]));
  const [{ generationId: next = "" } = {}] = pool.connections();
  expect(pool.eventForwardMode(next)).toBe("forward");
  // The dead engine had a pending request in this session. The new one may still speak for it at
  // once.
  expect(pool.shouldForwardEvent(next, { properties: { sessionID: "one", requestID: "per" } })).toBe(true);
});

it("tries again after the interval when the replacement fails", async () => {
  let attempts = 0;
  const { pool, engines, engineAt, newEngine, failRequests, logs } = await start({
    spawn: async () => {
      // The first engine doesn't come from this hook, so attempt 1 is the first replacement. It
      // throws before `newEngine` and adds nothing to `engines`.
      attempts += 1;
      if (attempts === 1) throw new Error("no such file");
      return newEngine();
    },
  });
  engineAt(0).alive = false;
  failRequests();
  await until(() => logs.some(({ message }) => message === FAILED));
  expect(pool.primaryUrl()).toBeNull();
  await vi.advanceTimersByTimeAsync(INTERVAL_MS - 1);
  expect(attempts).toBe(1);
  // No request is reported here, so the retry timer alone must set off the second attempt.
  await vi.advanceTimersByTimeAsync(1);
  await until(() => serves(engines[1]));
});

it("starts nothing beside an engine that would not exit, until it has", async () => {
  const { engines, engineAt, failRequests, logs } = await start();
  Object.assign(engineAt(0), { healthy: false, stubborn: true });
  failRequests();
  await until(() => logs.some(({ message }) => message === FAILED));
  // The failed close makes `#closePrimary` throw before anything is started, and the old engine
  // stays the primary.
  expect([engines.length, serves(engineAt(0))]).toEqual([1, true]);
  // The engine's close still reports the first failure, but its process is gone.
  engineAt(0).alive = false;
  await vi.advanceTimersByTimeAsync(INTERVAL_MS);
  await until(() => serves(engines[1]));
});

it("leaves a draining engine to its work", async () => {
  const { targetOf, engineAt, reload, failRequests, engines } = await start();
  // The running session keeps engine 0 alive when the reload makes engine 1 the primary.
  engineAt(0).setBusy("/a", "run");
  await reload("/a", { manual: true });
  engineAt(1).alive = false;
  failRequests();
  await until(() => serves(engines[2]));
  expect(targetOf("/session/run/message").baseUrl).toBe(engineAt(0).url);
});

it("lets a rollover wait that is asked for in the meantime", async () => {
  let release = () => {};
  const { pool, engineAt, engines, newEngine, reload, failRequests, live } = await start({
    spawn: async () => {
      const engine = newEngine();
      // Holds only the recovery's engine. The rollover's own engine is the third and passes.
      if (engines.length === 2) {
        await new Promise<void>((resolve) => {
          release = resolve;
        });
      }
      return engine;
    },
  });
  engineAt(0).alive = false;
  failRequests();
  await until(() => engines.length === 2);
  const rollover = reload("/a", { forceStandby: true });
  await settle();
  release();
  expect(await rollover).toMatchObject({ action: "rolled_over" });
  await until(() => live().length === 1);
  expect(pool.snapshot().generations.map(({ role }) => role)).toEqual(["primary"]);
});

it("has nothing left to do when a rollover has already replaced the dead engine", async () => {
  let release = () => {};
  const prepared = new Promise<void>((resolve) => {
    release = resolve;
  });
  const prepareStandby = vi.fn(() => prepared);
  const { engineAt, reload, failRequests, engines, logs } = await start({ prepareStandby });
  const rollover = reload("/a", { forceStandby: true });
  await until(() => prepareStandby.mock.calls.length === 1);
  engineAt(0).alive = false;
  // This recovery has to queue behind the rollover. When its turn comes, `#replace` looks up the
  // primary again and finds engine 1 well.
  failRequests();
  await settle();
  expect(engines).toHaveLength(2);
  release();
  await rollover;
  await until(() => logs.some(({ message }) => message === "Drained engine closed."));
  await settle();
  expect([serves(engines[1]), engines.length]).toEqual([true, 2]);
});
