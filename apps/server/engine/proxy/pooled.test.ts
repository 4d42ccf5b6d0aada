// The mounts over an engine pool, in steady state and while an older engine drains.
import type { ServerResponse } from "node:http";
import { setTimeout as pause } from "node:timers/promises";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { ClosedFolderError, folderLook, guardEngine } from "../calls/folder-gate.ts";
import { EngineInstanceReaper, setEngineInstanceReaperForConfig } from "../process/instance-reaper.ts";
import { probeWorkspaceActivity } from "../sync/activity.ts";
import { MAX_UNREAD_EVENT_BYTES } from "./event-streams.ts";
import { FakeEngine, type ProxyServer, sendJson, startProxyServer, until } from "./proxy.fixture.ts";

const HEARTBEAT = 'data: {"type":"server.heartbeat"}\n\n';

let engine: FakeEngine;
let server: ProxyServer;

beforeEach(async () => {
  engine = await FakeEngine.start();
  server = await startProxyServer(engine, { pooled: true });
});

afterEach(async () => {
  // The variables are deleted, not set to undefined, because Node would store that as the text
  // "undefined". Values left behind would change the timing of later tests.
  delete process.env.TIDEWELL_ENGINE_EVENT_HEARTBEAT_MS;
  delete process.env.TIDEWELL_ENGINE_EVENT_ESTABLISH_TIMEOUT_MS;
  delete process.env.TIDEWELL_ENGINE_DRAIN_POLL_MS;
  await server.stop();
});

/** Leaves the first engine draining, with the session "old" running on it. */
async function rollOver(): Promise<FakeEngine> {
  // The busy state must be in place before the rollover. An engine that reports nothing running
  // can be closed while it drains, and then there would be no older engine to test with.
  engine.on.set("/session/status", (_request, response) => sendJson(response, { old: { type: "busy" } }));
  await server.request("/workspace/a/opencode/session/old/prompt_async", { method: "POST", body: "{}" });
  const [workspace] = server.config.workspaces;
  if (!workspace) throw new Error("missing workspace");
  await server.pool?.requestRollover({ reason: "test", workspace, forceStandby: true });
  const [next] = server.standbys;
  if (!next) throw new Error("missing engine");
  return next;
}

/**
 * Opens an event stream and gathers its text in one growing string. The opening heartbeat is cut
 * off, so what the helpers return begins with whatever follows it.
 */
async function openEvents(path = "/workspace/a/opencode/event") {
  const client = new AbortController();
  const response = await server.request(path, { signal: client.signal });
  const reader = response.body?.pipeThrough(new TextDecoderStream()).getReader();
  // It comes at once, long before the first event.
  let text = (await reader?.read())?.value ?? "";
  expect(text.startsWith(HEARTBEAT)).toBe(true);
  text = text.slice(HEARTBEAT.length);
  return {
    response,
    leave: () => client.abort(),
    /** All that came so far, once it holds `part`. */
    async until(part: string): Promise<string> {
      // Looks at the text gathered so far before it reads on, and never takes anything out of it.
      // Parts can thus be awaited in another order than they arrived.
      while (!text.includes(part)) {
        const { done, value } = (await reader?.read()) ?? { done: true };
        if (done) throw new Error(`The stream ended with ${text}`);
        text += value;
      }
      return text;
    },
    // Comes back once the stream has ended, so something must end it: the engine, the server or a
    // limit.
    async rest(): Promise<string> {
      for (;;) {
        const { done, value } = (await reader?.read()) ?? { done: true };
        if (done) return text;
        text += value;
      }
    },
  };
}

test("an event stream opens at once, carries frames as they are and shows that it lives", async () => {
  // The heartbeat is due at 1200 ms, after the 1000 ms allowed for opening. If that limit also cut
  // streams that are already open, this one would end before its second heartbeat and the wait
  // below would throw.
  process.env.TIDEWELL_ENGINE_EVENT_HEARTBEAT_MS = "1200";
  process.env.TIDEWELL_ENGINE_EVENT_ESTABLISH_TIMEOUT_MS = "1000";
  const events = await openEvents();
  expect(events.response.headers.get("content-type")).toBe("text/event-stream");
  expect(await events.until(HEARTBEAT)).toBe(HEARTBEAT);
  // One chunk holds a frame with CRLF line ends, a frame with LF and the start of a third. The
  // CRLF inside the first frame is kept, while the blank line that closes it arrives as two LFs.
  // Data that is not JSON passes unchanged.
  for (const stream of engine.streams) stream.write("id: 1\r\ndata: not json\r\n\r\ndata: {}\n\n: c");
  expect(await events.until("{}\n\n")).toContain("id: 1\r\ndata: not json\n\ndata: {}\n\n");
  expect(server.pool?.eventProxyCount()).toBe(1);
  events.leave();
  await until(() => server.pool?.eventProxyCount() === 0 && engine.streams.size === 0);
});

