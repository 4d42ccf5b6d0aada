/*
 * Follows an engine that has been replaced while a session was still busy on it, until it closes.
 * The setup starts a pool, makes "run" busy and reloads, which leaves `old` draining beside a new
 * primary engine. The tests then change what `old` reports, move a fake clock forward, and look at
 * three things: whether the engine lives, which sessions were aborted, and to which engine
 * requests go. Time passes only as the clock is moved, so the order of status changes and `pass`
 * calls matters.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { heardRequests } from "../../calls/heard-requests.ts";
import { readEngineRequest } from "../../calls/path.ts";
import { type FakeEngine, settle, startPool, until } from "./pool.fixture.ts";

const POLL_MS = 5000;
const GRACE_MS = 900_000;

let fixture: Awaited<ReturnType<typeof startPool>>;
let old: FakeEngine;

/** Session "run" is busy on the engine that drains. */
beforeEach(async () => {
  // Fake only these: whatever else the code waits for, such as `setImmediate`, keeps running by
  // itself. `Date` has to be among them, so that measured silence grows along with the timers.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval", "Date"] });
  fixture = await startPool();
  old = fixture.engineAt(0);
  old.setBusy("/a", "run");
  await fixture.reload("/a", { manual: true });
  // Wait until the event stream of `old` has been requested, as tests emit events on it right
  // away.
  await until(() => old.calls.includes("GET /global/event"));
  await settle();
});
afterEach(async () => {
  await fixture.stop();
  vi.useRealTimers();
});

const pass = async (ms: number) => {
  await vi.advanceTimersByTimeAsync(ms);
  await settle();
};
const causes = () =>
  fixture.logs
    .filter(({ message }) => message === "Drained engine closed.")
    .map(({ attributes }) => attributes?.["engine.drain.cause"]);
/**
 * Lists aborts that reached the old engine. An empty list means that no session was cut off.
 */
const aborts = () => old.calls.filter((call) => call.endsWith("/abort"));

it("closes the engine when its last session has ended", async () => {
  const [primary = ""] = fixture.pool.connections().map(({ generationId }) => generationId);
  // While an old engine drains, events of the primary one are filtered too. They pass freely again
  // once it is alone.
  expect(fixture.pool.eventForwardMode(primary)).toBe("filter");
  old.setBusy("/a");
  await pass(POLL_MS);
  await until(() => !old.alive);
  await settle();
  expect(causes()).toEqual(["idle"]);
  expect(aborts()).toEqual([]);
  expect(fixture.pool.eventForwardMode(primary)).toBe("forward");
  expect(fixture.targetOf("/session/run/message").generationId).toBe(primary);
});

it("ends an engine that hangs, so that the session need not wait for the end of the drain", async () => {
  old.healthy = false;
  expect(fixture.prompt("run").role).toBe("draining");
  await pass(30_000);
  await until(() => !old.alive && causes().length === 1);
  expect(fixture.prompt("run").role).toBe("primary");
});

it("lets the last events of a session pass before it lets go of it", async () => {
  const { pool } = fixture;
  const draining = pool.connections()[1]?.generationId ?? "";
  const passed: boolean[] = [];
  // Keep the original bound to its engine. The replacement below takes its place on the same
  // object, and would call itself without end if it went through `old.answer`.
  const answer = old.answer.bind(old);
  old.answer = (method, url, signal) => {
    if (url.searchParams.get("directory") === "/a") {
      // Samples at the moment the engine is asked about "/a", when its events for "run" must still
      // pass. Two such questions are expected before it closes.
      passed.push(pool.shouldForwardEvent(draining, { sessionID: "run" }));
    }
    return answer(method, url, signal);
  };
  old.setBusy("/a");
  await pass(POLL_MS);
  await until(() => !old.alive);
  expect(passed).toEqual([true, true]);
});

it("notices soon what a turn begins for part of its work, on each of several old engines", async () => {
  const second = fixture.engineAt(1);
  second.setBusy("/a", "later");
  await pass(100);
  await fixture.reload("/a", { forceStandby: true });
  await until(() => second.calls.includes("GET /global/event"));
  await settle();
  const questions = (engine: FakeEngine) =>
    engine.calls.filter((call) => call.includes("/session/status")).length;
  // Both engines have been asked before, so only a rise above these counts shows a new question.
  const before = [old, second].map(questions);
  for (const engine of [old, second]) engine.emit({ sessionID: `part-of-${engine.url}` });
  // This is a twentieth of POLL_MS: an event of an unknown session is to bring on the question
  // early.
  await pass(250);
  await until(() => [old, second].every((engine, index) => questions(engine) > (before[index] ?? 0)));
});

