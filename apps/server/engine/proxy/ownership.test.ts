/*
 * Starts a proxy server over a fake engine for each test and reads sessions through its
 * workspaces, to pin down who gets an answer and when. Three sessions are the common ground: one
 * in folder "a", an archived one in folder "b" and one without a folder. A proxied session read
 * reaches the engine as two requests, the read itself and a lookup of "/session/<id>" as proof, so
 * the tests steer the two apart by path and count them. The last test skips HTTP and calls the
 * proof directly, since it needs the stricter check for active sessions.
 */
import { symlink } from "node:fs/promises";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { readEngineRequest } from "../calls/path.ts";
import { assertWorkspaceOwnsProxiedSessionRead } from "./ownership.ts";
import { FakeEngine, type ProxyServer, sendJson, startProxyServer, until } from "./proxy.fixture.ts";

let engine: FakeEngine;
let server: ProxyServer;

beforeEach(async () => {
  engine = await FakeEngine.start();
  server = await startProxyServer(engine);
  engine.sessions.set("mine", { id: "mine", directory: join(server.folder, "a"), time: {} });
  // The archive mark does not matter to plain reads, so workspace "b" still gets this session. It
  // counts where an active session is required.
  engine.sessions.set("theirs", { id: "theirs", directory: join(server.folder, "b"), time: { archived: 1 } });
  engine.sessions.set("homeless", { id: "homeless" });
});

afterEach(() => server.stop());

test.each([
  "/session/theirs",
  "/session/theirs/",
  "/session/theirs/message?limit=50",
  "/api/session/theirs/todo",
  "/%73ession/theirs/message",
  "/session/%74heirs/message",
  "/session%2Ftheirs/message",
  "//session/theirs",
  "/x%2F..%2Fsession/theirs",
  "/session/theirs/%2E%2E%2Fmine",
  "/session/theirs/%2E%2E%2Fstatus",
  "/session/theirs/message/..%2F..%2F..%2Fx",
  "/session/homeless",
  "/session/unknown/message",
])("%s is not found through a workspace that does not own the session", async (path) => {
  // The same paths go through each mount, and the refusal must read alike for a foreign session,
  // one without a folder and an unknown one. Otherwise the answer would tell that a foreign
  // session exists.
  for (const mount of ["/workspace/a/opencode", "/w/a/opencode", "/opencode"]) {
    const response = await server.request(mount + path);
    expect(response.status).toBe(404);
    expect(await response.json()).toEqual({ code: "session_not_found", message: "Session not found" });
    expect((await server.request(mount + path, { method: "HEAD" })).status).toBe(404);
  }
});

test("the owning workspace reads its session, and every read is proved anew", async () => {
  for (const page of [1, 2]) {
    const response = await server.request(`/workspace/a/opencode/session/mine/message?cursor=${page}`);
    expect(response.status).toBe(200);
  }
  expect((await server.request("/workspace/b/opencode/session/theirs")).status).toBe(200);
  // Two pages make two lookups and two reads. Had the first proof been remembered, one lookup
  // would be seen here.
  expect(engine.seen("/session/mine")).toHaveLength(2);
  expect(engine.seen("/session/mine/message")).toHaveLength(2);
});

test("a stream of the whole engine carries the events of the workspace's folder only", async () => {
  const response = await server.request("/workspace/a/opencode/global/event");
  const [mine, theirs] = ["a", "b"].map((name) => join(server.folder, name));
  // The wanted event goes last. The one of folder "b" and the one that names no folder and has the
  // unrelated type "x" come before it, so either would turn up in the first chunk if it were let
  // through.
  for (const event of [{ directory: theirs }, { payload: { type: "x" } }, { directory: mine }])
    engine.emit(event);
  const { value } = (await response.body?.getReader().read()) ?? {};
  expect(new TextDecoder().decode(value)).toBe(`data: ${JSON.stringify({ directory: mine })}\n\n`);
});

test("lists, states and writes need no proof", async () => {
  for (const path of ["/session", "/session/status"]) await server.request(`/workspace/a/opencode${path}`);
  const init = { method: "POST", body: "{}" };
  const response = await server.request("/workspace/a/opencode/session/theirs/prompt_async", init);
  expect(response.status).toBe(200);
  // A proof would have asked for exactly this path. The prompt went to
  // "/session/theirs/prompt_async", so an empty list means that no proof was made.
  expect(engine.seen("/session/theirs")).toEqual([]);
});

