/*
 * Runs Automations, remote sessions and the renewal of models against a simulated server, with a
 * clock that moves only when a test moves it. A test starts a run, lets time pass, changes the
 * thread or the rules of its world, and then checks the result or the requests that the world has
 * recorded. The order matters: a run that waits for a timer must get its time through `pass`
 * before it is awaited, or the test would hang.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { renewModels } from "./coming-models.ts";
import { classifyAutomationExecutionError } from "./failures.ts";
import { executeDesktopAutomation } from "./local-execution.ts";
import { executeDesktopRemoteSession } from "./remote-session.ts";
import { answerOf, createWorld, LOCAL, type World } from "./world.fixture.ts";

/**
 * The async form also lets promises settle between timers. So `pass(0)` moves no clock, but brings
 * a run that has just started to its first wait.
 */
const pass = (ms: number) => vi.advanceTimersByTimeAsync(ms);

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

/**
 * Later spreads win: `assignment` replaces single defaults, and `options` can replace anything
 * that the run is given, such as the signal, or add `renewKeys`.
 */
function run(world: World, assignment: object = {}, signal = new AbortController().signal, options = {}) {
  const { fetchImpl } = world;
  const complete = { automationName: "Brief", instructions: "Sum up", timeoutMs: 60_000, ...assignment };
  const ended = executeDesktopAutomation(complete, {
    getLocalRuntime: async () => LOCAL,
    fetchImpl,
    signal,
    ...options,
  });
  // A run may fail while a test is still passing time, before any expectation is attached. Without
  // this handler that would count as an unhandled rejection and fail the test run. The returned
  // promise still rejects for whoever awaits it.
  ended.catch(() => {});
  return ended;
}

it("waits for an answer that is written to its end", async () => {
  const world = createWorld();
  // The messages were read a moment before the turn ended, the status just after.
  world.thread.messages = [answerOf("Half an", { time: { created: 1 } })];
  const ended = run(world);
  await pass(0);
  // A changed clock must not count as time that has passed.
  vi.setSystemTime(Date.now() + 3_600_000);
  // The clock was set forward by an hour, far beyond the run's limit of 60,000 ms. Had the run
  // measured by it, it would have timed out here instead of waiting for the rest of the answer.
  await pass(9000);
  world.thread.messages = [answerOf("Half an answer is none "), answerOf(" ")];
  await pass(500);
  expect(await ended).toEqual({
    sessionId: "ses",
    workspaceId: "a/b",
    resultSummary: "Half an answer is none",
    usage: { inputTokens: 24, outputTokens: 14, costMicros: null },
  });
});

it("gives up an answer whose engine has ended in the middle", async () => {
  const world = createWorld();
  world.thread.status = "busy";
  world.thread.messages = [answerOf("Half an", { time: { created: 1 } })];
  const ended = run(world);
  // The two waits add up to 40,500 ms, which is below the limit of 60,000 ms. So the expected
  // failure comes from the unfinished answer and not from the timeout.
  await pass(30_000);
  world.thread.status = "idle";
  await pass(10_500);
  await expect(ended).rejects.toThrow("finished without an assistant result");
});

it("takes the work of tools for a result, and silence for none", async () => {
  const world = createWorld();
  const tool = { type: "tool", state: { status: "completed" } };
  world.thread.messages = [{ ...answerOf("", { tokens: undefined }), parts: [tool] }];
  // No time is passed here, so a finished answer must end the run at the first look. Missing text
  // and missing token counts are reported as null, not as an empty string or 0.
  expect(await run(world)).toMatchObject({ resultSummary: null, usage: { inputTokens: null } });
  world.thread.messages = [];
  const silent = run(world);
  await pass(10_500);
  await expect(silent).rejects.toMatchObject({
    message: "Desktop Automation finished without an assistant result",
    sessionId: "ses",
  });
});

it("takes no answer for a result that the model's limit has cut off", async () => {
  const world = createWorld();
  world.thread.messages = [answerOf("Half an", { finish: "length" })];
  await expect(run(world)).rejects.toThrow("became too long and was cut off");
});

it("does not take a failed step for the end while the next one is on its way", async () => {
  const world = createWorld();
  const failed = { type: "tool", state: { status: "error", error: "No such file" } };
  // The finish reason "tool-calls" announces a further step, so neither the finished message nor
  // its failed tool may end the run.
  world.thread.messages = [{ ...answerOf("", { finish: "tool-calls" }), parts: [failed] }];
  const ended = run(world);
  await pass(0);
  world.thread.messages.push(answerOf("Found another"));
  await pass(500);
  expect(await ended).toMatchObject({ resultSummary: "Found another" });
});

