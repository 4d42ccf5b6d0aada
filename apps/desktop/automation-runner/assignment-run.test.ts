/*
 * Lets a runner work against a fake world that records the requests and answers them by rules,
 * each under a part of a route. A test queues work, connects the runner and moves the fake clock.
 * It then reads from the recorded requests what was reported, how often and in which order. Rules
 * can be changed while a test runs, which is how a failing control plane recovers.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { answerOf, createWorld, credential, startRunner, type World } from "./world.fixture.ts";

const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);
const bodies = (world: World, end: string) => world.sent(end).map(({ body }) => body);

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

it("reports a run's events in order, and its end once", async () => {
  const world = createWorld();
  // The slash shows that the id is encoded in the path: `r/1` becomes `r%2F1`.
  world.work.push({ runId: "r/1" });
  const start = Date.now();
  startRunner(world).connect();
  await pass(0);
  const usage = { inputTokens: 12, outputTokens: 7, costMicros: null };
  const place = { sessionId: "ses", workspaceId: "a/b" };
  const payloads = [
    ["user", { text: "Sum up", executionTarget: "desktop" }],
    ["assistant", { text: "Done", ...place }],
    ["usage", usage],
    ["terminal", { status: "succeeded", executionTarget: "desktop", sessionId: "ses" }],
  ];
  // The sequence starts at 1 and grows with each event. The clock hasn't moved, so all four carry
  // the same time.
  expect(bodies(world, "POST /v1/automation-runs/r%2F1/events")).toEqual(
    payloads.map(([type, payload], index) => ({
      attempt: 2,
      sequence: index + 1,
      type,
      payload,
      createdAt: start,
    })),
  );
  const result = { status: "succeeded", ...place, resultSummary: "Done", usage, error: null, attempt: 2 };
  expect(bodies(world, "POST /v1/automation-runs/r%2F1/complete")).toEqual([result]);
  const local = world.calls.filter(({ route }) => route.includes("/workspace/a%2Fb/opencode/session"));
  expect(local[0]?.body).toEqual({ title: "Automation: Daily brief" });
  for (const { headers, token } of local) {
    expect([headers.get("x-tidewell-task-recovery"), token]).toEqual(["off", "local-token"]);
  }
});

it("ends a run whose lease the control plane takes back, and stops the agent once", async () => {
  const world = createWorld({ "/heartbeat": { leaseValid: true, cancelRequested: true } });
  world.work.push({ runId: "r1" });
  world.thread.status = "busy";
  startRunner(world).connect();
  // The first heartbeat is sent after a whole interval of 10,000 ms, not at the start of the run.
  await pass(9999);
  expect(world.sent("/abort")).toEqual([]);
  await pass(1);
  const [abort] = world.sent("POST /workspace/a%2Fb/opencode/session/ses/abort");
  // The request that stops the agent must not carry the run's own signal, which is aborted by now
  // and would end the request too.
  expect(abort?.signal.aborted).toBe(false);
  // The status is "cancelled", not "failed", because the reason given to the abort contains
  // "cancel".
  expect(bodies(world, "/complete")).toMatchObject([
    {
      status: "cancelled",
      sessionId: "ses",
      workspaceId: "a/b",
      error: { code: "cancelled", message: "Automation run cancelled or lease lost", retryable: false },
    },
  ]);
  await pass(60_000);
  expect(world.sent("/abort")).toHaveLength(1);
});

it("bears missed heartbeats, but not three in a row", async () => {
  // One verdict for each interval: a 500 and an empty answer make two misses, the valid one at 30
  // s sets the count back to 0, and the misses at 40, 50 and 60 s make three in a row.
  const verdicts = [500, null, { leaseValid: true }, 500, 500, 500];
  const world = createWorld({ "/heartbeat": () => verdicts.shift() });
  world.work.push({ runId: "r1" });
  world.thread.status = "busy";
  const { lines, connect } = startRunner(world);
  connect();
  await pass(59_000);
  expect(world.sent("/complete")).toEqual([]);
  await pass(1000);
  expect(bodies(world, "/complete")).toMatchObject([
    { status: "failed", error: { message: "Automation run heartbeat failed 3 times: Request returned 500" } },
  ]);
  // The third miss in a row isn't logged. It ends the run, and its text goes into the error
  // instead.
  expect(lines).toEqual(
    [1, 2, 1, 2].map((count) => expect.stringContaining(`runner heartbeat missed (${count}/3)`)),
  );
});

it("never has two heartbeats on their way, and hears none that comes after the end", async () => {
  // Keeps the heartbeats unanswered until the test answers them.
  const late: ((verdict: object) => void)[] = [];
  const world = createWorld({ "/heartbeat": () => new Promise((resolve) => late.push(resolve)) });
  world.work.push({ runId: "r1" }, { runId: "r2" });
  world.thread.status = "busy";
  // With a shorter limit the first heartbeat would time out, and a second one would rightly follow
  // within the 40 s.
  startRunner(world, { heartbeatTimeoutMs: 100_000 }).connect();
  await pass(40_000);
  expect(late).toHaveLength(1);
  world.thread.status = "idle";
  await pass(500);
  expect(world.sent("/claim")).toHaveLength(2);
  // The first run's heartbeat is answered after that run has ended. Its refusal must not touch the
  // second run, which has been claimed by now.
  late[0]?.({ leaseValid: false });
  await pass(500);
  expect(bodies(world, "/complete")).toMatchObject([{ status: "succeeded" }, { status: "succeeded" }]);
});

it("reports what the agent has made of a run, however many reports get lost", async () => {
  const world = createWorld({ "/events": 503 });
  // Five reports fail and the sixth gets through. Each call counts down by one, so -1 at the end
  // proves that there were exactly six.
  let blips = 5;
  world.rules["/complete"] = () => (blips-- > 0 ? Promise.reject(new Error("fetch failed")) : {});
  world.work.push({ runId: "r1" });
  startRunner(world).connect();
  await pass(80_000);
  expect(world.sent("/prompt_async")).toHaveLength(1);
  expect(bodies(world, "/complete").at(-1)).toMatchObject({ status: "succeeded", resultSummary: "Done" });
  expect(blips).toBe(-1);
});

it("does nothing again whose end could not be reported, but reports it under the new attempt", async () => {
  const world = createWorld();
  const handOut = () => {
    world.work.push({ runId: "r1" });
    return pass(60_000);
  };
  // The work succeeds but its report doesn't, so the run leaves its result behind for a later
  // attempt.
  world.rules["/complete"] = () => Promise.reject(new Error("fetch failed"));
  const { connect } = startRunner(world);
  connect();
  await handOut();
  // The runner may have been set up anew meanwhile.
  connect({ m: "other" });
  world.rules["/complete"] = {};
  const again = { runId: "r1", attempt: 3, automationName: "Daily brief", instructions: "Sum up" };
  // From here the claim hands out the same run as attempt 3, and takes the item off the queue
  // itself.
  world.rules["/claim"] = () => {
    world.work.shift();
    return { assignment: again };
  };
  await handOut();
  // Still one prompt: the kept result was reported under the new attempt, and the agent wasn't
  // asked again.
  expect(world.sent("/prompt_async")).toHaveLength(1);
  expect(bodies(world, "/complete").at(-1)).toMatchObject({
    ...{ status: "succeeded", resultSummary: "Done", sessionId: "ses", attempt: 3 },
  });
  // Once reported, a further attempt is meant.
  await handOut();
  expect(world.sent("/prompt_async")).toHaveLength(2);
});

it("begins no run that the control plane takes back at its start", async () => {
  // A 409 to the first event counts as a refusal, unlike the 503 above, which the run outlives. It
  // comes before any session is opened, so the session is null.
  const world = createWorld({ "/events": 409 });
  world.work.push({ runId: "r1" });
  startRunner(world).connect();
  await pass(0);
  expect(world.sent("/prompt_async")).toEqual([]);
  expect(bodies(world, "/complete")).toMatchObject([{ status: "failed", sessionId: null }]);
});

it("tries a report twice, then goes on to the next item", async () => {
  // A rule that returns undefined leaves the request without an answer until its time limit ends
  // it.
  const world = createWorld({ "r1/complete": () => undefined });
  world.work.push({ runId: "r1" }, { runId: "r2" });
  const { connect, lines } = startRunner(world);
  connect();
  // Two tries of 30,000 ms each fill this time, and the next item follows at once.
  await pass(60_000);
  expect(world.sent("r1/complete")).toHaveLength(2);
  expect(world.sent("r2/complete")).toHaveLength(1);
  expect(lines).toEqual([
    "runner completion delivery failed, retrying: Timed out after 30000 ms",
    "runner completion delivery failed: Timed out after 30000 ms",
  ]);
});

it("sends nothing more once it is stopped", async () => {
  const world = createWorld();
  // The terminal event gets no answer, so the run is still waiting for it when the runner is
  // stopped. The completion would come next.
  world.rules["/events"] = ({ body }) => (body.type === "terminal" ? undefined : {});
  world.work.push({ runId: "r1" });
  const { connect, runner } = startRunner(world);
  connect();
  await pass(0);
  runner.stop();
  await pass(600_000);
  expect(bodies(world, "/events").map(({ type }) => type)).toEqual([
    "user",
    "assistant",
    "usage",
    "terminal",
  ]);
  expect(world.sent("/complete")).toEqual([]);
});

it("fails a run whose model is gone, and names the model", async () => {
  const error = { name: "ProviderModelNotFoundError", message: "Model not found: acme/large" };
  const world = createWorld();
  // The agent's answer carries the error while the requests themselves succeed. The model's name
  // is taken from its message.
  world.thread.messages = [answerOf("", { error })];
  world.work.push({ runId: "r1" });
  startRunner(world).connect();
  await pass(0);
  const message =
    "The selected model acme/large is no longer available. Choose a supported model to resume this Automation.";
  expect(bodies(world, "/complete")).toMatchObject([
    { status: "failed", sessionId: "ses", error: { code: "model_access_lost", message } },
  ]);
});

it("opens a session for a command, and tells no more of a failure than its message", async () => {
  const item = { kind: "remote_session_create", commandId: "c1" };
  const world = createWorld();
  world.work.push(item);
  startRunner(world).connect();
  await pass(0);
  expect(bodies(world, "/v1/remote-session-commands/c1/complete")).toEqual([
    { status: "delivered", sessionId: "ses", workspaceId: "a/b", resultSummary: "Remote session created" },
  ]);
  expect(bodies(world, "/prompt_async")).toEqual([{ parts: [{ type: "text", text: "Begin" }] }]);

  // The message is longer than the 2000 characters that may be sent, and the token beside it must
  // not leave this computer.
  const refusal = { message: "x".repeat(2500), token: credential() };
  world.rules["POST /workspace/a%2Fb/opencode/session"] = () => Response.json(refusal, { status: 500 });
  world.work.push(item);
  await pass(60_000);
  // An exact comparison, so that any further field in the report would fail the test.
  expect(bodies(world, "/complete")[1]).toEqual({
    status: "failed",
    error: { code: "execution_failed", message: "x".repeat(2000) },
  });
  // A command reports only its completion, and has no events as an Automation's run does.
  expect(world.sent("/events")).toEqual([]);
});