test("the read is under way while the proof waits, and nothing of it gets out before", async () => {
  // Does nothing until the lookup has reached the engine. It must therefore not be called before
  // both requests are seen.
  let prove = () => {};
  engine.on.set("/session/theirs", (_request, response) => {
    prove = () => sendJson(response, engine.sessions.get("theirs"));
  });
  let discarded = false;
  engine.on.set("/session/theirs/message", (_request, response) => {
    // The status and a first piece go out, but the answer is not ended. Without the hold, the
    // client would have its response already.
    response.writeHead(200).write("secret");
    response.on("close", () => {
      discarded = true;
    });
  });
  let answered = false;
  const reading = server.request("/workspace/a/opencode/session/theirs/message").finally(() => {
    answered = true;
  });
  await until(() => engine.requests.length === 2);
  // A later read overtakes it.
  expect((await server.request("/workspace/a/opencode/config")).status).toBe(200);
  expect(answered).toBe(false);
  prove();
  const response = await reading;
  expect([response.status, await response.text()]).toEqual([404, expect.not.stringContaining("secret")]);
  // Once the proof has failed, the body of the answer is discarded, which closes the engine's side
  // too. Otherwise the unfinished read would stay open.
  await until(() => discarded);
});

test("a client that leaves takes both the read and its proof along", async () => {
  const open = new Set<string>();
  for (const path of ["/session/mine", "/session/mine/message"]) {
    engine.on.set(path, (_request, response) => {
      open.add(path);
      response.on("close", () => open.delete(path));
    });
  }
  const client = new AbortController();
  const reading = server.request("/workspace/a/opencode/session/mine/message", { signal: client.signal });
  // Leaving before both requests are open would test the end of one of them at most.
  await until(() => open.size === 2);
  client.abort();
  await expect(reading).rejects.toThrow();
  await until(() => open.size === 0);
});

test("a read that breaks off while the proof waits fails for the owner only", async () => {
  for (const id of ["mine", "theirs"]) {
    // The proof takes 30 ms while the read breaks at once, so the read fails when nobody awaits it
    // yet. For "mine" the proof passes and the failure surfaces as 502. For "theirs" the proof
    // fails first, and the 404 hides that the read broke.
    engine.on.set(`/session/${id}`, (_request, response) => {
      setTimeout(() => sendJson(response, engine.sessions.get(id)), 30);
    });
    engine.on.set(`/session/${id}/message`, (_request, response) => response.destroy());
  }
  const statuses = await Promise.all(
    ["mine", "theirs"].map(async (id) => {
      return (await server.request(`/workspace/a/opencode/session/${id}/message`)).status;
    }),
  );
  expect(statuses).toEqual([502, 404]);
});

test("an engine that cannot tell whose session it is yields 502", async () => {
  engine.on.set("/session/mine", (_request, response) => sendJson(response, { message: "storage" }, 503));
  const response = await server.request("/workspace/a/opencode/session/mine/todo");
  expect(response.status).toBe(502);
  expect(await response.json()).toMatchObject({
    code: "opencode_request_failed",
    details: { status: 503, body: { message: "storage" }, path: "/session/mine" },
  });
});

test("a workspace reached through a link owns the sessions of the real folder", async () => {
  const link = join(server.folder, "link");
  await symlink(join(server.folder, "a"), link);
  const [workspace] = server.config.workspaces;
  // The session still names the real folder, so the two paths differ as strings and match only
  // after both are resolved.
  if (workspace) workspace.path = link;
  expect((await server.request("/workspace/a/opencode/session/mine")).status).toBe(200);
});

test("an App acts in a living conversation of its workspace only", async () => {
  const [a, b] = server.config.workspaces;
  if (!a || !b) throw new Error("missing workspaces");
  const prove = (workspace: typeof a, path: string) =>
    assertWorkspaceOwnsProxiedSessionRead(server.config, workspace, readEngineRequest("GET", path), true);
  await prove(a, "/session/mine");
  await expect(prove(a, "/session")).rejects.toMatchObject({ code: "inactive_session" });
  // Workspace "b" does own this session, so it is the archive mark that refuses it. The list above
  // is refused because it names no session at all.
  await expect(prove(b, "/session/theirs")).rejects.toMatchObject({ code: "inactive_session" });
});