test("events of a closed folder are refused with the reason, and so is a prompt when the disk is full", async () => {
  onTestFinished(guardEngine(server.config, engine.url));
  // Stands in for the look at the folder and refuses it. Further down it is replaced by one that
  // lets the folder pass, so that the disk alone can be the reason.
  folderLook.set(server.config, async (folder) => {
    throw new ClosedFolderError("It is closed", folder);
  });
  const events = await server.request("/workspace/a/opencode/event");
  expect([events.status, await events.json()]).toMatchObject([409, { code: "workspace_closed" }]);

  folderLook.set(server.config, async () => {});
  // Linux reports no free space for /proc, so a database path there acts like a full disk without
  // filling one.
  vi.stubEnv("OPENCODE_DB", "/proc/opencode.db");
  onTestFinished(() => void vi.unstubAllEnvs());
  const prompt = "/workspace/a/opencode/session/s/prompt_async";
  const refusal = await server.request(prompt, { method: "POST", body: "{}" });
  expect(await refusal.json()).toMatchObject({ code: "disk_full" });
  // Covers both refusals above: neither the event stream nor the prompt was passed on to the
  // engine.
  expect(engine.requests).toEqual([]);
  // Other writes are tried: a deletion may make room. The engine itself gives no reason.
  engine.on.set("/session", (_request, response) => sendJson(response, { name: "UnknownError" }, 500));
  const creation = await server.request("/workspace/a/opencode/session", { method: "POST", body: "{}" });
  expect(await creation.json()).toMatchObject({ code: "disk_full" });
});

test("every event reaches a hundred open streams", async () => {
  const streams = await Promise.all(Array.from({ length: 100 }, () => openEvents()));
  for (let n = 0; n < 5; n += 1) engine.emit(n);
  const received = await Promise.all(streams.map((stream) => stream.until("data: 4\n\n")));
  // The set folds equal texts into one. A single member thus proves that all hundred streams got
  // the events 0 to 4 once each and in order.
  expect(new Set(received)).toEqual(new Set(["data: 0\n\ndata: 1\n\ndata: 2\n\ndata: 3\n\ndata: 4\n\n"]));
  for (const stream of streams) stream.leave();
});

test("the workspace's engine instance is held for as long as somebody listens", async () => {
  const held = new Set<string>();
  const reaper = new EngineInstanceReaper({
    engineBaseUrl: () => engine.url,
    activeDirectory: () => null,
    directoryBusy: async () => false,
    dispose: async () => {},
  });
  // Replaces the reaper's own hold with a record of folders. The returned function is the release,
  // which the proxy has to call when the listener leaves.
  reaper.holdStream = ({ directory }) => {
    held.add(directory);
    return () => held.delete(directory);
  };
  setEngineInstanceReaperForConfig(server.config, reaper);

  const events = await openEvents();
  expect([...held]).toEqual([server.config.workspaces[0]?.path]);
  events.leave();
  await until(() => held.size === 0);

  engine.on.set("/event", (_request, response) => sendJson(response, { message: "no" }, 401));
  const refused = await server.request("/workspace/a/opencode/event");
  expect([refused.status, await refused.json()]).toEqual([401, { message: "no" }]);
  // The engine's 401 reaches the client as it is, and a stream that never opened leaves neither a
  // hold nor a count behind.
  expect([held.size, server.pool?.eventProxyCount()]).toEqual([0, 0]);
  reaper.close();
});

test("a stream ends with its engine and with a frame that never ends", async () => {
  const closed = await openEvents();
  for (const stream of engine.streams) stream.end();
  // Empty, since the engine ended its stream before it sent any event and the opening heartbeat is
  // already cut off.
  expect(await closed.rest()).toBe("");

  await rollOver();
  const endless = await openEvents();
  for (const { streams, on } of [engine, ...server.standbys]) {
    // A stream that has lasted a while is opened once more, as here on a busy machine.
    on.set("/event", (_request, response) => sendJson(response, {}, 503));
    // A whole frame is followed by 5 MiB without the blank line that would close them. The whole
    // frame still reaches the client, once although both engines write it, and then the stream
    // ends.
    for (const stream of streams) stream.write(`data: 1\n\n${"x".repeat(5 * 1024 * 1024)}`);
  }
  expect(await endless.rest()).toBe("data: 1\n\n");
  expect(server.pool?.eventProxyCount()).toBe(0);
});

