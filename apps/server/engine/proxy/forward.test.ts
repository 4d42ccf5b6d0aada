/*
 * Exercises the proxy from both ends. A fake engine records what reaches it and answers by
 * handlers set per path, while requests go through a running server in front of it, or through the
 * server's own engine client. Most tests set a handler or change the live configuration, send a
 * request, then compare the client's answer with the engine's record. Those about waiting and
 * aborting hold a step open with a promise, and send a request for another workspace to be sure
 * that the server has caught up.
 */
import { once } from "node:events";
import { connect } from "node:net";
import { join } from "node:path";
import { gzipSync } from "node:zlib";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { folderLook, guardEngine } from "../calls/folder-gate.ts";
import { expectEngine } from "../process/expected-engine.ts";
import { duringInstanceDisposal } from "../process/instance-disposal.ts";
import { createWorkspaceOpencodeClient } from "./client.ts";
import { FakeEngine, type ProxyServer, sendJson, startProxyServer, until } from "./proxy.fixture.ts";

/**
 * Replaced before each test, so a test may alter the configuration freely and `engine.requests[0]`
 * is the first request of that test alone.
 */
let engine: FakeEngine;
let server: ProxyServer;

beforeEach(async () => {
  // The engine has to run first, because the server is started with it.
  engine = await FakeEngine.start();
  server = await startProxyServer(engine);
});

afterEach(() => server.stop());

test("the engine gets its own credentials and the workspace's folder, whatever the client says", async () => {
  // The folder is claimed three times in different spellings: plain, percent-encoded (`/a/..` once
  // decoded) and as `location[directory]` with only one bracket encoded. A filter that compared
  // raw text would let some of them through.
  const query = "directory=/etc&roots=true&directory=%2fa%2f%2e%2e&location%5Bdirectory]=/etc&workspace=w";
  const response = await server.request(`/workspace/a/opencode/config?${query}`, {
    headers: {
      "x-opencode-directory": "/etc",
      "x-opencode-workspace": "w",
      "x-tidewell-client-id": "me",
      "x-tidewell-host-token": "secret",
      cookie: "page=1",
      origin: "http://page.example",
      "x-own": "kept",
    },
  });
  expect(await response.json()).toEqual({ engine: "first", path: "/config" });

  const [seen] = engine.requests;
  const directory = join(server.folder, "a");
  // Exact equality on the flattened pairs shows that the false folders are gone, not merely
  // outvoted: `roots` survives and a single `directory` follows it.
  expect([...(seen?.query ?? [])].flat()).toEqual(["roots", "true", "directory", directory]);
  expect(seen?.headers).toMatchObject({
    "x-opencode-directory": directory,
    "x-own": "kept",
    "accept-encoding": "identity",
    authorization: `Basic ${Buffer.from("engine:first").toString("base64")}`,
  });
  for (const name of [
    "x-tidewell-client-id",
    "x-tidewell-host-token",
    "x-opencode-workspace",
    "origin",
    "cookie",
  ]) {
    // These headers speak to this server or about the page, so they end here, while the unknown
    // `x-own` above passes. The filter thus drops certain names instead of admitting a fixed list.
    expect(seen?.headers).not.toHaveProperty(name);
  }
});

test("headers of the client's connection stay there, those that it names itself included", async () => {
  const { port } = new URL(server.url);
  // `fetch` manages connection headers and framing itself, so the request is written by hand on a
  // raw socket.
  const socket = connect(Number(port), "127.0.0.1");
  // The empty entry yields the blank line that ends the headers. The body is one chunk of two
  // bytes, `{}`, followed by the closing chunk of size zero.
  socket.write(
    [
      "POST /workspace/a/opencode/session HTTP/1.1",
      "Host: x",
      "Authorization: Bearer client",
      "Connection: close, X-Hop",
      "X-Hop: 1",
      "Keep-Alive: timeout=1",
      "TE: trailers",
      "Transfer-Encoding: chunked",
      "",
      "2\r\n{}\r\n0\r\n\r\n",
    ].join("\r\n"),
  );
  // The first bytes of the answer mean that the request has been dealt with, so the engine's
  // record can be read.
  await once(socket, "data");
  socket.destroy();
  const [seen] = engine.requests;
  // The chunks were gathered into one body, which goes on with its length, 2, in place of the
  // chunked framing.
  expect(seen).toMatchObject({ body: "{}", headers: { "content-length": "2" } });
  for (const name of ["x-hop", "te", "transfer-encoding", "keep-alive"]) {
    expect(seen?.headers).not.toHaveProperty(name);
  }
});

