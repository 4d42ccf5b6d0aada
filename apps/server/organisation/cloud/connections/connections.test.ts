import { beforeEach, describe, expect, it, vi } from "vitest";
import { type DevCloud, startCloud } from "../../../../../tests/support/cloud.ts";
import type { ServerConfig } from "../../../platform/model/types.ts";
import {
  readRuntimeOpencodeConfig,
  writeRuntimeOpencodeConfig,
} from "../../../platform/store/engine-config.ts";
import { testHome } from "../../../platform/store/store.fixture.ts";
import { APP_HOST_AUTHORIZATION, cloudEntry, storeCloudEntry } from "../cloud.fixture.ts";
import {
  readTideWellConnectMcpAppHostAuthorization,
  readTideWellConnectMcpAppHostAuthorizationReady,
  readTideWellConnectMcpAppHostAuthorizationRevision,
  writeTideWellConnectMcpAppHostAuthorization,
} from "./app-host-credential.ts";
import { normalizeAppHostProxyUrl } from "./app-host-endpoint.ts";
import {
  connectDirectMcpRuntimeName,
  findTideWellConnectMcpAppHostServer,
  forgetEveryConnection,
  readTideWellConnectMcpAppHostCatalog,
  reconcileTideWellConnectMcpServers,
  refreshTideWellConnectMcpAppHostCatalog,
} from "./connections.ts";

const workspace = { id: "w" };
const own = { type: "remote", url: "https://mine.example/mcp" };
const directName = connectDirectMcpRuntimeName({ name: "Linear (Engineering)", connectionId: "conn_1" });
let cloud: DevCloud;
let config: ServerConfig;

beforeEach(async () => {
  vi.stubEnv("TIDEWELL_DEV_MODE", "1");
  cloud = await startCloud();
  ({ config } = testHome());
  await storeCloudEntry(config, cloudEntry(cloud.origin));
  return () => vi.unstubAllEnvs();
});

const reconcile = (appHostAuthorization?: string, cloudMcp = cloudEntry(cloud.origin)) =>
  reconcileTideWellConnectMcpServers({ config, workspace, cloudMcp, appHostAuthorization });
const expose = (exposeDirectly: boolean) =>
  cloud.control("set", { connections: { conn_1: { exposeDirectly } } });
const entries = async () => (await readRuntimeOpencodeConfig(config, "w")).mcp;
const storedConnections = async () =>
  (await readTideWellConnectMcpAppHostCatalog(config, "w")).servers.length;

describe("a connection that an administrator exposes directly", () => {
  it("comes and goes as an entry for the model, with the member's credential alone", async () => {
    await writeRuntimeOpencodeConfig(config, "w", () => ({
      mcp: { own, "tidewell-connect-old": own, "tidewell-direct-old": own },
    }));
    expose(true);
    await expect(reconcile(APP_HOST_AUTHORIZATION)).resolves.toMatchObject({
      status: "synced",
      diagnostic: "ready",
      directNames: [directName],
      removedNames: ["tidewell-connect-old", "tidewell-direct-old"],
    });
    const { headers, type, enabled, oauth } = cloudEntry(cloud.origin);
    const url = `${cloud.origin}/mcp/agent/connections/conn_1`;
    await expect(entries()).resolves.toEqual({ own, [directName]: { type, url, enabled, headers, oauth } });
    expect(cloud.calls.map(({ headers }) => headers.authorization)).toEqual(
      Array(3).fill(APP_HOST_AUTHORIZATION),
    );

    expose(false);
    await expect(reconcile()).resolves.toMatchObject({ directNames: [], removedNames: [directName] });
    await expect(entries()).resolves.toEqual({ own });
    await expect(storedConnections()).resolves.toBe(1);
  });

  it("goes when the cloud refuses, and with it the private catalog, but not while the cloud is away", async () => {
    expose(true);
    await reconcile(APP_HOST_AUTHORIZATION);
    for (const fault of [{ status: 503 }, { reset: true }]) {
      cloud.control("fail", { path: "/mcp/agent", rpc: "resources/read", ...fault });
      await expect(reconcile()).resolves.toMatchObject({
        diagnostic: "discovery_unavailable",
        directNames: [directName],
        removedNames: [],
      });
    }
    // Connections of another account are not kept, even during an outage.
    cloud.control("set", { tokens: { tw_mcp_at_new: "active" } });
    cloud.control("fail", { path: "/mcp/agent", status: 503 });
    await expect(reconcile("Bearer tw_mcp_at_new")).resolves.toMatchObject({ removedNames: [directName] });
    await reconcile(APP_HOST_AUTHORIZATION);
    cloud.control("set", { tokens: { tw_mcp_at_apphost: "revoked" } });
    await expect(reconcile()).resolves.toEqual({
      status: "unavailable",
      diagnostic: "discovery_unavailable",
      appHostNames: [],
      directNames: [],
      removedNames: [directName],
    });
    await expect(storedConnections()).resolves.toBe(0);
  });
});