test("an open stream is joined by the engine that takes over, and misses nothing of the other one meanwhile", async () => {
  const events = await openEvents();
  const next = await rollOver();
  // The session "old" runs on the draining engine, so its events must keep coming from there after
  // the rollover.
  engine.emit({ type: "still", properties: { sessionID: "old" } });
  await events.until("still");
  // An event emitted before the new engine has the stream would reach nobody, and the next wait
  // would hang.
  await until(() => next.streams.size === 1);
  next.emit({ type: "from-the-next" });
  await events.until("from-the-next");
  // The older engine's streams end here, but the client's stays open, as the event "alone" shows.
  for (const stream of engine.streams) stream.end();
  next.emit({ type: "alone" });
  await events.until("alone");
  events.leave();
  await until(() => next.streams.size === 0);
});

test("what an old engine is writing goes on while the folder is rebuilt in the next one", async () => {
  const events = await openEvents();
  const next = await rollOver();
  await until(() => next.streams.size === 1);
  // Gives the stream time to count as one that lasted. Such a stream is opened again when it ends,
  // while one that ends at once is given up, as the last part of this test shows.
  await pause(150);
  let build = () => {};
  // Holds back the answer to the reopened stream until build() is called, like an engine that is
  // still loading the folder. It also keeps the fake's set of streams up to date, because emit and
  // the size checks depend on it.
  next.on.set("/event", (_request, response) => {
    build = () => {
      response.writeHead(200, { "content-type": "text/event-stream" }).flushHeaders();
      next.streams.add(response);
      response.on("close", () => next.streams.delete(response));
    };
  });
  for (const stream of next.streams) stream.end();
  // The first request was the original stream, so the second one shows that the proxy is asking
  // again. From here until build(), the older engine alone can deliver events.
  await until(() => next.seen("/event").length === 2);
  engine.emit({ type: "still", properties: { sessionID: "old" } });
  await events.until("still");
  build();
  await until(() => next.streams.size === 1);
  next.emit({ type: "again" });
  await events.until("again");

  // One that ends each stream at once is not asked for ever more: the client hears that something is wrong.
  await pause(150);
  next.on.set("/event", (_request, response) => response.writeHead(200).end());
  for (const stream of next.streams) stream.end();
  await events.rest();
  expect(server.pool?.eventProxyCount()).toBe(0);
});

test("a list that was asked of an engine just before it is replaced comes from the one that takes over", async () => {
  const asked = new Promise<ServerResponse>((resolve) => {
    // Catches a single request and removes itself, so the answer stays unfinished while the
    // rollover happens.
    engine.on.set("/permission", (_request, response) => {
      engine.on.delete("/permission");
      resolve(response);
    });
  });
  const answer = server.request("/workspace/a/opencode/permission");
  const unfinished = await asked;
  // An answer that breaks off says nothing, least of all that nothing waits.
  unfinished.writeHead(200).write("[");
  // If the older engine were asked again, it would now report an empty list. The entry "per_1" can
  // therefore come from the new engine only.
  engine.on.set("/permission", (_request, response) => sendJson(response, []));
  const next = await rollOver();
  next.on.set("/permission", (_request, response) => sendJson(response, [{ id: "per_1" }]));
  // The connection breaks only after the new engine can answer. Before that there would be nobody
  // else to ask.
  unfinished.destroy();
  expect(await (await answer).json()).toEqual([{ id: "per_1" }]);
});

test("an old engine that is closed while it is asked leaves no doubt that the workspace is idle", async () => {
  process.env.TIDEWELL_ENGINE_DRAIN_POLL_MS = "10";
  const next = await rollOver();
  for (const path of ["/permission", "/question"]) next.on.set(path, (_, response) => sendJson(response, []));
  engine.on.set("/permission", (_request, response) => sendJson(response, []));
  // Never answers, so the probe is still waiting on the older engine when that engine goes away.
  engine.on.set("/question", () => {});
  const [workspace] = server.config.workspaces;
  if (!workspace) throw new Error("missing workspace");
  // Replaces the busy state that rollOver() has set. With nothing running, the poll every 10 ms
  // finds the engine free to close while its question list is still pending.
  engine.on.set("/session/status", (_request, response) => sendJson(response, {}));
  expect(await probeWorkspaceActivity(server.config, workspace)).toMatchObject({ verdict: "idle" });
});

