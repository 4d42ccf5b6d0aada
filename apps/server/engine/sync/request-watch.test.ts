/*
 * Feeds made-up engine events to the request and turn watchers while real requests go through the
 * proxy to a fake engine. Both watchers read the same frames and keep what they learn under the
 * server's config, where the proxy finds it. The tests judge the result by the order of the writes
 * that reach the engine. Where a message must be held back, a request to another session goes
 * through meanwhile, which shows that the wait concerns one session only and gives a wrong write
 * time to appear.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { turnsStartingIn } from "../calls/starting-turns.ts";
import { EnginePool } from "../process/pool/engine-pool.ts";
import { FakeEngine, sendJson, startProxyServer, until } from "../proxy/proxy.fixture.ts";
import { frameReader } from "./engine-follower.ts";
import { watchRequests } from "./request-watch.ts";
import { watchTurns } from "./turn-watch.ts";

/** Starts an engine that can't list its permission requests. A turn is running in its session "busy". */
async function start() {
  const engine = await FakeEngine.start();
  const server = await startProxyServer(engine, { pooled: true });
  onTestFinished(server.stop);
  const states: Record<string, object> = { busy: { type: "busy" } };
  // Reads the object at each request, so a test starts or ends a turn for the engine by changing
  // `states`.
  engine.on.set("/session/status", (_request, response) => sendJson(response, states));
  // As the engine refuses to list permissions, any list that a test gets must come from the events
  // heard.
  engine.on.set("/permission", (_request, response) => sendJson(response, { name: "BadRequest" }, 400));
  const [connection] = server.pool?.connections() ?? [];
  if (!connection) throw new Error("The pool has no engine");
  const following = new AbortController();
  // One reader serves both watchers, so each frame reaches them in the order in which the test
  // emits it.
  const read = frameReader(
    [watchRequests, watchTurns].flatMap((watch) => watch(server.config, connection, following.signal)),
  );
  return {
    engine,
    server,
    states,
    following,
    emit: (type: string, properties: object, folder = "a") =>
      read(
        `data: ${JSON.stringify({ directory: `${server.folder}/${folder}`, payload: { type, properties } })}`,
      ),
    async listed(workspace = "a") {
      const response = await server.request(`/workspace/${workspace}/opencode/permission`);
      // Gives the bare status on failure, so that a refused listing can't be mistaken for an empty
      // one.
      return response.ok ? response.json() : response.status;
    },
    /** Sends a prompt or a stop. The engine accepts a prompt, unless `status` says otherwise. */
    async post(path: string, { body = "{}", status = 204 } = {}) {
      const [id = ""] = path.split("/");
      engine.sessions.set(id, { id, directory: `${server.folder}/a` });
      engine.on.set(`/session/${id}/prompt_async`, (_request, response) => response.writeHead(status).end());
      return server.request(`/workspace/a/opencode/session/${path}`, { method: "POST", body });
    },
    // Leaves out GET requests, as the watchers and the proxy also read from the engine and those
    // reads would blur the order.
    writes: () => engine.requests.filter(({ method }) => method !== "GET").map(({ path }) => path),
  };
}

test("lists what waits in a folder in the engine's place, and never makes up an empty list", async () => {
  const { emit, listed, following } = await start();
  // The session has a running turn, so the check that follows each new request doesn't withdraw
  // it.
  const request = (id: string) => ({ id, sessionID: "busy", metadata: { pattern: "x" } });
  emit("permission.asked", request("answered"));
  emit("permission.asked", request("waiting"));
  emit("question.asked", request("question"));
  emit("permission.asked", request("elsewhere"), "b");
  emit("permission.replied", { requestID: "answered" });
  expect(await listed()).toEqual([request("waiting")]);
  emit("server.instance.disposed", {});
  // The disposal forgets what was heard in "a" alone. With nothing known there, the engine's own
  // 400 comes through instead of an empty list, while "b" keeps its request.
  expect([await listed(), await listed("b")]).toEqual([400, [request("elsewhere")]]);
  // Ending the watch deletes everything heard from this engine, as no event would correct it any
  // more.
  following.abort();
  expect(await listed("b")).toBe(400);
});

