/*
 * Replays reloads and MCP refreshes against a small test engine that records its requests. Before
 * each test a new server with one entry, "tools", replaces the last one, and the helpers read that
 * shared variable when they are called. Tests swap the engine's handlers to hold, fail or
 * interleave answers, then compare the recorded requests with the server's own record of what is
 * connected.
 */
import { afterEach, beforeEach, expect, it, vi } from "vitest";
import { writeRuntimeOpencodeConfig } from "../../platform/store/engine-config.ts";
import {
  clearEngineInstanceReaperForConfig,
  EngineInstanceReaper,
  setEngineInstanceReaperForConfig,
} from "../process/instance-reaper.ts";
import { sendJson, until } from "../proxy/proxy.fixture.ts";
import { touchEngineWorkspaceInstance } from "./idle-instances.ts";
import { type McpTestServer, startMcpTestServer, testWorkspace } from "./mcp/mcp-engine.fixture.ts";
import { inspectEngineMcpRegistration } from "./mcp/mcp-evidence.ts";
import {
  enqueueWorkspaceMcpRefreshSync,
  postEngineRefreshSync,
  syncAllWorkspacesRuntimeMcpToEngine,
} from "./mcp/mcp-refresh-queue.ts";
import { reloadOpencodeEngine } from "./reload.ts";

const ENTRY = { type: "remote", url: "http://tools" };

let server: McpTestServer;
beforeEach(async () => {
  server = await startMcpTestServer();
  await server.setEntries({ tools: ENTRY });
});
// A test that fails halfway would otherwise leave its 50 ms disposal limit to the tests after it.
afterEach(() => vi.unstubAllEnvs());

const reload = () => reloadOpencodeEngine(server.config, server.workspace);
const calls = () => server.engine.requests.map(({ method, path }) => `${method} ${path}`);
const recorded = () => inspectEngineMcpRegistration(server.config, server.workspace, "tools", ENTRY);

it("disposes of the instance first and gives the fresh one its MCP entries before it answers", async () => {
  await postEngineRefreshSync(server.config, server.workspace);
  // Drops the requests of the first delivery, so that calls() shows only those of the reload.
  server.engine.requests.length = 0;
  expect(await reload()).toEqual({ action: "reloaded_in_place" });
  // POST /mcp is already there when the reload answers, because the reload waits for its refresh,
  // up to a deadline.
  expect(calls()).toEqual(["POST /instance/dispose", "GET /mcp", "POST /mcp"]);
  expect(server.engine.requests[0]?.query.get("directory")).toBe(server.workspace.path);
  expect(recorded()).toBe("connected");
});

it("does not trust what was delivered to an instance while it was torn down", async () => {
  const { engine, clients, config, workspace } = server;
  engine.on.set("/instance/dispose", async (_request, response) => {
    // This delivery lands between the two invalidations around the disposal. Without the second
    // one, "connected" would outlive the old instance.
    await postEngineRefreshSync(config, workspace);
    expect(recorded()).toBe("connected");
    // The fresh instance knows an entry of that name from its files.
    clients.set("tools", { status: "connected" });
    sendJson(response, true);
  });
  await reload();
  // One post comes from inside the disposal and one from the refresh after it, though the engine
  // already lists the name as connected.
  expect(server.posted()).toEqual(["tools", "tools"]);
});