test("a client that stops reading loses its stream instead of filling the memory", async () => {
  const stalled = await server.request("/workspace/a/opencode/event");
  const frame = `data: ${"x".repeat(1024 * 1024)}\n\n`;
  let sent = 0;
  // The client never reads, so unread frames of 1 MiB pile up until the proxy drops the stream and
  // the count leaves 1.
  while (server.pool?.eventProxyCount() === 1) {
    for (const stream of engine.streams) stream.write(frame);
    sent += frame.length;
    // Sent bytes may exceed the limit, since sockets and streams along the way hold some as well.
    // The bound of three times the limit also keeps the loop from running forever if the stream is
    // never dropped.
    expect(sent).toBeLessThan(MAX_UNREAD_EVENT_BYTES * 3);
    // Lets the event loop run. Without the pause no data would move and the count could not
    // change.
    await new Promise((resolve) => setTimeout(resolve, 2));
  }
  expect(sent).toBeGreaterThan(MAX_UNREAD_EVENT_BYTES);
  await stalled.body?.cancel();
});

test("while an engine drains, each event comes from the engine that owns it", async () => {
  const next = await rollOver();
  const events = await openEvents();
  // The session decides which engine owns an event, and the type tells which one sent it.
  // "new-on-first" and "old-on-second" are the pairs that must not get through.
  const event = (sessionID: string, from: string) => ({ type: from, properties: { sessionID } });
  engine.emit(event("old", "old-on-first"));
  engine.emit(event("new", "new-on-first"));
  next.emit(event("old", "old-on-second"));
  next.emit(event("new", "new-on-second"));
  engine.emit(event("old", "last"));
  next.emit(event("new", "last"));
  await events.until("new-on-second");
  const text = await events.until("old-on-first");
  expect(text).not.toContain("new-on-first");
  expect(text).not.toContain("old-on-second");
  events.leave();
});

test("a draining engine that does not answer cannot hold the stream up; a primary can", async () => {
  process.env.TIDEWELL_ENGINE_EVENT_ESTABLISH_TIMEOUT_MS = "50";
  const next = await rollOver();
  // The draining engine takes the request but stays silent. After 50 ms the stream goes on without
  // it.
  engine.on.set("/event", () => {});
  const events = await openEvents();
  next.emit({ type: "hello" });
  await events.until("hello");
  events.leave();

  // Now the primary is silent as well. Without it there is no stream to offer, so the client gets
  // an error and nothing stays counted.
  next.on.set("/event", () => {});
  const failed = await server.request("/workspace/a/opencode/event");
  expect(failed.status).toBe(502);
  expect(await failed.json()).toMatchObject({ code: "opencode_unreachable" });
  expect(server.pool?.eventProxyCount()).toBe(0);
});

test("states and waiting requests are read from both engines", async () => {
  const next = await rollOver();
  const answer = (from: FakeEngine, path: string, data: unknown) =>
    from.on.set(path, (_request, response) => sendJson(response, data));
  const read = async (path: string) => (await server.request(`/workspace/a/opencode${path}`)).json();

  answer(next, "/session/status", { old: { type: "retry" }, new: { type: "busy" } });
  // Both engines report "old", the first as busy and the next as "retry". The draining engine wins
  // for the session that it runs, and "new" comes from the next one.
  expect(await read("/session/status")).toEqual({ old: { type: "busy" }, new: { type: "busy" } });
  const loginOf = ({ username, password }: FakeEngine) => ({
    headers: { authorization: `Basic ${Buffer.from(`${username}:${password}`).toString("base64")}` },
  });
  // Each engine has its own login. A merged read must send each of them its own, not one login to
  // both.
  for (const one of [engine, next]) expect(one.seen("/session/status").at(-1)).toMatchObject(loginOf(one));

  const request = (id: string, from: string) => ({ id, from });
  answer(engine, "/permission", [request("p1", "first"), request("p2", "first")]);
  answer(next, "/permission", { total: 1, permissions: [request("p1", "second")] });
  // The new engine's answer sets the shape, an object here, though the first sent a bare list. Its
  // "p1" wins over the first engine's, and "p2", which it lacks, is added behind.
  expect(await read("/permission")).toEqual({
    total: 1,
    permissions: [request("p1", "second"), request("p2", "first")],
  });

  // The reply finds the engine that alone has reported the request.
  await server.request("/workspace/a/opencode/permission/p2/reply", { method: "POST", body: "{}" });
  expect(engine.seen("/permission/p2/reply")).toHaveLength(1);

  // An engine that does not know a request hands it to the other.
  const unknown = (_request: unknown, response: Parameters<typeof sendJson>[0]) =>
    sendJson(response, {}, 404);
  next.on.set("/question/q/reply", unknown);
  const replied = await server.request("/opencode/question/q/reply", { method: "POST", body: '{"a":1}' });
  expect(await replied.json()).toMatchObject({ engine: "first" });
  // The body had already gone to the engine that answered 404, so it must be sent a second time in
  // full, with the login of the engine that now gets it.
  expect(engine.seen("/question/q/reply")).toMatchObject([{ body: '{"a":1}', ...loginOf(engine) }]);

  engine.on.set("/question", (_request, response) => response.destroy());
  answer(next, "/question", [1, 1, { x: 1 }, { x: 1 }]);
  // The broken answer of the draining engine is left out, and equal entries are merged by content:
  // of four, 1 and { x: 1 } remain. When the new engine breaks off too, the read fails instead of
  // giving an empty list.
  expect(await read("/question")).toEqual([1, { x: 1 }]);
  next.on.set("/question", (_request, response) => response.destroy());
  expect(await read("/question")).toMatchObject({ code: "opencode_unreachable" });
});