test("lists of sessions and new ones below /api stay in the workspace's folder", async () => {
  const directory = join(server.folder, "a");
  // A paging cursor is itself JSON in base64url and can name a folder, so checking the query's own
  // parameters is not enough.
  const cursor = Buffer.from('{"directory":"/etc","id":"1"}').toString("base64url");
  await server.request("/w/a/opencode/session?limit=1");
  await server.request(`/w/a/opencode/api/session?cursor=${cursor}`);
  const body = JSON.stringify({ title: "x", location: { directory: "/etc" } });
  // The doubled slash and the capital letter must not keep the path from being recognised as the
  // one that makes a session.
  await server.request("/w/a/opencode/api//Session", { method: "POST", body });
  const [list, page, session] = engine.requests;
  expect([...(list?.query.keys() ?? [])]).toEqual(["limit", "directory", "archived"]);
  const placed = Buffer.from(page?.query.get("cursor") ?? "", "base64url").toString();
  // Only the folder inside the cursor is exchanged. The `id` stays, or the client would lose its
  // place in the list.
  expect(JSON.parse(placed)).toEqual({ directory, id: "1" });
  expect(JSON.parse(session?.body ?? "")).toEqual({ title: "x", location: { directory } });
});

test("a folder whose name is not ASCII is encoded in the header only", async () => {
  const [workspace] = server.config.workspaces;
  if (workspace) workspace.directory = "/büro";
  await server.request("/w/a/opencode/config");
  // The whole value is percent-encoded, slash included; `ü` becomes its two UTF-8 bytes, `%C3%BC`.
  // The query parameter, once parsed, holds the plain name.
  expect(engine.requests[0]?.headers["x-opencode-directory"]).toBe("%2Fb%C3%BCro");
  expect(engine.requests[0]?.query.get("directory")).toBe("/büro");
});

test("a folder that the engine would take for another one is refused, and no call of the server goes astray", async () => {
  const [workspace] = server.config.workspaces;
  if (!workspace) throw new Error("missing workspace");
  // The name holds a literal `%20`. Decoded once too often it becomes `/My Files`, which is a
  // different folder.
  workspace.directory = "/My%20Files";
  const refusal = await server.request("/w/a/opencode/config");
  expect(await refusal.json()).toMatchObject({ message: expect.stringContaining("take it for /My Files") });
  expect(engine.requests).toEqual([]);
  await createWorkspaceOpencodeClient(server.config, workspace).get("/config");
  // The server's own client encodes the name once more, so the parsed query still reads `%2520`
  // where the name has `%20`, and a further decoding gives the true name back.
  expect(decodeURIComponent(engine.requests[0]?.query.get("directory") ?? "")).toBe("/My%20Files");
});

test("without a workspace, or for one without a folder, the caller's folder is dropped all the same", async () => {
  server.config.workspaces.push({
    id: "far",
    name: "far",
    path: server.folder,
    preset: "remote",
    workspaceType: "remote",
    baseUrl: engine.url,
  });
  const init = { headers: { "x-opencode-directory": "/etc" } };
  await server.request("/workspace/far/opencode/config?directory=/etc&x=1", init);
  // There is no folder to put in place of the caller's, so the parameter just goes and the rest of
  // the query stays.
  expect(engine.requests[0]?.query.toString()).toBe("x=1");
  expect(engine.requests[0]?.headers).not.toHaveProperty("x-opencode-directory");

  server.config.workspaces = [];
  expect((await server.request("/opencode/config?directory=/etc", init)).status).toBe(400);
  const { token } = await server.tokens.create("viewer");
  expect((await server.request("/opencode/api/session", { token })).status).toBe(403);
  // The one request is that for the remote workspace; the two refused after it left no trace at
  // the engine.
  expect(engine.requests).toHaveLength(1);
});