test("refuses what is asked after a turn's end or left by it, and nothing of a running turn", async () => {
  const { emit, states, writes, engine } = await start();
  emit("question.asked", { id: "answered", sessionID: "busy" });
  emit("question.replied", { requestID: "answered" });
  emit("question.asked", { id: "left", sessionID: "busy" });
  // Waits until the checks of both questions have asked for the status. Otherwise one of them
  // could see the turn gone later on and refuse "left" before the idle event does.
  await until(() => engine.seen("/session/status").length === 2);
  // The engine reports no turn for this session, so the request is refused as soon as it is asked.
  emit("permission.asked", { id: "late", sessionID: "stopped" });
  await until(() => writes().length > 0);
  expect(writes()).toEqual(["/permission/late/reply"]);
  expect(engine.seen("/permission/late/reply")[0]?.body).toBe('{"reply":"reject"}');
  delete states.busy;
  emit("session.idle", { sessionID: "busy" });
  await until(() => writes().length > 1);
  // "answered" isn't refused, because its reply removed it from what was heard.
  expect(writes()).toEqual(["/permission/late/reply", "/question/left/reject"]);
});

test("ends a turn that begins after its stop, and only then hands over the next message", async () => {
  const { emit, writes, post } = await start();
  await post("stopped/prompt_async");
  await post("stopped/abort");
  const next = post("stopped/prompt_async");
  // An idle event is no sign that the stopped prompt has begun its turn, so the next message stays
  // held.
  emit("session.status", { sessionID: "stopped", status: { type: "idle" } });
  await post("other/prompt_async");
  // Now the stopped turn begins. It gets a second abort, and the held message follows only after
  // that.
  emit("session.status", { sessionID: "stopped", status: { type: "busy" } });
  await next;
  // This turn belongs to the new message. The stop is used up, so no third abort may follow.
  emit("session.status", { sessionID: "stopped", status: { type: "busy" } });
  await post("other/abort");
  expect(writes()).toEqual(
    [
      "stopped/prompt_async",
      "stopped/abort",
      "other/prompt_async",
      "stopped/abort",
      "stopped/prompt_async",
      "other/abort",
    ].map((path) => `/session/${path}`),
  );
});

test("hands over a message once the turn of the one before has begun", async () => {
  const { emit, engine, post } = await start();
  await post("s/prompt_async");
  const next = post("s/prompt_async");
  await post("other/prompt_async");
  // The second prompt is still held, as no event has told that the first one's turn began.
  expect(engine.seen("/session/s/prompt_async")).toHaveLength(1);
  emit("session.status", { sessionID: "s", status: { type: "busy" } });
  await next;
  // Behind a running turn, messages wait in the engine.
  await post("s/prompt_async");
  expect(engine.seen("/session/s/prompt_async")).toHaveLength(3);
});

test("a message behind a running turn begins one of its own only if it is stored after that turn's end", async () => {
  const { emit, post, server } = await start();
  const tell = (type: string) => emit("session.status", { sessionID: "s", status: { type } });
  // Counts the turns that a removal of the workspace would wait for before it disposes of the
  // instance.
  const starting = () => turnsStartingIn(server.config, `${server.folder}/a`).length;
  const stored = (more = {}) => emit("message.updated", { info: { role: "user", sessionID: "s", ...more } });
  await post("s/prompt_async");
  stored();
  // Storing the message doesn't begin its turn, so the turn still counts as starting until the
  // busy event.
  expect(starting()).toBe(1);
  tell("busy");
  await post("s/prompt_async");
  // This is about the message before.
  stored({ summary: { diffs: [] } });
  tell("idle");
  // Stored after the idle event, so the ended turn can't have taken it up and it begins a turn of
  // its own: the count is 1.
  stored();
  expect(starting()).toBe(1);
  tell("busy");
  await post("s/prompt_async");
  // Stored while the turn runs, so that turn takes it up and the count is 0.
  stored();
  expect(starting()).toBe(0);
});

test("a message that comes while a stopped turn is being ended waits for that end", async () => {
  const { engine, emit, writes, post } = await start();
  await post("s/prompt_async");
  await post("s/abort");
  let endTurn = () => {};
  // Set only after the first abort has been answered, as that call would hang otherwise. It holds
  // the abort that the watcher sends at the busy event.
  engine.on.set("/session/s/abort", (_request, response) => {
    endTurn = () => sendJson(response, true);
  });
  emit("session.status", { sessionID: "s", status: { type: "busy" } });
  await until(() => writes().length === 3);
  const next = post("s/prompt_async");
  // The engine tells more than once that a turn runs.
  emit("session.status", { sessionID: "s", status: { type: "busy" } });
  await post("other/prompt_async");
  endTurn();
  await next;
  const verbs = ["s/prompt_async", "s/abort", "s/abort", "other/prompt_async", "s/prompt_async"];
  // The repeated busy event adds no third abort, and the last prompt comes after the held one was
  // answered.
  expect(writes()).toEqual(verbs.map((path) => `/session/${path}`));
});