it.each([
  ["untrusted_origin", {}, () => vi.stubEnv("TIDEWELL_DEV_MODE", "")],
  ["missing_app_host_auth", { authorization: "Bearer two tokens" }, () => {}],
  ["invalid_catalog", { connection: { name: "" } }, () => {}],
  ["invalid_proxy_descriptor", { connection: { url: "https://elsewhere.example/x" } }, () => {}],
  ["empty", { connection: null }, () => {}],
] as const)("says %s", async (diagnostic, given, prepare) => {
  prepare();
  if ("connection" in given) cloud.control("set", { connections: { conn_1: given.connection } });
  const authorization = "authorization" in given ? given.authorization : APP_HOST_AUTHORIZATION;
  await expect(reconcile(authorization)).resolves.toMatchObject({ diagnostic, directNames: [] });
  const asks = ["untrusted_origin", "missing_app_host_auth"].includes(diagnostic) ? 0 : 3;
  expect(cloud.calls).toHaveLength(asks);
});

it("passes over connections that can't be used, and keeps the others", async () => {
  const unfit = { a: { name: "" }, b: { name: "Elsewhere", url: "https://elsewhere.example/x" } };
  cloud.control("set", { connections: unfit });
  await expect(reconcile(APP_HOST_AUTHORIZATION)).resolves.toMatchObject({ diagnostic: "ready" });
  const { servers } = await readTideWellConnectMcpAppHostCatalog(config, "w");
  expect(servers.map(({ connectionId }) => connectionId)).toEqual(["conn_1"]);
});

it("refreshes the private catalog, or keeps the last good one", async () => {
  const unavailable = { status: "unavailable", appHostNames: [] };
  const { appHostNames } = await reconcile(APP_HOST_AUTHORIZATION);
  const serverName = appHostNames[0];
  cloud.control("set", { connections: { conn_2: { name: "Second" } } });
  cloud.control("fail", { path: "/mcp/agent", status: 503 });
  await expect(refreshTideWellConnectMcpAppHostCatalog(config, "w")).resolves.toMatchObject(unavailable);
  await expect(findTideWellConnectMcpAppHostServer(config, "w", { serverName })).resolves.toMatchObject({
    connectionId: "conn_1",
  });
  await expect(refreshTideWellConnectMcpAppHostCatalog(config, "w")).resolves.toMatchObject({
    diagnostic: "ready",
  });
  const found = await findTideWellConnectMcpAppHostServer(config, "w", { connectionId: "conn_2" });
  expect(found).toMatchObject({ name: "Second", exposeDirectly: false });
});