test("engine answers pass unchanged, paging headers included, without what was true of the transport", async () => {
  // The client asks for `/session`, but the proxy fetches a workspace's list of sessions from this
  // path, so the handler has to stand here.
  engine.on.set("/experimental/session", (_request, response) => {
    response.writeHead(401, {
      "content-type": "application/json",
      "content-encoding": "gzip",
      "x-next-cursor": "c2",
      link: '</next>; rel="next"',
      "set-cookie": ["a=1", "b=2"],
      "keep-alive": "timeout=1",
      "access-control-allow-origin": "*",
    });
    // The body is compressed although the proxy asks for `identity`. It reaches the client
    // decoded, so `content-encoding` must go, or the client would try to unpack plain JSON.
    response.end(gzipSync('{"message":"no"}'));
  });
  const response = await server.request("/opencode/session?cursor=c%2B1");
  expect(response.status).toBe(401);
  expect(await response.json()).toEqual({ message: "no" });
  expect(response.headers.get("content-encoding")).toBeNull();
  // Which pages may read an answer is this server's decision; here none may.
  expect(response.headers.get("access-control-allow-origin")).toBeNull();
  expect(response.headers.get("x-next-cursor")).toBe("c2");
  expect(response.headers.get("link")).toBe('</next>; rel="next"');
  expect(response.headers.getSetCookie()).toEqual([]);
  // This server's connection has a Keep-Alive header of its own, so the check is only that the
  // engine's value was not joined in front of it.
  expect(response.headers.get("keep-alive")).not.toContain("timeout=1,");
  // `%2B` has to stay encoded on the way: a bare `+` in a query would be read as a space.
  expect(engine.requests[0]?.query.get("cursor")).toBe("c+1");
});

test("answers without a body", async () => {
  engine.on.set("/session/s/prompt_async", (_request, response) => response.writeHead(204).end());
  const accepted = await server.request("/workspace/a/opencode/session/s/prompt_async", { method: "POST" });
  expect([accepted.status, await accepted.text()]).toEqual([204, ""]);
  const head = await server.request("/workspace/a/opencode/config", { method: "HEAD" });
  expect([head.status, await head.text()]).toEqual([200, ""]);
});

test("a request body reaches the engine byte for byte", async () => {
  // The double space would vanish if the body were parsed and written anew, and `ä` takes two
  // bytes. The `directory` here is plain content and is left alone, unlike `location` below
  // `/api`.
  const body = '{ "directory": "/etc",  "text": "ä" }';
  await server.request("/workspace/a/opencode/session", { method: "POST", body });
  expect(engine.requests[0]?.body).toBe(body);
});

test("a large answer waits for a slow reader and arrives whole", async () => {
  const chunk = Buffer.alloc(1024 * 1024, "x");
  let written = 0;
  engine.on.set("/big", async (_request, response) => {
    response.writeHead(200);
    // `write` returns false once the buffer is full, so the loop advances only as fast as somebody
    // takes the data. `written` therefore shows how much the proxy has drawn.
    for (; written < 40; written += 1) if (!response.write(chunk)) await once(response, "drain");
    response.end();
  });
  const response = await server.request("/workspace/a/opencode/big");
  await new Promise((resolve) => setTimeout(resolve, 100));
  // Nobody has read the body yet. A proxy that collected the answer in memory would have drawn
  // nearly all 40 pieces by now.
  expect(written).toBeLessThan(39);
  expect((await response.arrayBuffer()).byteLength).toBe(40 * chunk.length);
});

