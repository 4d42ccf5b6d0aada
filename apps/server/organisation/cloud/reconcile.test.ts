/*
 * Runs sign-in, renewal and sign-out of the cloud's entry against a simulated cloud and simulated
 * engines. A hook starts a new cloud and server before each test. Tests then change what the
 * engine answers through its `on` map, or what the cloud answers through `cloud.control`, and call
 * the delivery functions directly. Results are read from the reports, the engine's recorded
 * requests, its `clients` map and the cloud's recorded calls. Where work goes on after a call has
 * returned, `until` waits for its effect before the test continues.
 */
import { beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { type DevCloud, startCloud } from "../../../../tests/support/cloud.ts";
import { FakeEngine, sendJson, until } from "../../engine/proxy/proxy.fixture.ts";
import {
  type McpTestServer,
  startMcpTestServer,
  testWorkspace,
} from "../../engine/sync/mcp/mcp-engine.fixture.ts";
import { syncAllWorkspacesRuntimeMcpToEngine } from "../../engine/sync/mcp/mcp-refresh-queue.ts";
import { mayReceiveMcpEntries } from "../../engine/sync/mcp/other-computers.ts";
import { endWorkInRemovedWorkspace } from "../../engine/sync/removed-workspace.ts";
import type { WorkspaceInfo } from "../../platform/model/types.ts";
import { readGlobalRuntimeMcpConfig } from "../../platform/store/engine-config.ts";
import { APP_HOST_AUTHORIZATION, cloudEntry, storeCloudEntry } from "./cloud.fixture.ts";
import { writeTideWellConnectMcpAppHostAuthorization } from "./connections/app-host-credential.ts";
import { ConnectionWatch } from "./connections/connection-watch.ts";
import { renewConnections } from "./delivery.ts";
import { cloudMcpDeliveryState } from "./entry/delivery-state.ts";
import { readTidewellCloudMcpHealth } from "./health/health.ts";
import { reconcilePersistedTidewellCloudMcp, reconcileTidewellCloudMcp } from "./reconcile.ts";
import { finishCloudSignOut, signOutOfCloud } from "./sign-out.ts";

const NAME = "tidewell-cloud";
const DISCONNECT = `/mcp/${NAME}/disconnect`;
let cloud: DevCloud;
let server: McpTestServer;

// Vitest runs the function returned at the end of this hook after the test. The delivery state is
// shared by the whole module, so without clearing it one test's outcome would show up in the next
// one's report.
beforeEach(async () => {
  cloud = await startCloud();
  server = await startMcpTestServer();
  const { engine, clients } = server;
  // The handler changes `clients` besides answering, so a test can tell from the map which clients
  // the engine still holds, rather than only that a request was made.
  engine.on.set(DISCONNECT, (_request, response) => {
    clients.set(NAME, { status: "disabled" });
    sendJson(response, true);
  });
  engine.on.set("/experimental/tool/ids", (_request, response) =>
    sendJson(response, ["tidewell_docs_search", "tidewell_query"]),
  );
  return () => cloudMcpDeliveryState.clear();
});

/**
 * Takes `server` and `cloud` at the time of the call, as the hook replaces both. The body is
 * spread last, so a test that passes its own `config` replaces the default entry.
 */
function reconcile(body: object = {}) {
  const { config, workspace, state: engineMcpState } = server;
  const target = { config, workspace, engineMcpState };
  return reconcileTidewellCloudMcp(target, { config: cloudEntry(cloud.origin), ...body });
}

/**
 * Reads the entry shared by all workspaces, and gives null if there is none. An entry stored for a
 * single workspace does not show up here.
 */
const stored = () => readGlobalRuntimeMcpConfig(server.config, NAME);

it("registers the entry once, asks the cloud once, and leaves other workspaces alone without a change", async () => {
  const other = testWorkspace(server.config.authorizedRoots[0] ?? "", "two");
  server.config.workspaces.push(other);
  const directories = () => server.engine.seen(DISCONNECT).map(({ query }) => query.get("directory"));
  const report = await reconcile({ org: { id: "org_dev" }, trigger: "sign-in" });
  expect(report).toMatchObject({
    phase: "ready",
    desired: { org: { id: "org_dev" } },
    delivery: { state: "ready", trigger: "sign-in", appliedRevision: report.desired.revision },
  });
  // The first call changed the store, so the other workspace's client is disconnected and
  // registered again. The workspace of the request is left out there, since its own delivery
  // serves it. The second call posts an equal entry, which changes nothing, so the list keeps its
  // one path.
  expect(directories()).toEqual([other.path]);
  expect(cloud.calls.filter(({ rpc }) => rpc === "tools/list")).toHaveLength(1);
  await reconcile();
  expect(directories()).toEqual([other.path]);
});

it("gives a workspace that came after the sign-in the same connections, unless it was refused them", async () => {
  vi.stubEnv("TIDEWELL_DEV_MODE", "1");
  onTestFinished(() => void vi.unstubAllEnvs());
  const { config } = server;
  await reconcile({ appHostAuthorization: APP_HOST_AUTHORIZATION });
  // Both deliveries run at the same time. `Promise.all` keeps the order of the ids, so the
  // comparison below holds whichever ends first.
  const outcomes = ["later", "refused"].map(async (id) => {
    const workspace = testWorkspace(config.authorizedRoots[0] ?? "", id);
    config.workspaces.push(workspace);
    // Must be written before the delivery, which looks up the authorization that the workspace
    // inherits. The workspace "later" has no record of its own and inherits the one from the
    // sign-in, while "none" recorded here keeps "refused" from getting it.
    if (id === "refused") await writeTideWellConnectMcpAppHostAuthorization(config, id, "none", cloud.origin);
    return (await reconcilePersistedTidewellCloudMcp({ config, workspace })).connectCatalogDiagnostic;
  });
  expect(await Promise.all(outcomes)).toEqual(["ready", "missing_app_host_auth"]);
});

it("follows what an administrator changes about the connections, and asks no engine without a change", async () => {
  vi.stubEnv("TIDEWELL_DEV_MODE", "1");
  onTestFinished(() => void vi.unstubAllEnvs());
  const { config, state, engine, posted } = server;
  config.workspaces.push(testWorkspace(config.authorizedRoots[0] ?? "", "two"));
  await reconcile({ appHostAuthorization: APP_HOST_AUTHORIZATION });
  const watch = new ConnectionWatch(config, state);
  // The first look sets the baseline. The requests are counted after it, so what it asks itself
  // does not disturb the comparison.
  await watch.look();
  const asked = engine.requests.length;
  const calls = cloud.calls.length;
  await watch.look();
  expect(engine.requests).toHaveLength(asked);
  // An idle look still costs one read from the cloud, as a change could not be noticed otherwise.
  // Only the engine is spared.
  expect(cloud.calls.slice(calls).filter(({ rpc }) => rpc === "resources/read")).toHaveLength(1);

  const expose = (exposeDirectly: boolean) =>
    cloud.control("set", { connections: { conn_1: { exposeDirectly } } });
  expose(true);
  await watch.look();
  const findDirect = () => posted().find((one) => one.startsWith("tidewell-direct-"));
  await until(() => findDirect() !== undefined);
  const name = findDirect();
  expose(false);
  await watch.look();
  expect(engine.seen(`/mcp/${name}/disconnect`)).toHaveLength(1);
  // While the cloud answers 503, the look cannot learn of the new exposure. The one registration
  // counted below is that of the first exposure, so a failed read must not add another.
  cloud.control("fail", { path: "/mcp/agent", status: 503, times: 0 });
  expose(true);
  await watch.look();
  expect(posted().filter((one) => one === name)).toHaveLength(1);
});

it("gives a connection a new client only if its present credential is refused", async () => {
  vi.stubEnv("TIDEWELL_DEV_MODE", "1");
  onTestFinished(() => void vi.unstubAllEnvs());
  const { config, workspace, engine, posted } = server;
  const tokens = { tw_mcp_at_second: "active" };
  cloud.control("set", { tokens, connections: { conn_1: { exposeDirectly: true } } });
  await reconcile({ appHostAuthorization: APP_HOST_AUTHORIZATION });
  // Two registrations are expected: the cloud's own entry, then the directly exposed connection.
  // The last name posted is therefore the connection's.
  await until(() => posted().length === 2);
  const name = posted().at(-1) ?? "";
  const renew = () => renewConnections({ config, workspace }, [name]);
  const disconnects = () => engine.seen(`/mcp/${name}/disconnect`).length;
  await renew();
  expect(disconnects()).toBe(0);

  const path = "/mcp/agent/connections/conn_1";
  const asked = () => cloud.calls.filter((call) => call.path === path).length;
  const before = asked();
  // Holds the renewal's request at the cloud while the credential changes. Waiting until the
  // request has arrived matters: revoked earlier, the old credential might not be the one that the
  // renewal asks with.
  cloud.control("hold", { path });
  const renewed = renew();
  await until(() => asked() > before);
  cloud.control("set", { tokens: { tw_mcp_at_member: "revoked" } });
  await reconcile({ config: cloudEntry(cloud.origin, "tw_mcp_at_second") });
  cloud.control("release", { path });
  await renewed;
  // The renewal was refused for a credential that the sign-in had already replaced with
  // `tw_mcp_at_second`. Such a late refusal says nothing about the present credential, so the
  // count stays 0. Once the present one is revoked too, it becomes 1.
  expect(disconnects()).toBe(0);

  cloud.control("set", { tokens: { tw_mcp_at_second: "revoked" } });
  await renew();
  expect(disconnects()).toBe(1);
});

it("stores nothing that is not sound", async () => {
  // A disabled entry is a problem that ends the call before anything is stored. The report is
  // still made, but without a request to the engine.
  const report = await reconcile({ config: { ...cloudEntry(cloud.origin), enabled: false } });
  expect(report).toMatchObject({ phase: "engine_disabled", usable: false, desired: { present: false } });
  expect(await stored()).toBeNull();
  expect(server.engine.requests).toEqual([]);
});

it("keeps the entry when the engine does not take it, and says so", async () => {
  server.answerRegistrations(() => ({ status: 400, entry: { status: "failed" } }));
  expect(await reconcile()).toMatchObject({
    phase: "registration_failed",
    firstFailure: { aliases: ["cloud_registration_failed"], retryable: false },
    delivery: { state: "failed", appliedRevision: null },
  });
  // The entry is stored before the engine is asked, so a refusal by the engine does not undo the
  // sign-in, and the stored entry can be delivered again later.
  expect(await stored()).toEqual(cloudEntry(cloud.origin));
});

it("goes on with the old credential while a turn holds up a new one, and replaces one that is refused at once", async () => {
  // Repeat delayed attempts quickly, so that one is nearly always running.
  vi.stubEnv("TIDEWELL_MCP_SYNC_DEFERRED_DELAY_MS", "1");
  onTestFinished(() => void vi.unstubAllEnvs());
  const { config, workspace, sessions } = server;
  const signIn = (token: string) => reconcile({ config: cloudEntry(cloud.origin, token) });
  const health = () => readTidewellCloudMcpHealth({ config, workspace });
  cloud.control("set", { tokens: { tw_mcp_at_second: "active", tw_mcp_at_third: "active" } });
  expect((await reconcile()).phase).toBe("ready");
  sessions.set("s", { type: "busy" });
  const waits = {
    usable: false,
    firstFailure: { message: expect.stringContaining("waits for a running turn"), retryable: true },
    delivery: { appliedRevision: null },
  };
  expect(await signIn("tw_mcp_at_second")).toMatchObject(waits);
  // The two reports differ on purpose. The sign-in's own report says that the new entry is not
  // usable yet, while the health read afterwards finds the old client still working with its
  // active credential.
  expect(await health()).toMatchObject({
    usable: true,
    delivery: { state: "failed", appliedRevision: null },
  });

  // A refused credential is replaced at once. The turn goes on, but its calls to the cloud would all fail.
  cloud.control("set", { tokens: { tw_mcp_at_member: "revoked" } });
  // No further sign-in is made here: a repeated attempt notices the refusal and delivers the
  // second credential although the session is still busy.
  await until(async () => (await health()).delivery.state === "ready");
  cloud.control("set", { tokens: { tw_mcp_at_second: "revoked" } });
  expect((await signIn("tw_mcp_at_third")).phase).toBe("ready");
  // One registration for each of the three credentials. The attempts repeated while the turn held
  // them up posted nothing.
  expect(server.posted()).toHaveLength(3);
});

it("delivers an entry towards an unknown host to its own workspace only", async () => {
  const { config, workspace } = server;
  const entry = cloudEntry("https://other.example");
  // Let the registration fail, as the server would otherwise ask that host itself.
  server.answerRegistrations(() => ({ entry: { status: "failed" } }));
  // Stored under the workspace's id, so the delivery finds no shared entry and falls back to this
  // one. That the shared place is still empty at the end shows that the migration run first did
  // not move it there.
  await storeCloudEntry(config, entry, workspace.id);
  await reconcilePersistedTidewellCloudMcp({ config, workspace, trigger: "startup" });
  expect(server.posted()).toEqual([NAME]);
  expect(await stored()).toBeNull();
});

it("has an engine that was away at the sign-out drop its client later, unless somebody has signed in", async () => {
  const { config, engine, clients, state } = server;
  await reconcile();
  const disconnect = engine.on.get(DISCONNECT);
  // The 503 makes the disconnect fail, so the sign-out records the client's name as one that the
  // engine may still have. Finishing the sign-out reads that record.
  engine.on.set(DISCONNECT, (_request, response) => sendJson(response, {}, 503));
  await signOutOfCloud(config, state);
  expect(clients.get(NAME)).toEqual({ status: "connected" });
  if (disconnect) engine.on.set(DISCONNECT, disconnect);
  await finishCloudSignOut(config, state);
  expect(clients.get(NAME)).toEqual({ status: "disabled" });
  const asked = engine.seen(DISCONNECT).length;
  // The successful finish left no names in the record, so a second one returns before it asks the
  // engine.
  await finishCloudSignOut(config, state);
  expect(engine.seen(DISCONNECT)).toHaveLength(asked);

  engine.on.set(DISCONNECT, (_request, response) => sendJson(response, {}, 503));
  await reconcile();
  await signOutOfCloud(config, state);
  // Signing in between the failed sign-out and its finish leaves the old name on record. The
  // finish must then disconnect nothing, or it would cut off the new client, which has the same
  // name.
  await reconcile();
  if (disconnect) engine.on.set(DISCONNECT, disconnect);
  await finishCloudSignOut(config, state);
  expect(clients.get(NAME)).toEqual({ status: "connected" });
});

it("leaves no client in the engine when somebody signs out during a delivery", async () => {
  const { config, engine, clients, state } = server;
  const waiting: (() => void)[] = [];
  // Holds back each registration until the test releases it, and marks the client as connected
  // only then. Status requests are answered at once, so the delivery gets as far as its
  // registration.
  engine.on.set("/mcp", ({ method }, response) => {
    if (method === "GET") return sendJson(response, Object.fromEntries(clients));
    waiting.push(() => {
      clients.set(NAME, { status: "connected" });
      sendJson(response, { [NAME]: { status: "connected" } });
    });
  });
  const delivery = reconcile();
  await until(() => waiting.length > 0);
  const inTurn = vi.spyOn(state.registrationChain, "run");
  const signedOut = signOutOfCloud(config, state);
  // The engine is told only when the registration has ended.
  await until(() => inTurn.mock.calls.length > 0);
  expect(await stored()).toBeNull();
  // Lets the registration end, after which the sign-out's disconnect gets its turn in the
  // workspace's chain. In the opposite order the late registration would bring the client back.
  waiting.pop()?.();
  expect(await signedOut).toBe(true);
  expect((await delivery).usable).toBe(false);
  expect(clients.get(NAME)).toEqual({ status: "disabled" });
});

describe("an engine on another computer", () => {
  const far = async () => {
    const engine = await FakeEngine.start();
    onTestFinished(engine.close);
    const entries = () =>
      engine.seen("/mcp").flatMap(({ method, body }) => (method === "POST" ? [JSON.parse(body)] : []));
    return { engine, entries };
  };
  // The details are spread last, so they can replace the defaults, as "hosted" does with
  // `remoteType`.
  const remote = (id: string, details: Partial<WorkspaceInfo>): WorkspaceInfo => ({
    ...{ id, name: id, path: "", preset: "remote", workspaceType: "remote", remoteType: "opencode" },
    ...details,
  });

  it("gets the credential where a folder is named, until the sign-out or its removal", async () => {
    const { config, state } = server;
    const { engine, entries } = await far();
    const workspace = remote("far", { baseUrl: engine.url, directory: "/far" });
    config.workspaces.push(workspace);
    // False as well while nothing has been posted. A sign-out reaches this engine as a disabled
    // entry under the same name, which takes the place of the one with the credential.
    const isEmpty = () => entries().at(-1)?.config.enabled === false;
    await reconcile();
    // The sign-in does not wait for engines on other computers, so its return does not mean that
    // the entry has arrived. The same goes for the sign-out below.
    await until(() => entries().length > 0);
    expect(entries()).toMatchObject([{ name: NAME, config: cloudEntry(cloud.origin) }]);
    expect(engine.seen("/mcp").every(({ query }) => query.get("directory") === "/far")).toBe(true);
    await signOutOfCloud(config, state);
    await until(isEmpty);
    expect(JSON.stringify(entries().at(-1))).not.toContain("tw_mcp_at_");

    await reconcile();
    await until(() => !isEmpty());
    // The workspace leaves the configuration first, so the clean-up has to work from the object
    // passed to it. It is checked without polling: the engine must have been told by the time the
    // call settles.
    config.workspaces.pop();
    await endWorkInRemovedWorkspace(config, workspace);
    expect(isEmpty()).toBe(true);
  });

  it("gets nothing without a folder, over an open way, or where another server looks after it", async () => {
    const { config, state } = server;
    const { engine } = await far();
    config.workspaces.push(
      remote("no-folder", { baseUrl: engine.url }),
      remote("hosted", {
        ...{ baseUrl: engine.url, directory: "/far" },
        ...{ remoteType: "tidewell", tidewellWorkspaceId: "ws_1" },
      }),
    );
    await reconcile();
    await syncAllWorkspacesRuntimeMcpToEngine(config, state);
    await signOutOfCloud(config, state);
    expect(JSON.stringify(engine.requests)).not.toContain("tw_mcp_at_");
    const open = remote("open", { baseUrl: "http://far.example", directory: "/far" });
    const safe = { ...open, baseUrl: "https://far.example" };
    // The two differ only in the scheme of their address: plain http to that host is refused,
    // https is allowed.
    expect([open, safe].map((workspace) => mayReceiveMcpEntries(config, workspace))).toEqual([false, true]);
  });

  it("keeps neither sign-in nor sign-out waiting when it is silent", async () => {
    const { config, state } = server;
    const { engine } = await far();
    // These handlers never answer, so a call that waited for this engine would hang until some
    // timeout. The limit below covers the sign-in and the sign-out together.
    engine.on.set("/mcp", () => {});
    engine.on.set(DISCONNECT, () => {});
    config.workspaces.push(remote("silent", { baseUrl: engine.url, directory: "/far" }));
    const since = performance.now();
    expect((await reconcile()).phase).toBe("ready");
    await signOutOfCloud(config, state);
    expect(performance.now() - since).toBeLessThan(4000);
  });
});

it("delivers the entry to an engine that was not ready for the folder at first", async () => {
  const { on } = server.engine;
  const usual = on.get("/mcp");
  // Breaks off the first request and puts the usual handler back before doing so, so that a
  // repeated request is answered normally. The delivery reports "ready" only if it tries again by
  // itself.
  on.set("/mcp", (_request, response) => {
    if (usual) on.set("/mcp", usual);
    response.destroy();
  });
  expect(await reconcile()).toMatchObject({ phase: "ready" });
});