test("while the engine loads a folder its states are waited for, after that not for long", async () => {
  onTestFinished(guardEngine(server.config, engine.url));
  const waiting: ServerResponse[] = [];
  engine.on.set("/session/status", (_request, response) => void waiting.push(response));
  // Timeouts alone are faked. Sockets keep working in real time, so requests still travel while
  // the clock is moved by hand.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  onTestFinished(() => void vi.useRealTimers());
  const readFor = async (ms: number, answer: (response: ServerResponse | undefined) => void) => {
    const reading = server.request("/workspace/a/opencode/session/status");
    // The request must have reached the engine before the clock moves, or the time would pass
    // before the wait has begun.
    await until(() => waiting.length > 0);
    vi.advanceTimersByTime(ms);
    answer(waiting.pop());
    return (await reading).status;
  };
  expect(await readFor(30_000, (response) => response && sendJson(response, {}))).toBe(200);
  // The order of the two reads matters. The first answer shows that the folder is loaded, so 5
  // seconds of silence are now too long, where 30 were accepted before.
  expect(await readFor(5000, () => {})).toBe(502);
});

test("an engine is not closed under a prompt that it is slow to take, nor under an answer that is still being read", async () => {
  process.env.TIDEWELL_ENGINE_DRAIN_POLL_MS = "10";
  const [workspace] = server.config.workspaces;
  const answers: ServerResponse[] = [];
  for (const path of ["/session/new/prompt_async", "/config"]) {
    engine.on.set(path, (_request, response) => void answers.push(response));
  }
  const prompt = server.request("/workspace/a/opencode/session/new/prompt_async", {
    method: "POST",
    body: "{}",
  });
  const read = server.request("/workspace/a/opencode/config");
  await until(() => answers.length === 2);
  // The headers go out but the bodies stay open, so the prompt is not fully taken and the other
  // answer is still being read.
  for (const response of answers) response.writeHead(200).flushHeaders();
  if (workspace) await server.pool?.requestRollover({ reason: "test", workspace, forceStandby: true });
  // The engine says that nothing runs, since it has not finished taking the prompt.
  await until(() => engine.seen("/session/status").length > 6);
  // The engine has been asked for its state more than six times by now, so it had many chances to
  // be closed. Both connections are still there because of the two open requests.
  expect([engine.isAlive(), server.pool?.connections().length]).toEqual([true, 2]);

  for (const response of answers) response.end("taken");
  expect(await Promise.all([prompt, read].map(async (response) => (await response).text()))).toEqual([
    "taken",
    "taken",
  ]);
  // With both answers finished nothing holds the engine any longer, and the next polls may close
  // it.
  await until(() => !engine.isAlive());
});

test("a message waits until a client has had the instances of all folders thrown away", async () => {
  engine.sessions.set("s", { id: "s", directory: `${server.folder}/b` });
  let finish = () => {};
  engine.on.set("/global/dispose", (_request, response) => {
    finish = () => sendJson(response, true);
  });
  const post = (path: string) => server.request(`/workspace/${path}`, { method: "POST", body: "{}" });
  const disposal = post("a/opencode/global/dispose");
  // Waits until the handler has set finish(). Called earlier, it would do nothing and the disposal
  // would never end.
  await until(() => engine.seen("/global/dispose").length === 1);
  const message = post("b/opencode/session/s/prompt_async");
  // A read is not held up by the disposal. Its round trip also gives the message time to reach the
  // engine, so the empty list below means that the message is being held.
  await server.request("/workspace/b/opencode/session/status");
  expect(engine.seen("/session/s/prompt_async")).toEqual([]);
  finish();
  await Promise.all([disposal, message]);
  expect(engine.seen("/session/s/prompt_async")).toHaveLength(1);
});