it("says why a reload failed, and what was known of the instance is gone", async () => {
  const { engine, config, workspace } = server;
  // Without this delivery, "not-recorded" below would hold even if the reload forgot nothing.
  await postEngineRefreshSync(config, workspace);
  engine.on.set("/instance/dispose", (_request, response) =>
    sendJson(response, { message: "no to Bearer abc123" }, 500),
  );
  await expect(reload()).rejects.toMatchObject({
    status: 502,
    code: "opencode_reload_failed",
    details: { status: 500, body: { message: "no to Bearer [REDACTED]" } },
  });
  // The error leaves the reload before its refresh, so nothing records the entry again after the
  // invalidation in the finally block.
  expect(recorded()).toBe("not-recorded");

  // Never answers, so the time limit has to end the call. The limit is read at each disposal, so a
  // stub set now takes effect.
  engine.on.set("/instance/dispose", () => {});
  vi.stubEnv("TIDEWELL_ENGINE_DISPOSE_TIMEOUT_MS", "50");
  await expect(reload()).rejects.toMatchObject({ status: 504, code: "opencode_reload_timeout" });
  vi.unstubAllEnvs();
  await engine.close();
  await expect(reload()).rejects.toMatchObject({ status: 503, code: "opencode_engine_unreachable" });
  // The last two cases are refused before any request is made, so they don't need the engine that
  // was just closed.
  config.opencodeBaseUrl = "nowhere";
  await expect(reload()).rejects.toMatchObject({ status: 400, code: "opencode_url_invalid" });
  config.opencodeBaseUrl = " ";
  await expect(reload()).rejects.toMatchObject({ status: 400, code: "opencode_unconfigured" });
});

it("makes one refresh, over the latest entries, of all that are asked for during one", async () => {
  const { engine, config, workspace, clients } = server;
  const refresh = () => enqueueWorkspaceMcpRefreshSync(config, undefined, workspace, "startup");
  const held: (() => void)[] = [];
  const bodies: unknown[] = [];
  engine.on.set("/mcp", ({ method, body }, response) => {
    // Listing is answered at once and only registrations are held, so held.length counts the POSTs
    // that have arrived.
    if (method === "GET") return sendJson(response, Object.fromEntries(clients));
    bodies.push(JSON.parse(body).config.url);
    held.push(() => {
      clients.set("tools", { status: "connected" });
      sendJson(response, Object.fromEntries(clients));
    });
  });
  const refreshes = [refresh()];
  await until(() => held.length === 1);
  for (const url of ["http://second", "http://third"]) {
    await server.setEntries({ tools: { ...ENTRY, url } });
    refreshes.push(refresh());
  }
  held[0]?.();
  await until(() => held.length === 2);
  held[1]?.();
  await Promise.all(refreshes);
  expect(bodies).toEqual(["http://tools", "http://third"]);
});

it("gives each workspace its own entries, in its own folder", async () => {
  const { config, engine, workspace } = server;
  const other = testWorkspace(workspace.path, "two");
  config.workspaces.push(other);
  await writeRuntimeOpencodeConfig(config, other.id, () => ({ mcp: { others: ENTRY } }));
  await syncAllWorkspacesRuntimeMcpToEngine(config);
  const posts = engine.seen("/mcp").filter(({ method }) => method === "POST");
  expect(posts.map(({ query, body }) => [query.get("directory"), JSON.parse(body).name])).toEqual([
    [workspace.path, "tools"],
    [other.path, "others"],
  ]);
});

it("brings the entries back at the first use after an eviction, once", async () => {
  const { config, workspace, engine } = server;
  const reaper = new EngineInstanceReaper({
    engineBaseUrl: () => engine.url,
    activeDirectory: () => null,
    directoryBusy: async () => false,
    // Does nothing, so the eviction happens only in the reaper's books and the engine gets no
    // disposal request from it.
    dispose: async () => {},
    now: () => now,
  });
  let now = 0;
  setEngineInstanceReaperForConfig(config, reaper);
  touchEngineWorkspaceInstance(config, workspace, engine.url);
  now = 10_000_000;
  expect(await reaper.sweep()).toBe(1);
  // Neither the first use nor the eviction delivers anything by itself.
  expect(server.posted()).toEqual([]);
  touchEngineWorkspaceInstance(config, workspace, engine.url);
  touchEngineWorkspaceInstance(config, workspace, engine.url);
  await until(() => recorded() === "connected");
  // Wait behind the refresh that is still running.
  await postEngineRefreshSync(config, workspace);
  expect(server.posted()).toEqual(["tools"]);
  reaper.close();
  clearEngineInstanceReaperForConfig(config);
});