it.each([
  ["it is listed", { providers: [{ id: "p", models: { m: {} } }] }],
  ["the engine doesn't say", 502],
])("does not blame the model for a slow start when %s", async (_, providers) => {
  const world = createWorld({ "/config/providers": providers });
  // The prompt stands in the thread but no answer has begun, which is also how a thread looks when
  // its model is missing.
  world.thread.messages = [{ info: { role: "user" } }];
  const ended = run(world, { model: { providerId: "p", modelId: "m" } });
  await pass(0);
  world.thread.messages.push(answerOf("Done"));
  await pass(500);
  expect(await ended).toMatchObject({ resultSummary: "Done" });
});

it("counts a model as lost only if it stays missing", async () => {
  const world = createWorld({ "/config/providers": { providers: [] } });
  world.thread.messages = [{ info: { role: "user" } }];
  const assignment = { model: { providerId: "p", modelId: "m" } };
  const back = run(world, assignment);
  // After 20 seconds without the model the run is still waiting and has sent nothing more. Once
  // the model is listed again, the same prompt goes out a second time, as the first one got no
  // answer.
  await pass(20_000);
  expect(world.sent("/prompt_async")).toHaveLength(1);
  world.rules["/config/providers"] = { providers: [{ id: "p", models: { m: {} } }] };
  await pass(500);
  const prompts = world.sent("/prompt_async").map(({ body }) => body);
  expect(prompts).toHaveLength(2);
  expect(prompts[1]).toEqual(prompts[0]);
  await pass(5000);
  world.thread.messages.push(answerOf("Done"));
  await pass(500);
  expect(await back).toMatchObject({ resultSummary: "Done" });

  world.rules["/config/providers"] = { providers: [] };
  world.thread.messages = [{ info: { role: "user" } }];
  const gone = run(world, assignment);
  // This time the model stays away. Together with the 20 seconds above, this puts the moment of
  // giving up between 20 and 31 seconds.
  await pass(31_000);
  await expect(gone).rejects.toMatchObject({ code: "model_access_lost", sessionId: "ses" });
});

it("waits for the models that come with a sign-in, but not for those of a cloud that is away", async () => {
  const coming = { hasSession: true, lastRun: null, reloadPending: false };
  const world = createWorld({ "/cloud-provider-sync/status": coming });
  const ready = vi.fn();
  const begin = () => void renewModels(LOCAL, { fetchImpl: world.fetchImpl }).then(ready);
  begin();
  await pass(5000);
  world.rules["/cloud-provider-sync/status"] = { ...coming, lastRun: {}, reloadPending: true };
  await pass(5000);
  expect(ready).not.toHaveBeenCalled();
  // Each of these ends the waiting: a failed sync is still a sync that has run, without a session
  // there is nothing to wait for, and an unanswered status counts as no session.
  for (const status of [
    { ...coming, lastRun: { status: "failed" } },
    { ...coming, hasSession: false },
    503,
  ]) {
    world.rules["/cloud-provider-sync/status"] = status;
    begin();
    await pass(500);
  }
  // The first renewal ends at its next look, within 500 ms of the failed status, and each of the
  // three rounds adds one that ends at once: 1 + 3 = 4.
  expect(ready).toHaveBeenCalledTimes(4);
});

it("has the server ask for the organisation's keys if the last look is old or has failed, or a key was refused", async () => {
  const at = new Date().toISOString();
  const world = createWorld({ "/cloud-provider-sync/run": {} });
  const runs = () =>
    world.sent("POST /cloud-provider-sync/run").map(({ headers }) => headers.get("x-tidewell-host-token"));
  const renew = async (lastRun: object, options = {}) => {
    world.rules["/cloud-provider-sync/status"] = { hasSession: true, lastRun };
    return renewModels({ ...LOCAL, hostToken: "host" }, { fetchImpl: world.fetchImpl, ...options });
  };
  // The clock stands still until the 60 seconds below, so the age is 0 and a good sync counts as
  // fresh. The refused key, the failed status and the age of 60,000 ms, over the 15,000 allowed,
  // then cause one request each.
  expect(await renew({ at, status: "noop" })).toBe(true);
  expect(runs()).toEqual([]);
  await renew({ at, status: "noop" }, { wasRefused: true });
  await renew({ at, status: "failed" });
  await pass(60_000);
  await renew({ at, status: "applied" });
  expect(runs()).toEqual(["host", "host", "host"]);
});