it("notices at once when the process has died", async () => {
  old.alive = false;
  await until(() => causes().length > 0);
  expect([causes(), aborts()]).toEqual([["idle"], []]);
});

it("goes on as long as the engine tells something about the session, and no longer", async () => {
  // The grace period counts from the last sign of the session. 895 seconds pass, an event of "run"
  // starts the count anew, and another 895 seconds pass. The event of "another" changes nothing,
  // so exactly 5 seconds remain.
  await pass(GRACE_MS - POLL_MS);
  old.emit({ directory: "/a", payload: { type: "message.part", properties: { sessionID: "run" } } });
  await settle();
  await pass(GRACE_MS - POLL_MS);
  old.emit({ payload: { properties: { sessionID: "another" } } });
  await settle();
  expect([old.alive, aborts()]).toEqual([true, []]);
  expect(fixture.pool.snapshot().generations[0]?.drainRemainingMs).toBe(POLL_MS);

  await pass(POLL_MS);
  await until(() => aborts().length > 0);
  expect(aborts()).toEqual(["POST /session/run/abort"]);
  await settle();
  expect(old.alive).toBe(true);
  // New turns must not reach the engine that is about to close.
  expect(fixture.targetOf("/session/run/message").role).toBe("primary");
  // The abort doesn't close the engine at once: it is still alive above, and gone only after this
  // further wait.
  await pass(5000);
  await until(() => !old.alive);
  await settle();
  expect(causes()).toEqual(["forced"]);
});

it("waits for the answer of a person, who may be away for long", async () => {
  old.pending = [{ id: "question", sessionID: "run" }];
  // Twice the grace period passes without an event, but an open question keeps the session from
  // counting as silent.
  await pass(GRACE_MS * 2);
  expect([old.alive, aborts()]).toEqual([true, []]);
  old.pending = [];
  await pass(GRACE_MS + POLL_MS);
  await until(() => aborts().length > 0);
});

it("also waits for the answer to a request that the engine can't list", async () => {
  const answer = old.answer.bind(old);
  // The engine refuses to list its permissions, so the request is known only from the record of
  // heard requests that is filled below under the engine's address.
  old.answer = async (method, url, signal) =>
    url.pathname === "/permission" ? new Response(null, { status: 400 }) : answer(method, url, signal);
  const request = { id: "search", sessionId: "run", directory: "/a", whole: { id: "search" } };
  heardRequests(fixture.config).set(old.url, new Map([["search", { kind: "permission", ...request }]]));
  await pass(GRACE_MS + POLL_MS);
  await until(() => fixture.targetOf("/permission/search/reply").role === "draining");
  expect([old.alive, aborts()]).toEqual([true, []]);
});

it("gives up all silent sessions at once, long after the last prompt", async () => {
  old.setBusy("/a", "run", "other");
  await pass(GRACE_MS - 100);
  // A prompt for "run" renews the time for the whole engine: "other" has been silent for almost
  // two grace periods by the next check, and is not aborted either.
  fixture.prompt("run");
  await pass(GRACE_MS - POLL_MS);
  expect(aborts()).toEqual([]);
  const answer = old.answer.bind(old);
  old.answer = async (method, url, signal) => {
    // The abort of "run" never gets an answer. "other" must be aborted and handed to the primary
    // engine all the same.
    if (url.pathname === "/session/run/abort") await new Promise(() => {});
    return answer(method, url, signal);
  };
  await pass(POLL_MS * 2);
  expect(aborts()).toEqual(["POST /session/other/abort"]);
  expect(fixture.targetOf("/session/other/message").role).toBe("primary");
});

it("soon finds a session that a running turn has begun, so that its questions reach the user", async () => {
  const { pool } = fixture;
  const passes = () =>
    pool.shouldForwardEvent(pool.connections()[1]?.generationId ?? "", { sessionID: "part" });
  old.emit({ payload: { properties: { sessionID: "part" } } });
  old.setBusy("/a", "run", "part");
  expect(passes()).toBe(false);
  // After half a second, a tenth of the regular interval, the session is known as the old
  // engine's. Its events are held back until then.
  await pass(POLL_MS / 10);
  expect(passes()).toBe(true);
});

it("does not take the sleep of the whole machine for silence", async () => {
  // Moves the clock by an hour without running a timer, as happens when a machine sleeps. Silence
  // measured by the clock alone would now exceed the grace period.
  vi.setSystemTime(Date.now() + GRACE_MS * 4);
  await pass(POLL_MS * 2);
  expect([old.alive, aborts()]).toEqual([true, []]);
});

