/*
 * Runs deliveries of MCP entries against a test engine and checks three things: what was posted,
 * what the pass returned, and what was recorded for the workspace. `server` is started anew for
 * each test, and the helpers below read it when called. A test steers the engine through its
 * stored clients, sessions and request handlers, then starts a pass with `sync`. Passes that
 * follow a failure run from a timer, so their effects are polled with `until` instead of being
 * awaited.
 */
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { FakeEngine, sendJson, until } from "../../proxy/proxy.fixture.ts";
import { type McpTestServer, startMcpTestServer } from "./mcp-engine.fixture.ts";
import {
  engineMcpSyncStateInState,
  inspectEngineMcpRegistrationDetails,
  refreshEngineMcpRegistrationFromLiveStatus,
} from "./mcp-evidence.ts";
import {
  disconnectMcpFromOpencodeEngine,
  type RuntimeMcpSyncOptions,
  syncRuntimeMcpToOpencodeEngine,
} from "./mcp-registration.ts";
import {
  invalidateEngineMcpServerState,
  invalidateEngineMcpWorkspace,
  registerTrustedOpencodeProcess,
} from "./mcp-state.ts";

const entry = (url: string) => ({ type: "remote", url });

let server: McpTestServer;
beforeEach(async () => {
  vi.stubEnv("TIDEWELL_MCP_SYNC_RETRY_DELAY_MS", "0");
  // A deferred pass waits 12,000 ms unless this is set. With 20 ms it comes while `until` is still
  // polling.
  vi.stubEnv("TIDEWELL_MCP_SYNC_DEFERRED_DELAY_MS", "20");
  server = await startMcpTestServer();
});
afterEach(() => vi.unstubAllEnvs());

/**
 * The options are spread last, so a test can turn throwing on again. Without it, failures come
 * back in the result.
 */
const sync = (options: RuntimeMcpSyncOptions = {}) =>
  syncRuntimeMcpToOpencodeEngine(server.config, server.workspace, { throwOnFailure: false, ...options });
const inspect = (name: string, mcpConfig: unknown) =>
  inspectEngineMcpRegistrationDetails(server.config, server.workspace, name, mcpConfig);
const syncState = () => engineMcpSyncStateInState(server.config, undefined, server.workspace);

it("hands the engine what it has not got, once", async () => {
  // Parsed from JSON because `__proto__` in an object literal would set the prototype, and no
  // entry of that name would exist.
  const entries = JSON.parse(`{
    "__proto__": {"type": "remote", "url": "http://a"},
    "off": {"type": "remote", "url": "http://b", "enabled": false},
    "tidewell-connect-old": {"type": "remote", "url": "http://c"}
  }`);
  await server.setEntries(entries);
  // The `tidewell-connect-` entry is filtered out by its name. A stored entry that is off is
  // delivered all the same, as only those from the engine's files are skipped when off.
  expect(await sync()).toMatchObject({ status: "ok", syncedNames: ["__proto__", "off"] });
  // Status requests go to the same path, so the POST is found by its body.
  const [post] = server.engine.seen("/mcp").filter(({ body }) => body.includes("__proto__"));
  expect(post?.query.get("directory")).toBe(server.workspace.path);
  expect(JSON.parse(post?.body ?? "")).toEqual({ name: "__proto__", config: entry("http://a") });
  expect(inspect("__proto__", entry("http://a")).status).toBe("connected");

  // Nothing has changed since the first pass, so the total stays at two posts.
  await sync();
  expect(server.posted().sort()).toEqual(["__proto__", "off"]);

  // The engine's status proves no delivery of the new entry, as it is that of the old client.
  await server.setEntries({ changed: entry("http://new") });
  server.clients.set("changed", { status: "connected" });
  const { config, workspace } = server;
  refreshEngineMcpRegistrationFromLiveStatus(config, workspace, "changed", entry("http://new"), "connected");
  await sync();
  // The first two posts are those of `__proto__` and `off`, so whatever follows them belongs to
  // this entry.
  expect(server.posted().slice(2)).toEqual(["changed"]);

  server.sessions.set("s", { type: "busy" });
  // A failed client serves no task, so the busy session doesn't hold back its replacement.
  server.clients.set("changed", { status: "failed" });
  await sync();
  expect(server.posted().slice(3)).toEqual(["changed"]);
});

it("does not cut off a busy session, and comes back until it is idle", async () => {
  await server.setEntries({ tools: entry("http://a") });
  server.clients.set("tools", { status: "connected" });
  // A session in `retry` counts as active, just like a busy one.
  server.sessions.set("s", { type: "retry" });
  expect((await sync()).failures).toEqual([
    {
      name: "tools",
      status: 503,
      deferredForActivity: true,
      message: "MCP replacement deferred until active tasks finish",
    },
  ]);
  const probes = () => server.engine.seen("/session/status").length;
  // Several probes show that the deferral renews itself: a deferred pass that is again held back
  // by activity schedules the next one.
  await until(() => probes() >= 3);
  expect(server.posted()).toEqual([]);
  server.sessions.set("s", { type: "idle" });
  // No pass is started by the test here. The scheduled one finds the session idle and delivers.
  await until(() => syncState()?.status === "ok");
  expect(server.posted()).toEqual(["tools"]);
});

