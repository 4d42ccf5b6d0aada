/*
 * Drives the runner through polling, claiming, running and reporting, against a simulated world
 * and with fake timers. A test sets `world.rules` for the answers, `world.work` for the listed
 * items and `world.thread` for what a run sees, then moves the clock with `pass` and reads the
 * recorded calls. Rules and thread can change midway, which turns one outcome into another within
 * a test.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { answerOf, CLOUD, createWorld, credential, startRunner } from "./world.fixture.ts";

const WORK = "/v1/automation-runner/work";
/**
 * The async variant lets promises settle between timers, so `pass(0)` carries answered requests
 * through without moving the clock.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it("asks ever more seldom while asking fails, and every minute when it does not", async () => {
  const world = createWorld();
  let isDown = true;
  world.rules[WORK] = () =>
    isDown ? Response.json({ message: `Who is ${credential()}?` }, { status: 502 }) : { items: [] };
  const { connect, lines } = startRunner(world);
  const start = Date.now();
  expect(connect()).toEqual({ connected: false });
  await pass(91_500);
  // The gaps double from 500 ms: 500, 1000, 2000, 4000, 8000 and 16,000, then stay at 30,000
  // instead of reaching 32,000.
  expect(world.calls.map(({ at }) => at - start)).toEqual([
    0, 500, 1500, 3500, 7500, 15_500, 31_500, 61_500, 91_500,
  ]);
  expect(lines[0]).toBe("runner polling failed: Who is [REDACTED]?");
  isDown = false;
  await pass(30_000);
  isDown = true;
  await pass(60_000);
  await pass(500);
  // The request at 121,500 succeeds, so the next comes a minute later. That one fails and is
  // followed after 500 ms, not 30,000: one success resets the gap.
  expect(world.calls.slice(-3).map(({ at }) => at - start)).toEqual([121_500, 181_500, 182_000]);
});

describe("a credential", () => {
  it.each([401, 403])("that is refused with %i is never sent again", async (status) => {
    const world = createWorld({ [WORK]: status });
    const told: boolean[] = [];
    // `runner` is assigned only when `startRunner` returns, so a report made before then would
    // throw here.
    const onActivity = () => void told.push(runner.activity().needsSignIn);
    const { runner, connect, onCredentialRejected } = startRunner(world, { onActivity });
    connect();
    await pass(0);
    expect(runner.activity().needsSignIn).toBe(true);
    for (let time = 0; time < 20; time++) expect(connect()).toEqual({ connected: false });
    await pass(600_000);
    expect(world.calls).toHaveLength(1);
    expect(onCredentialRejected).toHaveBeenCalledOnce();
    expect(runner.wake()).toEqual({ polled: false });
    // Somebody signs out, then in again with the refused credential, then with another one.
    runner.configure(null);
    connect();
    connect({ m: "other" });
    expect(told).toEqual([false, true, false]);
  });

  it("that is refused late, for an earlier use, is taken out of use", async () => {
    const world = createWorld();
    const late: ((answer: number) => void)[] = [];
    world.rules[WORK] = () => new Promise((resolve) => late.push(resolve));
    const { connect, onCredentialRejected } = startRunner(world);
    connect();
    connect({ m: "other" });
    // A new credential aborts the request made with the previous one. The rule here ignores the
    // signal, so the test can still answer that request later.
    expect(world.calls.map(({ signal }) => signal.aborted)).toEqual([true, false]);
    connect();
    late[0]?.(401);
    await pass(0);
    expect(onCredentialRejected).toHaveBeenCalledOnce();
    expect(connect()).toEqual({ connected: false });
    expect(connect({ m: "other" })).toEqual({ connected: false });
    expect(world.calls).toHaveLength(4);
    // The refusal of "other" comes late, when "third" is already in use.
    connect({ m: "third" });
    late[1]?.(403);
    await pass(0);
    expect(onCredentialRejected).toHaveBeenCalledOnce();
    expect(connect({ m: "third" })).toEqual({ connected: true });
  });

  it("that comes during a run waits for its end; none at all ends the run unreported", async () => {
    const world = createWorld();
    world.work.push({ runId: "r1" });
    world.thread.status = "busy";
    const { runner, connect } = startRunner(world);
    connect();
    await pass(0);
    expect(runner.activity().running).toEqual({ sessionId: "ses", workspaceId: "a/b", name: "Daily brief" });
    // The run keeps the credential it began with: its completion goes out with the old token, and
    // only the next look for work uses the new one.
    expect(connect({ m: "other" })).toEqual({ connected: true });
    world.thread.status = "idle";
    await pass(500);
    const other = credential({ m: "other" });
    const routes = world.calls.map(({ route, token }) => `${route}${token === other ? " other" : ""}`);
    expect(routes.slice(-2)).toEqual(["POST /v1/automation-runs/r1/complete", `GET ${WORK} other`]);
    expect(world.sent("/abort")).toEqual([]);

    world.work.push({ runId: "r2" });
    world.thread.status = "busy";
    await pass(60_000);
    const before = world.sent("/complete").length;
    runner.configure(null);
    await pass(0);
    expect(world.sent("/abort")).toHaveLength(1);
    await pass(600_000);
    expect(world.sent("/complete")).toHaveLength(before);
    expect(runner.activity().running).toBeNull();
  });
});

it("reports failures that no thread shows, until the same Automation begins again", async () => {
  const stopped = { error: { name: "MessageAbortedError", data: { message: "Aborted" } } };
  const assignments = [
    { runId: "r1", automationName: "Evening", workspaceId: "gone" },
    { runId: "r2", automationName: "Night", workspaceId: "gone" },
    { runId: "r3", automationName: "Morning" },
    { runId: "r4", automationName: "Evening" },
    { runId: "r5", automationName: "Slow", timeoutMs: 1 },
    { runId: "r6", automationName: "Stopped by the person" },
    { runId: "r7", automationName: "Deleted by the person" },
    { runId: "r8", automationName: "Called off" },
  ].map((assignment) => ({ attempt: 1, instructions: "Sum up", timeoutMs: 60_000, ...assignment }));
  const world = createWorld({
    "/claim": () => {
      world.work.shift();
      return { assignment: assignments.shift() };
    },
  });
  const { runner, connect } = startRunner(world);
  connect();
  const told: unknown[] = [];
  // Loops over a copy, as each claim shifts an entry off `assignments` and a loop over the live
  // array would skip runs.
  for (const { runId } of [...assignments]) {
    // Nothing here sets the status back, so it stays busy from r5 on. r5 runs past its limit of 1
    // ms, and r8 stays open until the heartbeat calls it off.
    if (runId === "r5") world.thread.status = "busy";
    if (runId === "r6") world.thread.messages = [answerOf("Half", stopped)];
    if (runId === "r7") world.rules["/session/ses"] = 404;
    if (runId === "r8") {
      // The failed answer left from r6 would otherwise end r8 as soon as its thread is read.
      world.thread.messages = [];
      world.rules["/session/ses"] = {};
      world.rules["/heartbeat"] = { leaseValid: true, cancelRequested: true };
    }
    world.work.push({ runId });
    // Longer than the minute between looks for work, so the run has been claimed and ended by the
    // time the failures are read.
    await pass(75_000);
    told.push(runner.activity().failed.map((run) => run.runId));
  }
  const last = ["r2", "r5"];
  // r1 and r2 join the list because their workspace is missing, and r5 because it times out. r4
  // takes r1 off, as both are named Evening. r6 to r8 add nothing, since they were stopped,
  // deleted or called off rather than failing unseen.
  expect(told).toEqual([["r1"], ["r1", "r2"], ["r1", "r2"], ["r2"], last, last, last, last]);
  expect(world.sent("/r8/complete")[0]?.body.status).toBe("cancelled");
});

it("asks for work at once when it is woken, unless it is asking or working already", async () => {
  const world = createWorld();
  const { runner, connect } = startRunner(world);
  expect(runner.wake()).toEqual({ polled: false });
  connect();
  await pass(1000);
  expect(runner.wake()).toEqual({ polled: true });
  await pass(0);
  expect(world.sent(WORK)).toHaveLength(2);
  world.work.push({ runId: "r1" });
  world.thread.status = "busy";
  runner.wake();
  await pass(0);
  runner.wake();
  await pass(0);
  // The third request comes from the wake that finds r1. The wake after it falls into the run and
  // adds none.
  expect(world.sent(WORK)).toHaveLength(3);
  expect(world.sent("/claim")).toHaveLength(1);
  runner.stop();
  expect([runner.wake(), connect({ m: "other" })]).toEqual([{ polled: false }, { connected: false }]);
});

it("asks again after the computer has slept during a request", async () => {
  const world = createWorld({ [WORK]: () => undefined });
  const { runner, connect } = startRunner(world);
  connect();
  await pass(5000);
  runner.wake();
  expect(world.calls).toHaveLength(1);
  // The clock goes on while the computer sleeps, but timers don't.
  vi.setSystemTime(Date.now() + 3_600_000);
  // At 5 seconds a wake leaves the pending request alone. An hour later by the clock, it aborts
  // that request and sends a new one.
  runner.wake();
  expect(world.calls.map(({ signal }) => signal.aborted)).toEqual([true, false]);
});

it("leaves a command for a minute if it stays listed but can't be claimed", async () => {
  const item = { kind: "remote_session_create", commandId: "c/1" };
  const world = createWorld({ [WORK]: { items: [item] }, "/claim": 409 });
  startRunner(world).connect();
  await pass(59_000);
  expect(world.sent("POST /v1/remote-session-commands/c%2F1/claim")).toHaveLength(2);
  await pass(1000);
  // The count stays at 2 through the first 59 seconds and reaches 4 at the full minute, so the
  // item is put off but not given up.
  expect(world.sent("/claim")).toHaveLength(4);
});

it("goes on after items that it doesn't know or can't claim", async () => {
  const stuck = [
    null,
    { kind: "later", taskId: "t" },
    { runId: null },
    { runId: "gone" },
    { runId: "empty" },
  ];
  // Once r1 is complete, the list keeps only the stuck items, so r1 isn't offered twice. Until
  // then it comes last, and the runner has to get past the others first.
  const done = () => world.sent("r1/complete").length > 0;
  const world = createWorld({
    [WORK]: () => ({ items: done() ? stuck : [...stuck, { runId: "r1" }] }),
    "gone/claim": 404,
    "empty/claim": {},
  });
  const { connect, lines } = startRunner(world);
  connect();
  await pass(500);
  expect(world.sent("r1/complete")).toHaveLength(1);
  expect(lines[0]).toBe("runner polling failed: Request returned 404");
});

it("sends a credential only to the address for which it was issued", async () => {
  const world = createWorld();
  const { runner, lines } = startRunner(world, {
    legacyBaseUrls: ["https://old.test/api/orvik/", "nonsense", null],
  });
  const token = credential();
  const old = credential({ v: 1 });
  // In turn: an address other than the token's audience, plain HTTP to a remote host, a v1 token
  // outside the legacy addresses, an audience that is itself unusable, and a missing `runnerId`.
  const refused = [
    { baseUrl: "https://evil.test", token, runnerId: "r" },
    { baseUrl: "http://cloud.test/api", token, runnerId: "r" },
    { baseUrl: CLOUD, token: old, runnerId: "r" },
    { baseUrl: CLOUD, token: credential({ a: "http://cloud.test" }), runnerId: "r" },
    { baseUrl: CLOUD, token },
  ];
  for (const configuration of refused) {
    runner.configure(null);
    runner.configure(configuration);
    expect(runner.activity().needsSignIn).toBe(true);
  }
  await pass(0);
  expect(world.calls).toEqual([]);
  expect(lines).toEqual([
    "rejected runner credential for https://evil.test: token audience https://cloud.test/api",
    "rejected runner credential for an unusable base URL: token audience https://cloud.test/api",
    "rejected runner credential for https://cloud.test/api: token audience v1 (untrusted here)",
    "rejected runner credential for https://cloud.test/api: token audience unreadable",
    "rejected runner credential for https://cloud.test/api: token audience https://cloud.test/api",
  ]);
  // The legacy entry ends in a slash and this address has a query, yet the two match and the v1
  // token is accepted. The unusable entries beside it in the list don't prevent that.
  runner.configure({ baseUrl: "https://old.test/api/orvik?x=1", token: old, runnerId: "r" });
  expect(world.calls.map(({ route }) => route)).toEqual([`GET /api/orvik${WORK}`]);
});