it("goes on once when the organisation has replaced the key that its model was refused for", async () => {
  const world = createWorld();
  const refusal = { error: { name: "APIError", data: { statusCode: 401, message: "Bad key" } } };
  const refuse = (id: string) => world.thread.messages.push(answerOf("", { id, ...refusal }));
  // The renewal takes 11 seconds, longer than the 10.5 after which a silent run has failed in the
  // tests above. Time spent on it must not count as silence.
  const renewKeys = vi.fn(() => new Promise<boolean>((found) => setTimeout(() => found(true), 11_000)));
  world.thread.messages = [answerOf("Half of it", { id: "a" })];
  refuse("b");
  const ended = run(world, {}, undefined, { renewKeys });
  await pass(12_000);
  expect(world.sent("/prompt_async")).toHaveLength(2);
  world.thread.messages.push(answerOf("The rest", { id: "c" }));
  await pass(500);
  expect(await ended).toMatchObject({ resultSummary: "The rest" });

  // The second refusal within one run is final, so a key that stays bad can't cause an endless
  // round of prompts. When `renewKeys` finds nothing to renew, the first refusal is final too. The
  // two calls counted at the end are one for each of the first two runs.
  const again = run(world, {}, undefined, { renewKeys });
  refuse("d");
  await pass(12_000);
  refuse("e");
  await pass(500);
  await expect(again).rejects.toThrow("Bad key");
  const alone = run(world, {}, undefined, { renewKeys: async () => false });
  await expect(alone).rejects.toThrow("Bad key");
  expect(renewKeys).toHaveBeenCalledTimes(2);
});

it.each([
  ["what it is given", 1000, 1000],
  ["longer than a timer can run", 2 ** 31 + 1000, 2 ** 31 + 1000],
  ["an hour without a sound number", Number.NaN, 3_600_000],
  ["an hour without a positive number", 0, 3_600_000],
])("has as much time as %s", async (_, timeoutMs, expected) => {
  const world = createWorld({ "/message?limit=200": () => undefined });
  const ended = vi.fn();
  run(world, { timeoutMs }).catch(ended);
  // Stops 1 ms short of the expected end. A timer can run for at most 2 ** 31 - 1 ms, and a longer
  // delay would fire almost at once. The second case therefore ends at that maximum, 1001 ms
  // earlier than asked.
  await pass(Math.min(expected, 2 ** 31 - 1) - 1);
  expect(ended).not.toHaveBeenCalled();
  await pass(1);
  expect(ended.mock.calls[0]?.[0].message).toBe("Desktop Automation execution timed out");
  // Without the abort, the agent would go on unseen.
  expect(world.sent("/abort")).toHaveLength(1);
});

it("runs in the pinned workspace or not at all", async () => {
  const world = createWorld({ "POST /workspace/one/opencode/session": { id: "ses" } });
  expect(await run(world, { workspaceId: "one" })).toMatchObject({ workspaceId: "one" });
  world.calls.length = 0;
  const failure: unknown = await run(world, { workspaceId: "gone" }).catch((error) => error);
  expect(failure).toMatchObject({ code: "execution_runtime_unavailable" });
  expect(classifyAutomationExecutionError(failure)).toEqual({
    code: "execution_failed",
    message: "The Automation's pinned workspace is not available on this desktop",
  });
  world.rules["GET /workspaces"] = { items: [] };
  await expect(run(world)).rejects.toThrow("No local workspace is available");
  // Each of the two failed runs has only read the list of workspaces. Neither fell back to another
  // workspace or opened a session.
  expect(world.calls.map(({ route }) => route)).toEqual(["GET /workspaces", "GET /workspaces"]);
});

it("stops the agent when it can't know whether the prompt has arrived", async () => {
  const world = createWorld({ "/prompt_async": () => undefined });
  const cancellation = new AbortController();
  const cancelled = run(world, {}, cancellation.signal);
  await pass(0);
  cancellation.abort(new Error("cancelled"));
  await expect(cancelled).rejects.toThrow("cancelled");
  expect(world.sent("/abort")).toHaveLength(1);

  // A status of 400 is a clear no: the prompt was not taken, so there is no agent to stop. The
  // count of aborts at the end is still 1, from the cancelled run.
  world.rules["/prompt_async"] = () => Response.json({ message: "No" }, { status: 400 });
  await expect(run(world)).rejects.toMatchObject({ message: "No", status: 400 });

  // The thread is a person's own conversation, so no abort is sent.
  world.rules["/prompt_async"] = () => Promise.reject(new Error("cut off"));
  const { signal } = new AbortController();
  const options = { getLocalRuntime: async () => LOCAL, fetchImpl: world.fetchImpl, signal };
  await expect(executeDesktopRemoteSession({ title: "T", prompt: "P" }, options)).rejects.toThrow("cut off");
  expect(world.sent("/abort")).toHaveLength(1);
});

// The name of a model ends at the first full stop or comma, so "a/b.c, really" yields "a/b". The
// second error has no message, so its whole JSON text is searched and the error's name is found
// there, but no model. An empty message gets the general text.
it.each([
  [
    { message: "Model not found: a/b.c, really" },
    "model_access_lost",
    /^The selected model a\/b is no longer/,
  ],
  [{ name: "ProviderModelNotFoundError", data: {} }, "model_access_lost", /^The selected model is no longer/],
  [{ name: "X", data: { message: "503" } }, "execution_failed", /^503$/],
  [new Error(""), "execution_failed", /^Desktop Automation execution failed$/],
])("explains %o", (error, code, message) => {
  expect(classifyAutomationExecutionError(error)).toEqual({ code, message: expect.stringMatching(message) });
});