describe("signing out", () => {
  it("takes credential and catalog from every workspace, also from one that is gone", async () => {
    const { url } = cloudEntry(cloud.origin);
    await forgetEveryConnection(config);
    await reconcile(APP_HOST_AUTHORIZATION);
    await writeTideWellConnectMcpAppHostAuthorization(config, "gone", APP_HOST_AUTHORIZATION, url);
    await forgetEveryConnection(config);
    for (const id of ["w", "gone"]) {
      await expect(readTideWellConnectMcpAppHostAuthorization(config, id, url)).resolves.toBeNull();
    }
    await expect(storedConnections()).resolves.toBe(0);
  });

  it.each([
    ["after a sign-out", () => null],
    ["for another account", () => cloudEntry(cloud.origin, "tw_mcp_at_other")],
  ])("stores nothing %s of what was read before", async (_case, next) => {
    expose(true);
    cloud.control("hold", { path: "/mcp/agent", rpc: "resources/read", times: 2 });
    const reading = [reconcile(APP_HOST_AUTHORIZATION), refreshTideWellConnectMcpAppHostCatalog(config, "w")];
    await expect.poll(() => cloud.calls.length).toBeGreaterThanOrEqual(3);
    await storeCloudEntry(config, next());
    cloud.control("release");
    const unavailable = expect.objectContaining({ status: "unavailable", appHostNames: [] });
    await expect(Promise.all(reading)).resolves.toEqual([unavailable, unavailable]);
    await expect(entries()).resolves.toBeUndefined();
    await expect(storedConnections()).resolves.toBe(0);
    // A late client with a credential doesn't bring the connections back.
    await reconcile(APP_HOST_AUTHORIZATION);
    await forgetEveryConnection(config);
    await reconcile(APP_HOST_AUTHORIZATION);
    const { url } = cloudEntry(cloud.origin);
    await expect(readTideWellConnectMcpAppHostAuthorization(config, "w", url)).resolves.toBeNull();
  });
});

describe("the App host's credential", () => {
  it("is given for its own origin only, and every change raises its revision", async () => {
    const url = "https://api.tidewell.example/mcp/agent";
    const write = async (value: string) => {
      await writeTideWellConnectMcpAppHostAuthorization(config, "w", value, url);
      return (await readTideWellConnectMcpAppHostAuthorizationRevision(config, "w")) ?? 0;
    };
    const first = await write(` ${APP_HOST_AUTHORIZATION} `);
    await expect(write(APP_HOST_AUTHORIZATION)).resolves.toBe(first);
    const read = (endpoint: string) => readTideWellConnectMcpAppHostAuthorization(config, "w", endpoint);
    await expect(read("https://api.tidewell.example/other")).resolves.toBe(APP_HOST_AUTHORIZATION);
    await expect(read("https://app.tidewell.example/mcp/agent")).resolves.toBeNull();
    await expect(read("https://me:word@api.tidewell.example/")).resolves.toBeNull();
    const revoked = await write("Basic abc");
    expect(revoked).toBeGreaterThan(first);
    await expect(read(url)).resolves.toBeNull();
    expect(await write(APP_HOST_AUTHORIZATION)).toBeGreaterThan(revoked);
  });

  it("is reported as ready only for an entry that may have one", async () => {
    const entry = cloudEntry("https://api.tidewell.example");
    const isReady = (cloudMcp: Record<string, unknown> | null) =>
      readTideWellConnectMcpAppHostAuthorizationReady(config, "w", cloudMcp);
    await expect(isReady(entry)).resolves.toBe(false);
    await writeTideWellConnectMcpAppHostAuthorization(config, "w", APP_HOST_AUTHORIZATION, entry.url);
    await expect(isReady(entry)).resolves.toBe(true);
    for (const other of [null, { ...entry, enabled: false }, cloudEntry("https://elsewhere.example")]) {
      await expect(isReady(other)).resolves.toBeNull();
    }
  });
});

it.each([
  [
    "https://api.tidewell.example/mcp/agent/connections/a%20b",
    "https://app.tidewell.example/api/orvik/mcp/agent/connections/a%20b",
  ],
  ["https://app.tidewell.example/any", "https://app.tidewell.example/any"],
  ["https://api.tidewell.example/mcp/agent/connections/other", null],
  ["https://api.velmora.example/mcp/agent/connections/a%20b", null],
  ["https://app.tidewell.example/any?key=1", null],
])("reaches %s through the web app's gateway as %s", (url, reached) => {
  const gateway = "https://app.tidewell.example/api/orvik/mcp/agent";
  expect(normalizeAppHostProxyUrl({ connectionId: "a b", url }, gateway)).toBe(reached);
});

it.each([
  ["Mail", /^tidewell-direct-mail-[0-9a-f]{6}$/],
  ["Google Workspace for the Marketing Department", /^tidewell-direct-googl-[0-9a-f]{6}$/],
  ["東京", /^tidewell-direct-[0-9a-f]{6}$/],
  ["Jira Cloud", /^tidewell-direct-jira--[0-9a-f]{6}$/],
])("names the entry of %s", (name, expected) => {
  expect(connectDirectMcpRuntimeName({ name, connectionId: "c" })).toMatch(expected);
});