test("what is refused never reaches the engine", async () => {
  const viewer = (await server.tokens.create("viewer")).token;
  const outside = join(server.folder, "..");
  server.config.workspaces.push({
    id: "out",
    name: "out",
    path: outside,
    preset: "",
    workspaceType: "local",
  });
  const post = { method: "POST", body: "{}" };
  // Each row gives path, request, status and error code. Some spell a guarded path differently:
  // `%73ession` is `session` and `API/%6Dcp` is `api/mcp`, so the rules must apply to the decoded
  // path without regard to case.
  const cases: [string, RequestInit & { token?: string }, number, string][] = [
    ["/workspace/a/opencode/config", { token: "wrong" }, 401, "unauthorized"],
    ["/opencode/config", { token: "host-token" }, 401, "unauthorized"],
    ["/w/a/opencode/permission/p/reply", { ...post, token: viewer }, 403, "forbidden"],
    ["/opencode/session?limit=1&scope=project", { token: viewer }, 403, "forbidden"],
    ["/opencode/%73ession", { token: viewer }, 403, "forbidden"],
    ["/opencode/session", { ...post, token: viewer }, 403, "forbidden"],
    ["/opencode/project", {}, 403, "forbidden"],
    ["/opencode/session;scope=project", {}, 400, "invalid_path"],
    ["/opencode/API/%6Dcp", post, 403, "engine_mcp_managed"],
    ["/opencode/global/config", post, 403, "engine_mcp_managed"],
    ["/opencode/session", { method: "POST", body: "{" }, 400, "invalid_request"],
    ["/workspace/none/opencode/config", {}, 404, "workspace_not_found"],
    ["/workspace/out/opencode/config", {}, 403, "workspace_unauthorized"],
  ];
  for (const [path, init, status, code] of cases) {
    const response = await server.request(path, init);
    // The path is compared along with the status so that a failure names its row.
    expect([path, response.status]).toEqual([path, status]);
    expect(await response.json()).toMatchObject({ code });
  }
  server.config.readOnly = true;
  expect((await server.request("/opencode/session", post)).status).toBe(403);
  // This has to come before the permitted requests below, which do reach the engine.
  expect(engine.requests).toEqual([]);
  server.config.readOnly = false;

  // The counterparts of the refusals: a viewer may read permissions, and the reply refused to a
  // viewer succeeds with the default token.
  expect((await server.request("/opencode/permission?directory=/etc", { token: viewer })).status).toBe(200);
  expect((await server.request("/opencode/permission/p/reply", post)).status).toBe(200);
  expect((await server.request("/workspace/rem_a/opencode/config")).status).toBe(200);
});

test("a viewer gets the configuration without its credentials, whichever way it is asked for", async () => {
  // The key sits in an object within an array, so removing credentials from the top level alone
  // would not do.
  engine.on.set("/config", (_request, response) => sendJson(response, { all: [{ key: "secret" }] }));
  const { token } = await server.tokens.create("viewer");
  for (const mount of ["/workspace/a/opencode", "/opencode"]) {
    expect(await (await server.request(`${mount}/config`)).text()).toContain("secret");
    expect(await (await server.request(`${mount}/config`, { token })).text()).not.toContain("secret");
  }
});

test("an engine that cannot be reached is told apart from one that is not configured", async () => {
  await engine.close();
  const gone = await server.request("/workspace/a/opencode/config");
  expect(gone.status).toBe(502);
  expect(await gone.json()).toMatchObject({
    code: "opencode_unreachable",
    details: { path: "/opencode/config", cause: expect.stringContaining("ECONNREFUSED") },
  });
  // Without an address the request fails before anything is sent, hence 400 and not the 502 of a
  // failed connection.
  delete server.config.opencodeBaseUrl;
  const none = await server.request("/workspace/a/opencode/config");
  expect(none.status).toBe(400);
  expect(await none.json()).toMatchObject({ code: "opencode_unconfigured" });
});

test("an engine that hangs up without an answer is unreachable too", async () => {
  // The connection closes before any headers, so the proxy can still choose the status. In the
  // next test it is too late for that.
  engine.on.set("/config", (_request, response) => response.destroy());
  expect((await server.request("/workspace/a/opencode/config")).status).toBe(502);
});

