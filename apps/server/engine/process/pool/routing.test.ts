// Tests where requests and events go while one engine drains and another is the primary.
import { afterEach, beforeEach, expect, it } from "vitest";
import { readEngineRequest } from "../../calls/path.ts";
import { startPool } from "./pool.fixture.ts";

/**
 * Checks ownership routing against a pool that has just rolled over. Before each test a fresh
 * fixture marks sessions as busy on the first engine and reloads, which leaves that engine
 * draining beside a new primary. The tests then send requests, events and lists of waiting
 * requests into the pool and compare the role that each is given. Later tests start a second pool
 * of their own where they need a single engine or a very full ownership map.
 */
let fixture: Awaited<ReturnType<typeof startPool>>;
let draining: string;
let primary: string;

/** Session "old" runs on the engine that drains, and waits there for the answer to "per_old". */
beforeEach(async () => {
  fixture = await startPool();
  // The id "__proto__" must behave like any other, so a lookup in a plain object would show up
  // here as a wrong owner.
  fixture.engineAt(0).setBusy("/a", "old", "__proto__");
  fixture.engineAt(0).pending = [{ id: "per_old", sessionID: "old" }];
  await fixture.reload("/a", { manual: true });
  // Relies on the primary being listed first; swapped names would turn the expectations below
  // around.
  [primary = "", draining = ""] = fixture.pool.connections().map(({ generationId }) => generationId);
});
afterEach(() => fixture.stop());

// A session in the path decides before the request id does. So "per_old" under session "new",
// which has no owner, still reaches the draining engine through the request's owner, but gets no
// fallback. "%73" decodes to "s", while "%E0%A4%A" is a cut-off escape that can't be decoded.
it.each([
  ["POST", "/session/old/prompt_async", "draining", null],
  ["POST", "/opencode/session/old/abort/", "draining", null],
  ["POST", "/api/session/old/permission/per_new/reply", "draining", null],
  ["POST", "/%73ession/old/message", "draining", null],
  ["GET", "/session/old/message", "primary", null],
  ["POST", "/session/new/message", "primary", null],
  ["GET", "/session/status", "primary", null],
  ["GET", "", "primary", null],
  ["POST", "/permission/per_old/reply", "draining", "primary"],
  ["POST", "/api/session/new/permission/per_old/reply", "draining", null],
  ["POST", "/question/que_unknown/reject", "primary", "draining"],
  ["POST", "/permission/per_old/other", "primary", null],
  ["POST", "/session/%E0%A4%A/message", "primary", null],
])("%s %s goes to the %s engine, else to %s", (method, path, target, fallback) => {
  const route = fixture.pool.routeRequest(readEngineRequest(method, path));
  const fallbacks = route?.fallbacks.map(({ role }) => role);
  expect([route?.target.role, fallbacks]).toEqual([target, fallback ? [fallback] : []]);
});

it("sends every request to a lone engine, without a second try", async () => {
  // The shared fixture already has two engines, so this case needs a pool that was never reloaded.
  const alone = await startPool();
  expect(alone.pool.routeRequest(readEngineRequest("POST", "/permission/per/reply"))).toEqual({
    target: expect.objectContaining({ role: "primary", baseUrl: alone.engineAt(0).url }),
    fallbacks: [],
  });
  await alone.stop();
  expect(alone.pool.routeRequest(readEngineRequest("GET", "/config"))).toBeNull();
});

it("lets each event through once, from the engine that owns its session", () => {
  const { pool } = fixture;
  // The results come in the order primary, draining: [false, true] means that only the draining
  // engine's copy passes.
  const seenFrom = (payload: unknown) =>
    [primary, draining].map((generation) => pool.shouldForwardEvent(generation, payload));
  const ofSession = (sessionID: string, more = {}) => ({ payload: { properties: { sessionID, ...more } } });

  expect([primary, draining, "unknown"].map((id) => pool.eventForwardMode(id))).toEqual([
    "filter",
    "filter",
    "drop",
  ]);
  expect(seenFrom(ofSession("old"))).toEqual([false, true]);
  expect(seenFrom(ofSession("__proto__"))).toEqual([false, true]);
  expect(seenFrom(ofSession("new"))).toEqual([true, false]);
  expect(seenFrom(null)).toEqual([true, false]);
  expect(pool.shouldForwardEvent("unknown", ofSession("new"))).toBe(false);

  // Called for its side effect: the event ties "per_event" to the draining engine, and the reply
  // path below names no session that could do so.
  pool.shouldForwardEvent(draining, ofSession("old", { requestID: "per_event" }));
  expect(fixture.targetOf("/permission/per_event/reply").role).toBe("draining");
});

it("learns from the lists of waiting requests whose they are", () => {
  const { pool } = fixture;
  const ownerOf = (request: string) => fixture.targetOf(`/question/${request}/reply`).role;
  const list = [
    { id: " que_1 ", sessionID: "old" },
    { questionID: "que_2", session_id: "new" },
    { id: 3 },
    "x",
  ];
  // The primary reports "que_1", yet its session "old" makes the draining engine the owner. Ids
  // are trimmed, and entries without a usable id are left out.
  expect(pool.observePendingRequests(primary, { total: 2, questions: list })).toEqual(["que_1", "que_2"]);
  expect([ownerOf("que_1"), ownerOf("que_2")]).toEqual(["draining", "primary"]);
  expect(pool.observePendingRequests("unknown", list)).toEqual([]);
  expect(pool.observePendingRequests(primary, null)).toEqual([]);

  // A long list of one engine must not push out the entries of the other.
  const many = Array.from({ length: 300 }, (_, n) => ({ id: `que_of_${n}`, sessionID: `ses_${n}` }));
  // The 300 entries exceed the limit of 200 remembered owners, and each one beyond it removes the
  // oldest entry of the same engine.
  pool.observePendingRequests(primary, many);
  expect(fixture.targetOf("/session/old/message").role).toBe("draining");
  expect(ownerOf("per_old")).toBe("draining");
});

it("does not remember for ever which sessions have once asked something", async () => {
  const busy = await startPool();
  const [{ generationId = "" } = {}] = busy.pool.connections();
  for (let n = 0; n < 5000; n += 1) {
    busy.pool.observePendingRequests(generationId, [{ id: `per_${n}`, sessionID: `ses_${n}` }]);
  }
  // Without a readable status, the rollover counts every session that the engine is remembered to
  // own as running. The limit leaves 200 of the 5000, and "ses_4999" is among them as the newest.
  busy.engineAt(0).statuses.set("/a", "unreadable");
  const outcome = await busy.reload("/a", { forceStandby: true });
  expect(outcome).toMatchObject({ action: "rolled_over", drainingSessions: 200 });
  expect(busy.targetOf("/session/ses_4999/message").role).toBe("draining");
  await busy.stop();
});

it("ends the event streams of clients when the engines change, and no others", async () => {
  const { pool } = fixture;
  const client = new AbortController();
  const [kept, left] = [pool.openEventProxy(), pool.openEventProxy(client.signal)];
  client.abort(new Error("gone"));
  expect(left.signal.reason).toEqual(new Error("gone"));
  left.release();
  // A second release must change nothing, so the other stream still counts.
  left.release();
  expect(pool.eventProxyCount()).toBe(1);
  await pool.disposeAll();
  expect(kept.signal.reason).toEqual(new Error("OpenCode engine generation changed"));
  expect(pool.eventProxyCount()).toBe(0);
});