it.each([
  ["a list", []],
  ["an unknown status", { run: { type: "sleeping" } }],
  ["no statuses", "idle"],
])("keeps what it knows while the engine answers %s", async (_name, answer) => {
  // One folder with an unreadable answer is enough to keep the engine and its sessions, though
  // "/a" reports no work. The engine closes only after "/b" gives a readable answer as well.
  old.statuses.set("/b", answer);
  old.setBusy("/a");
  await pass(POLL_MS);
  expect(old.alive).toBe(true);
  expect(fixture.targetOf("/session/run/message").role).toBe("draining");
  old.setBusy("/b");
  await pass(POLL_MS * 2);
  await until(() => !old.alive);
  expect(aborts()).toEqual([]);
});

it.each(["prompt_async", "init"])(
  "does not close an engine on a turn (%s) that it has not answered, however long it takes",
  async (route) => {
    const { answer } = fixture.prompt("run", route);
    old.setBusy("/a");
    await pass(POLL_MS * 3);
    expect([old.alive, fixture.prompt("run").role]).toEqual([true, "draining"]);
    // Report the session as busy before the turn is answered. In the reverse order there would be
    // a moment with neither an open turn nor a busy session, and the engine could close.
    old.setBusy("/a", "run");
    answer();
    await pass(POLL_MS);
    expect(old.alive).toBe(true);
  },
);

it("gives other requests 30 seconds to be answered, and new work to the next engine meanwhile", async () => {
  const { pool } = fixture;
  const [, draining] = pool.connections();
  // This request is begun and never finished. The round at 5 seconds finds no busy session, and
  // the 30 seconds count from there: the engine lives at 34 seconds and closes at 35.
  if (draining) pool.beginRequest(draining, readEngineRequest("GET", "/session/run/message"));
  old.setBusy("/a");
  await pass(POLL_MS);
  await pass(29_000);
  expect([old.alive, fixture.isDraining(), fixture.prompt("run").role]).toEqual([true, false, "primary"]);
  await pass(1000);
  await until(() => !old.alive);
});

it("begins the next turn of a session on the new engine, once the old one says that the last has ended", async () => {
  const { pool, prompt } = fixture;
  // Asks the pool to prepare the session's next turn, and then where that turn would go. Three
  // things hold it on the old engine, one after the other: the busy session, an unreadable folder,
  // and a prompt without an answer.
  const nextTurn = async () => {
    await pool.prepareTurn("run");
    return fixture.targetOf("/session/run/prompt_async").role;
  };
  expect(await nextTurn()).toBe("draining");
  old.setBusy("/a");
  old.statuses.set("/b", "unreadable");
  expect(await nextTurn()).toBe("draining");
  old.statuses.delete("/b");
  const { answer } = prompt("run");
  expect(await nextTurn()).toBe("draining");
  answer();
  await pass(1);
  expect(await nextTurn()).toBe("primary");
  // Both engines' events pass: the end of the old turn is still on its way to the clients when the next one begins.
  const seen = pool
    .connections()
    .map(({ generationId }) => pool.shouldForwardEvent(generationId, { sessionID: "run" }));
  expect(seen).toEqual([true, true]);
});

it("does not take a session back for an old answer that comes after its next turn has begun", async () => {
  const { pool } = fixture;
  let answerLate = (_statuses: unknown) => {};
  // Holds back the answer to the regular question. `setBusy` then replaces this entry, so
  // `prepareTurn` gets a fresh answer and moves the session while the first question is still
  // open.
  old.statuses.set(
    "/a",
    new Promise((resolve) => {
      answerLate = resolve;
    }),
  );
  await pass(POLL_MS);
  old.setBusy("/a");
  await pool.prepareTurn("run");
  expect(fixture.prompt("run").role).toBe("primary");
  // The old answer now calls "run" busy, but it was asked for before the move and must not undo
  // it.
  answerLate({ run: { type: "busy" } });
  await settle();
  expect(fixture.targetOf("/session/run/abort").role).toBe("primary");
});

it("closes the draining engine with the others at the end, and reports what would not exit", async () => {
  const closed: FakeEngine[] = [];
  for (const engine of fixture.engines) {
    const close = engine.close;
    engine.close = () => {
      closed.push(engine);
      return close();
    };
  }
  // One engine that won't exit makes the whole call fail. Even so, both are closed, the draining
  // one first, and the pool forgets them.
  old.stubborn = true;
  await expect(fixture.pool.disposeAll()).rejects.toThrow("did not exit after SIGKILL");
  expect(closed).toEqual([old, fixture.engineAt(1)]);
  expect(fixture.pool.snapshot().generations).toEqual([]);
});