it("remembers what it has delivered when the engine does not tell for a while", async () => {
  const { engine } = server;
  await server.setEntries({ tools: entry("http://a") });
  await sync();
  const answer = engine.on.get("/mcp");
  // This handler takes over GET and POST alike, so the engine's status can't be read before a
  // registration.
  engine.on.set("/mcp", (_request, response) => sendJson(response, {}, 503));
  expect((await sync()).failures).toMatchObject([
    { message: "Could not verify MCP connection activity before registration" },
  ]);
  if (answer) engine.on.set("/mcp", answer);
  await until(() => syncState()?.status === "ok");
  // Still a single post: the record of the first delivery outlives the unreadable status, and the
  // deferred pass has nothing to send.
  expect(server.posted()).toEqual(["tools"]);
});

it("tries a failing engine again at once and once more later, and goes on with the other entries", async () => {
  await server.setEntries({ bad: entry("http://a"), good: entry("http://b") });
  let refusals = 0;
  server.answerRegistrations((name) => {
    // Only `bad` reaches the counter. Its first two posts give 1 and 2 and are refused, the third
    // gives 3 and is accepted. The pass itself uses up two attempts, and the deferred pass makes
    // the third.
    if (name !== "bad" || ++refusals > 2) return { entry: { status: "connected" } };
    return { status: 503 };
  });
  const failure = {
    name: "bad",
    status: 503,
    registrationStatus: "failed",
    message: "OpenCode rejected the MCP registration request",
  };
  await expect(sync({ throwOnFailure: true })).rejects.toMatchObject({
    status: 502,
    code: "opencode_mcp_sync_failed",
    message: "Failed to register MCPs with the engine: bad",
    details: { failures: [failure] },
  });
  // Throwing doesn't keep the outcome from being recorded, nor the later pass from being
  // scheduled.
  expect(syncState()).toMatchObject({ status: "failed", failures: [failure] });
  expect(inspect("bad", entry("http://a"))).toMatchObject({ status: "failed", source: "transport_failure" });

  await until(() => syncState()?.status === "ok");
  // The first two entries are sent side by side, and arrive in any order.
  expect(server.posted().sort()).toEqual(["bad", "bad", "bad", "good"]);
  expect(inspect("bad", entry("http://a"))).toMatchObject({ status: "connected", source: "engine_status" });
});

it("keeps what was put off for other entries when a single one is delivered", async () => {
  await server.setEntries({ first: entry("http://a"), second: entry("http://b") });
  server.clients.set("first", { status: "connected" });
  server.sessions.set("s", { type: "busy" });
  await sync();
  // A pass with `onlyNames` leaves the scheduled pass alone. One over all entries would cancel it,
  // as it makes up for it.
  await sync({ onlyNames: ["second"] });
  expect(syncState()?.failures.map(({ name }) => name)).toEqual(["first"]);
  server.sessions.clear();
  await until(() => server.posted().includes("first"));
});

// Each row holds the engine's word on the entry, the status recorded for it and the error summary.
// An error of 401 characters is cut to 400, and one of 70,000 leaves no record at all.
it.each([
  [{ status: "needs_auth", error: "Bearer abc.def" }, "needs-auth", null],
  [{ status: "needs_client_registration", error: "no client" }, "needs-client-registration", "no client"],
  [{ status: "failed", error: "Bearer abcdefgh refused" }, "failed", "Bearer [REDACTED] refused"],
  [{ status: "failed", error: "x".repeat(401) }, "failed", "x".repeat(400)],
  [{ status: "failed", error: "x".repeat(70_000) }, "not-recorded", null],
  [{ status: "dreaming" }, "not-recorded", null],
  [undefined, "not-recorded", null],
])(
  "takes an accepted entry as delivered, whatever the engine says of it: %#",
  async (said, status, summary) => {
    await server.setEntries({ tools: entry("http://a") });
    server.answerRegistrations(() => ({ ...(said && { entry: said }) }));
    // Even `failed` gives an `ok` pass here, because the engine accepted the request. A failure of
    // the pass needs a refused or broken request.
    expect(await sync()).toMatchObject({ status: "ok", failures: [] });
    expect(inspect("tools", entry("http://a"))).toMatchObject({ status, errorSummary: summary });
  },
);