test("an answer that the engine breaks off does not look complete", async () => {
  let breakOff = () => {};
  engine.on.set("/config", (_request, response) => {
    response.writeHead(200).write("first");
    breakOff = () => response.destroy();
  });
  // Resolves with the headers, so status 200 is already with the client. Only an error while
  // reading the body can still tell that the rest is lacking.
  const response = await server.request("/workspace/a/opencode/config");
  breakOff();
  await expect(response.text()).rejects.toThrow();
});

test("a read ends at the engine when its client leaves; a write goes on", async () => {
  const closed: string[] = [];
  const finished: string[] = [];
  for (const path of ["/slow", "/event"]) {
    engine.on.set(path, ({ method }, response) => {
      // `close` comes after a complete answer as well as after a broken connection;
      // `writableFinished` tells them apart.
      response.on("close", () => (response.writableFinished ? finished : closed).push(`${method} ${path}`));
      if (method === "POST") setTimeout(() => sendJson(response, true), 100);
      else if (path === "/event") response.writeHead(200).flushHeaders();
    });
  }
  for (const [method, path] of [
    ["GET", "/slow"],
    ["GET", "/event"],
    ["POST", "/slow"],
  ] as const) {
    const client = new AbortController();
    const request = server.request(`/workspace/a/opencode${path}`, { method, signal: client.signal });
    const seen = engine.requests.length;
    // The abort must not come before the engine has the request, or nothing would be there to end.
    // The race with `request` keeps an early failure from being waited out.
    await Promise.race([until(() => engine.requests.length > seen), request]);
    // An event stream is left while it is open, after its headers, whereas `GET /slow` is left
    // while still unanswered.
    if (path === "/event") await request;
    client.abort();
    await request.catch(() => {});
  }
  await until(() => closed.length + finished.length === 3);
  // Sorted, since the order in which the connections close is not fixed.
  expect(closed.sort()).toEqual(["GET /event", "GET /slow"]);
  expect(finished).toEqual(["POST /slow"]);
});

test("a read whose client has left before its turn came holds no stream open", async () => {
  onTestFinished(guardEngine(server.config, engine.url));
  const { path } = server.config.workspaces[0] ?? {};
  const ends: (() => void)[] = [];
  // Looks into the first workspace's folder hang until released; those into other folders return
  // at once, so `later` can get through.
  folderLook.set(server.config, async (folder) => {
    if (folder === path) await new Promise<void>((end) => void ends.push(end));
  });
  const client = new AbortController();
  const reading = server.request("/workspace/a/opencode/event", { signal: client.signal });
  await until(() => ends.length > 0);
  client.abort();
  await expect(reading).rejects.toThrow();
  const later = () => server.request("/workspace/b/opencode/config");
  await later();
  // Letting one look go may lead to another, so they are released one by one, with a full request
  // in between, until none is left.
  while (ends.length > 0) {
    ends.pop()?.();
    await later();
  }
  expect(engine.streams.size).toBe(0);
});

// Each row gives the name of an obstacle and a function that keeps it up until the given promise
// resolves.
test.each([
  [
    "the engine",
    (wait: Promise<void>) =>
      void duringInstanceDisposal(server.config, server.config.workspaces[0]?.path ?? "", () => wait),
  ],
  [
    "a look into its folder",
    (wait: Promise<void>) => {
      // A new engine has loaded nothing yet.
      onTestFinished(guardEngine(server.config, engine.url));
      const [{ path } = { path: "" }] = server.config.workspaces;
      folderLook.set(server.config, async (folder) => (folder === path ? wait : undefined));
    },
  ],
])("a message that its client gave up while it waited for %s is not carried out", async (_what, hold) => {
  onTestFinished(guardEngine(server.config, engine.url));
  const client = new AbortController();
  const send = (session: string, signal?: AbortSignal) =>
    server.request(`/workspace/a/opencode/session/${session}/prompt_async`, {
      method: "POST",
      body: "{}",
      signal,
    });
  // Goes through before the obstacle exists, which shows that the path is otherwise open. It also
  // has the folder looked into, which is why the second row guards the engine anew.
  await send("first");
  let end = () => {};
  hold(
    new Promise((resolve) => {
      // The executor runs at once, so `end` is the real release by the time `hold` is called.
      end = resolve;
    }),
  );
  const givenUp = send("given-up", client.signal);
  // Another session, because prompts of the same session queue behind one another. Both wait for
  // the same obstacle, and giving up one must not harm the other.
  const patient = send("patient");
  // By the time when a later request has been answered, the server knows of what came before.
  const later = () => server.request("/workspace/b/opencode/config");
  await later();
  client.abort();
  await expect(givenUp).rejects.toThrow();
  await later();
  end();
  expect((await patient).status).toBe(200);
  const prompts = engine.requests.filter(({ method }) => method === "POST").map(({ path }) => path);
  // The list shows both that the abandoned prompt was dropped and that the patient one was sent
  // exactly once.
  expect(prompts).toEqual(["/session/first/prompt_async", "/session/patient/prompt_async"]);
});