test("a stop of a message that never began a turn does not end the compaction after it", async () => {
  const { emit, engine, writes, post } = await start();
  const tell = (type: string) => emit("session.status", { sessionID: "s", status: { type } });
  await post("s/prompt_async");
  tell("busy");
  await post("s/prompt_async");
  await post("s/abort");
  // The turn ends with the second message still behind it, so the stop has no later turn to wait
  // for.
  tell("idle");
  engine.on.set("/session/s/summarize", (_request, response) => {
    // The compaction reports busy like a turn does. If the stop were still pending, this event
    // would set off a second abort.
    tell("busy");
    sendJson(response, true);
  });
  await post("s/summarize");
  await post("other/prompt_async");
  expect(writes().filter((path) => path.endsWith("abort"))).toHaveLength(1);
});

test.each<[string, object, boolean]>([
  ["stands behind a turn that was stopped", {}, true],
  ["was refused", { status: 400 }, false],
  ["only had its message stored", { body: '{"noReply":true}' }, false],
])("nobody waits for a prompt that %s", async (_, how, isBehind) => {
  const { emit, post } = await start();
  if (isBehind) {
    await post("s/prompt_async");
    emit("session.status", { sessionID: "s", status: { type: "busy" } });
  }
  await post("s/prompt_async", how);
  await post("s/abort");
  const before = performance.now();
  // No busy event follows the stopped prompt, so nothing in the test would release a message that
  // waited for its turn.
  await post("s/prompt_async");
  expect(performance.now() - before).toBeLessThan(5000);
});

test("a message waits for the stop before it, so that the stopped turn's requests are told from its own", async () => {
  const { engine, writes, post } = await start();
  let listQuestions = () => {};
  engine.on.set("/question", (_request, response) => {
    listQuestions = () => sendJson(response, [{ id: "left", sessionID: "stopped" }]);
  });
  const stop = post("stopped/abort");
  // Until the listing has arrived, listQuestions is still the empty function and calling it would
  // answer nothing.
  await until(() => engine.seen("/question").length > 0);
  const next = post("stopped/prompt_async");
  await post("other/prompt_async");
  listQuestions();
  await Promise.all([stop, next]);
  // The left question is refused before the new prompt goes out, so a question of the new turn
  // can't be among those refused.
  expect(writes()).toEqual([
    "/session/stopped/abort",
    "/session/other/prompt_async",
    "/question/left/reject",
    "/session/stopped/prompt_async",
  ]);
});

test("ends a turn that was stopped while its prompt waited for a new engine", async () => {
  const { emit, writes, post } = await start();
  // Replaced on the prototype, as the pool already exists. The stop thus reaches the engine before
  // the prompt it is meant for.
  const wait = vi.spyOn(EnginePool.prototype, "prepareTurn").mockImplementation(async () => {
    await post("held/abort");
  });
  onTestFinished(() => wait.mockRestore());
  await post("held/prompt_async");
  emit("session.status", { sessionID: "held", status: { type: "busy" } });
  await until(() => writes().length === 3);
  // The first abort found no turn to end, so the busy event sets off another one.
  expect(writes()).toEqual(["abort", "prompt_async", "abort"].map((verb) => `/session/held/${verb}`));
});

test("stops the descendants of a session that is deleted, and no other", async () => {
  const { engine, server, states, writes } = await start();
  const directory = `${server.folder}/a`;
  for (const [id, parentID] of [["top"], ["child", "top"], ["grandchild", "child"], ["busy"]]) {
    engine.sessions.set(String(id), { id, parentID, directory });
  }
  states.grandchild = { type: "busy" };
  await server.request("/workspace/a/opencode/session/top", { method: "DELETE" });
  // "child" has no running turn and "busy" has no tie to "top", so only the grandchild is stopped,
  // and that before the deletion.
  expect(writes()).toEqual(["/session/grandchild/abort", "/session/top"]);
});