it("keeps no key that a server repeats in its refusal", async () => {
  const headers = { "X-Key": "opaque1", Authorization: "Bearer opaque2" };
  // The keys sit in a header, after an authorization scheme, in the environment, after a flag and
  // behind an equals sign. `readable` is a plain argument.
  const tools = {
    ...{ ...entry("http://a"), headers, environment: { KEY: "opaque3" } },
    command: ["run", "--api-key", "opaque4", "--token=opaque5", "readable"],
  };
  await server.setEntries({ tools });
  // The values stand bare, without the flag or scheme that would mark them as keys, so they can be
  // recognised only from the entry itself.
  const error = "opaque1 opaque2 opaque3 opaque4 opaque5 readable";
  server.answerRegistrations(() => ({ entry: { status: "failed", error } }));
  await sync();
  const summary = inspect("tools", tools).errorSummary;
  expect(summary).toBe(`${"[REDACTED] ".repeat(5)}readable`);
});

it("forgets what an engine said once another one has taken its place, even during a delivery", async () => {
  const { config, engine } = server;
  await server.setEntries({ tools: entry("http://a") });
  // The handler runs while the POST is still open, so the new process takes over before the answer
  // arrives.
  server.answerRegistrations(() => {
    registerTrustedOpencodeProcess(config, {
      baseUrl: engine.url,
      identity: "second",
      isAlive: engine.isAlive,
    });
    return { entry: { status: "connected" } };
  });
  await sync();
  expect(syncState()).toBeNull();
  expect(inspect("tools", entry("http://a")).status).toBe("not-recorded");
  // The handler registers `second` again, which changes no identity, so this answer is recorded.
  await sync();
  expect(inspect("tools", entry("http://a")).status).toBe("connected");
});

it("goes on with the engine that takes over in the middle of a delivery", async () => {
  const { config, engine } = server;
  await server.setEntries({ tools: entry("http://a") });
  const old = await FakeEngine.start();
  onTestFinished(old.close);
  // Changes the shared config object in place, so that a running delivery sees the new address.
  const use = ({ url, username, password }: FakeEngine) =>
    Object.assign(config, { opencodeBaseUrl: url, opencodeUsername: username, opencodePassword: password });
  old.on.set("/mcp", (_request, response) => {
    // Switch before breaking the connection. When the failure is concluded, the address must
    // already differ from the one that was tried, as only then is the entry sent to the new
    // engine.
    use(engine);
    response.destroy();
  });
  use(old);
  await sync();
  await until(() => server.posted().includes("tools"));
});

it("starts a server once in an instance that is rebuilt during a delivery", async () => {
  const { engine, state, workspace } = server;
  await server.setEntries({ tools: entry("http://a") });
  const answer = engine.on.get("/mcp");
  const held: (() => void)[] = [];
  engine.on.set("/mcp", (request, response) => {
    // The count is read when the answer is released, not when the request arrives. The first,
    // released alone, gets a 500, and the second, released when two are held, the usual answer.
    if (request.method === "GET") answer?.(request, response);
    else held.push(() => (held.length === 1 ? sendJson(response, {}, 500) : answer?.(request, response)));
  });
  const before = sync();
  await until(() => held.length === 1);
  held[0]?.();
  // Follows without a pause, so the instance is gone before the 500 arrives. A retry of the old
  // delivery would then be a third post.
  invalidateEngineMcpWorkspace(state, workspace.id);
  const after = sync();
  await until(() => held.length === 2);
  held[1]?.();
  await Promise.all([before, after]);
  await sync();
  expect(server.posted()).toEqual(["tools", "tools"]);
});

it("ends with the server, also in the middle of a delivery, and leaves no timer behind", async () => {
  const { config, engine, state } = server;
  await server.setEntries({ first: entry("http://a"), second: entry("http://b") });
  // Never answers, so both starts stay open until the server is stopped.
  engine.on.set("/mcp", () => {});
  const running = sync({ serverState: state });
  const queued = sync({ serverState: state });
  await until(() => engine.seen("/mcp").length === 2);
  invalidateEngineMcpServerState(config, state);
  expect([(await running).status, (await queued).status]).toEqual(["skipped", "skipped"]);
  // Naming the stopped server makes the pass use its stop signal, which has already fired.
  expect((await sync({ serverState: state })).status).toBe("skipped");
  expect(engine.seen("/mcp")).toHaveLength(2);
});

it("reports when the engine does not drop a client, and asks no engine where there is none", async () => {
  const { config, workspace, engine } = server;
  // The space in the name has to arrive encoded in the path.
  engine.on.set("/mcp/a%20b/disconnect", (_request, response) => sendJson(response, { message: "no" }, 500));
  await expect(disconnectMcpFromOpencodeEngine(config, workspace, "a b")).rejects.toMatchObject({
    code: "opencode_mcp_disconnect_failed",
    details: { status: 500, body: { message: "no" } },
  });
  delete config.opencodeBaseUrl;
  // The handler still answers 500, so this resolves only because no request is made.
  await disconnectMcpFromOpencodeEngine(config, workspace, "a b");
  expect((await sync()).status).toBe("skipped");
  expect(syncState()).toBeNull();
});