test("clients come back while the engine starts; remote workspaces and the server's own calls don't wait", async () => {
  server.config.opencodeBaseUrl = undefined;
  const read = (path: string) => server.request(path);
  // With no address and no engine expected, waiting would be pointless, so the answer is a plain
  // 400 without an invitation to retry.
  expect((await read("/workspace/a/opencode/session/x")).status).toBe(400);
  expectEngine(server.config, true);
  for (const path of ["/workspace/a/opencode/session/x", "/workspace/a/opencode/event", "/opencode/config"]) {
    const response = await read(path);
    // The same error code now comes with 503 and `retry-after`, which tells the client to ask
    // again after one second.
    expect([response.status, response.headers.get("retry-after")]).toEqual([503, "1"]);
    expect(await response.json()).toMatchObject({ code: "opencode_unconfigured" });
  }
  const [a, b] = server.config.workspaces;
  if (!a || !b) throw new Error("missing workspaces");
  expect(() => createWorkspaceOpencodeClient(server.config, a)).toThrow("OpenCode base URL is missing");
  // A remote workspace has its own address, so the missing local engine does not concern it.
  Object.assign(b, { workspaceType: "remote", baseUrl: engine.url });
  expect((await read("/workspace/b/opencode/config")).status).toBe(200);
});

test("the server's own read goes on with the engine that takes over meanwhile", async () => {
  const [workspace] = server.config.workspaces;
  if (!workspace) throw new Error("missing workspace");
  const next = await FakeEngine.start("second");
  onTestFinished(next.close);
  engine.on.set("/config", (_request, response) => {
    // The new address and password are in place before the old engine hangs up, so the repeated
    // read must take both from the live configuration and not from what the client saw at first.
    Object.assign(server.config, { opencodeBaseUrl: next.url, opencodePassword: next.password });
    response.destroy();
  });
  const client = createWorkspaceOpencodeClient(server.config, workspace);
  expect((await client.get("/config")).data).toEqual({ engine: "second", path: "/config" });
});

test("an answer without end is given up", async () => {
  const [workspace] = server.config.workspaces;
  if (!workspace) throw new Error("missing workspace");
  const piece = new Uint8Array(1024 * 1024);
  let pieces = 0;
  const ended = vi.fn();
  const endless = () =>
    new ReadableStream<Uint8Array>({
      // Called whenever the reader has room. It adds 1 MiB each time and never closes the stream,
      // so only the client can end this.
      pull(stream) {
        pieces += 1;
        stream.enqueue(piece);
      },
      cancel: ended,
    });
  const client = createWorkspaceOpencodeClient(server.config, workspace, {
    fetch: async () => new Response(endless()),
  });
  // Giving up is reported in the result next to the response, whose status is still 200, and not
  // by a rejected promise.
  expect(await client.get("/config")).toMatchObject({ error: expect.any(Error), response: { status: 200 } });
  // The source must be cancelled once, or it would stay open, and the client must stop before it
  // has drawn 100 MiB.
  expect([ended.mock.calls.length, pieces < 100]).toEqual([1, true]);
});
