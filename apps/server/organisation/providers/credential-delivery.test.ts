import { mkdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { clearEnginePoolForConfig, enginePoolForConfig } from "../../engine/process/pool/for-config.ts";
import { FakeEngine, sendJson, startProxyServer } from "../../engine/proxy/proxy.fixture.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { writeGlobalRuntimeOpencodeConfig } from "../../platform/store/engine-config.ts";
import { EnvService, setEnvServiceForConfig } from "../../platform/store/env-store.ts";
import {
  readTidewellWorkspaceConfig,
  writeTidewellWorkspaceConfig,
} from "../../platform/store/workspace-config.ts";
import {
  hasCredentialsLeft,
  seedEngineCredentials,
  syncManagedProviderAuth,
  withdrawCredential,
} from "./credential-delivery.ts";
import { type ManagedProviderAuthInput, resetManagedProviderAuthCache } from "./credential-pass.ts";

const anthropic = { env: ["ANTHROPIC_API_KEY"] };
const NOTHING = { delivered: [], rotated: [], unchanged: [], removed: [], skipped: [], failed: [] };

let engine: FakeEngine;
let config: ServerConfig;
let env: EnvService;
const log = vi.fn();
const logger = { warn: log, error: log };

async function startServer(options = {}) {
  engine = await FakeEngine.start();
  const server = await startProxyServer(engine, options);
  onTestFinished(server.stop);
  config = server.config;
  env = new EnvService({ path: `${server.folder}/env.json` });
  setEnvServiceForConfig(config, env);
  await store("sk-1");
  await setProviders({ anthropic });
  return server;
}

const store = (value: string, key = "ANTHROPIC_API_KEY") => env.upsertMany([{ key, value }]);
const setProviders = (provider: Record<string, unknown>) =>
  writeGlobalRuntimeOpencodeConfig(config, () => ({ provider }));
const sync = (input: Partial<ManagedProviderAuthInput> = {}) =>
  syncManagedProviderAuth({ config, env, logger, ...input });
const sent = ({ requests } = engine) =>
  requests.map(({ method, path, body }) => `${method} ${path} ${body}`.trim());
const put = (key: string, id = "anthropic") => `PUT /auth/${id} {"type":"api","key":"${key}"}`;

beforeEach(() => {
  log.mockClear();
  resetManagedProviderAuthCache();
});

describe("an engine that somebody else has started", () => {
  beforeEach(() => startServer());

  it("gets each value once, and again when it changes", async () => {
    await expect(sync()).resolves.toEqual({ ...NOTHING, delivered: ["anthropic"], rotated: ["anthropic"] });
    await expect(sync()).resolves.toEqual({ ...NOTHING, unchanged: ["anthropic"] });
    await store("sk-2");
    await expect(sync()).resolves.toMatchObject({ rotated: ["anthropic"] });
    resetManagedProviderAuthCache();
    await expect(sync()).resolves.toMatchObject({ rotated: ["anthropic"] });
    expect(sent()).toEqual([put("sk-1"), put("sk-2"), put("sk-2")]);
    expect(engine.requests[0]?.headers.authorization).toMatch(/^Basic /);
  });

  it("gets none on another computer, also when the server has no other workspace", async () => {
    const [workspace] = config.workspaces;
    if (!workspace) throw new Error("missing workspace");
    config.workspaces = [{ ...workspace, workspaceType: "remote", baseUrl: engine.url }];
    await expect(sync()).resolves.toEqual(NOTHING);
    expect(sent()).toEqual([]);
  });

  it("gets a value again that was gone from the store meanwhile: so may be the engine's own copy", async () => {
    await sync();
    await store("");
    await sync();
    await store("sk-1");
    await expect(sync()).resolves.toMatchObject({ delivered: ["anthropic"], rotated: ["anthropic"] });
  });

  it("loses what was delivered once the provider is gone, and nothing else", async () => {
    await setProviders({});
    await expect(sync()).resolves.toEqual(NOTHING);
    await setProviders({ "a/b": anthropic });
    await sync();
    await setProviders({ "a/b": "no entry" });
    await expect(sync({ retiredProviderIds: ["retired"] })).resolves.toMatchObject({
      removed: ["a/b", "retired"],
    });
    expect(sent()).toEqual([put("sk-1", "a%2Fb"), "DELETE /auth/a%2Fb", "DELETE /auth/retired"]);
  });

  it("keeps its credentials while the server works with another one", async () => {
    await sync();
    const first = config.opencodeBaseUrl;
    const other = await FakeEngine.start();
    onTestFinished(other.close);
    config.opencodeBaseUrl = other.url;
    await setProviders({});
    await expect(sync()).resolves.toEqual(NOTHING);
    config.opencodeBaseUrl = first;
    await expect(sync()).resolves.toMatchObject({ removed: ["anthropic"] });
    expect(sent(other)).toEqual([]);
  });

  it("gets no resource name for a key", async () => {
    await setProviders({ azure: { env: ["AZURE_RESOURCE_NAME", "AZURE_API_KEY"] }, local: {} });
    await store("eu", "AZURE_RESOURCE_NAME");
    const missing = { providerId: "azure", reason: "no_stored_credential" };
    const skipped = [missing, { providerId: "local", reason: "no_env_names" }];
    await expect(sync()).resolves.toEqual({ ...NOTHING, skipped });
    await store(" key ", "AZURE_API_KEY");
    await sync();
    expect(sent()).toEqual([put(" key ", "azure")]);
  });

  it("is known to hold a credential before it is sent, so that a killed server finds it again", async () => {
    let recorded: unknown;
    engine.on.set("/auth/anthropic", async (_request, response) => {
      recorded ??= await readTidewellWorkspaceConfig(config, ownership());
      sendJson(response, true);
    });
    await sync();
    expect(recorded).toEqual({ providerIds: ["anthropic"] });
  });

  it("keeps a credential that it has refused to replace", async () => {
    engine.on.set("/auth/anthropic", (_request, response) => sendJson(response, {}, 401));
    const failed = [{ providerId: "anthropic", status: 401 }];
    await expect(sync()).resolves.toEqual({ ...NOTHING, failed });
    await setProviders({});
    await expect(sync()).resolves.toEqual(NOTHING);
    expect(sent()).toEqual([put("sk-1")]);
    expect(JSON.stringify(log.mock.calls)).not.toContain("sk-1");
  });

  it("loses the credential of a deleted variable, once it answers again, and gets no other in its place", async () => {
    await setProviders({
      anthropic,
      other: { env: ["OTHER_API_KEY"] },
      both: { env: ["B_API_KEY", "A_KEY"] },
    });
    for (const key of ["OTHER_API_KEY", "B_API_KEY", "A_KEY"]) await store(key, key);
    await sync();
    engine.requests.length = 0;
    const withdraw = async (key: string) => {
      await env.delete(key);
      return withdrawCredential({ config, env, logger }, key);
    };
    expect(await withdraw("A_KEY")).toEqual({ hasChanged: false, isUnfinished: false });
    expect(await withdraw("OTHER_API_KEY")).toEqual({ hasChanged: true, isUnfinished: false });
    expect(sent()).toEqual(["DELETE /auth/other"]);
    await store("OTHER_API_KEY", "OTHER_API_KEY");
    await expect(sync()).resolves.toMatchObject({ delivered: ["other"], rotated: ["other"] });

    engine.on.set("/auth/anthropic", (_request, response) => sendJson(response, {}, 503));
    expect(await withdraw("ANTHROPIC_API_KEY")).toEqual({ hasChanged: false, isUnfinished: true });
    engine.on.delete("/auth/anthropic");
    resetManagedProviderAuthCache();
    expect(await hasCredentialsLeft(config)).toBe(true);
    await expect(sync()).resolves.toMatchObject({ removed: ["anthropic"] });
    expect(await hasCredentialsLeft(config)).toBe(false);
  });

  it("that does not answer costs the time limit once, and the removal stays owed", async () => {
    vi.stubEnv("TIDEWELL_PROVIDER_AUTH_TIMEOUT_MS", "50");
    onTestFinished(() => void vi.unstubAllEnvs());
    engine.on.set("/auth/anthropic", () => {});
    await setProviders({ anthropic, other: anthropic });
    const unanswered = ["anthropic", "other"].map((providerId) => ({ providerId, status: null }));
    await expect(sync()).resolves.toMatchObject({ failed: unanswered });
    expect(sent()).toEqual([put("sk-1")]);
    await setProviders({});
    await expect(sync()).resolves.toEqual(NOTHING);
    engine.on.delete("/auth/anthropic");
    await expect(sync()).resolves.toMatchObject({ removed: ["anthropic", "other"] });
  });

  const ownership = () => `__managed_provider_auth__:workspace:a\0endpoint:${engine.url}`;
});

describe("engines of the server's own", () => {
  it("are seeded before they serve, and share what may be removed", async () => {
    const { pool } = await startServer({ pooled: true });
    await expect(sync()).resolves.toMatchObject({ rotated: ["anthropic"] });

    const standby = await FakeEngine.start("second");
    onTestFinished(standby.close);
    const [workspace] = config.workspaces;
    if (!workspace || !pool) throw new Error("There is no workspace");
    const { url: baseUrl, username, password } = standby;
    const target = { workspace, generationId: "next", baseUrl, username, password };
    await expect(sync({ target })).resolves.toEqual({ ...NOTHING, delivered: ["anthropic"] });

    // The standby becomes the primary.
    vi.spyOn(pool, "connections").mockReturnValue([{ ...target, role: "primary" }]);
    await expect(sync()).resolves.toEqual({ ...NOTHING, unchanged: ["anthropic"] });
    await setProviders({});
    await expect(sync()).resolves.toMatchObject({ removed: ["anthropic"] });
    expect(sent(standby)).toEqual([put("sk-1"), "DELETE /auth/anthropic"]);

    await setProviders({ anthropic });
    standby.on.set("/auth/anthropic", (_request, response) => sendJson(response, {}, 500));
    await expect(seedEngineCredentials(config, target)).rejects.toThrow(
      "Managed provider credential seed failed for anthropic",
    );
    // A refused key or an unreadable file doesn't keep the engine from getting the other keys.
    standby.on.set("/auth/anthropic", (_request, response) => sendJson(response, {}, 400));
    await seedEngineCredentials(config, target);
    writeFileSync(env.path, '{"variables": [],}');
    env = new EnvService({ path: env.path });
    setEnvServiceForConfig(config, env);
    await seedEngineCredentials(config, target);
  });

  it("lose also what another server has removed from the store that they share", async () => {
    await startServer({ pooled: true });
    await sync();
    await setProviders({});
    await writeTidewellWorkspaceConfig(config, "__managed_provider_auth__:managed-engine", () => ({}));
    await expect(sync()).resolves.toMatchObject({ removed: ["anthropic"] });
    await expect(sync()).resolves.toEqual(NOTHING);
  });

  it("give back what came from a variable that another server has deleted, whoever noticed first", async () => {
    await startServer({ pooled: true });
    await sync();
    await env.delete("ANTHROPIC_API_KEY");
    await expect(sync()).resolves.toMatchObject({ removed: [] });
    await expect(sync({ isStoreShared: true })).resolves.toMatchObject({ removed: ["anthropic"] });
    await expect(sync({ isStoreShared: true })).resolves.toMatchObject({ removed: [] });
    await store("sk-1");
    await sync();
    // Another server's sign-out may have removed the credential from the store.
    await expect(sync({ isStoreShared: true })).resolves.toMatchObject({
      delivered: ["anthropic"],
      rotated: [],
    });
  });

  it("give back the person's own sign-in with the key, but keep a later one", async () => {
    const { folder } = await startServer({ pooled: true });
    vi.stubEnv("XDG_DATA_HOME", folder);
    onTestFinished(() => void vi.unstubAllEnvs());
    mkdirSync(join(folder, "opencode"));
    const file = join(folder, "opencode/auth.json");
    const read = () => JSON.parse(readFileSync(file, "utf8")).anthropic;
    const signIn = (refresh: string) => ({ type: "oauth", refresh, access: "", expires: 0 });
    const write = (anthropic?: object) => writeFileSync(file, JSON.stringify({ anthropic }));
    engine.on.set("/auth/anthropic", ({ method, body }, response) => {
      write(method === "PUT" ? JSON.parse(body) : undefined);
      sendJson(response, true);
    });
    write(signIn("own"));
    await sync();
    await store("sk-2");
    await sync();
    expect(read()).toEqual({ type: "api", key: "sk-2" });
    await setProviders({});
    await expect(sync()).resolves.toMatchObject({ removed: ["anthropic"] });
    expect(read()).toEqual(signIn("own"));

    await setProviders({ anthropic });
    await sync();
    write(signIn("later"));
    resetManagedProviderAuthCache();
    await expect(sync()).resolves.toMatchObject({ unchanged: ["anthropic"] });
    await setProviders({});
    await expect(sync()).resolves.toMatchObject({ removed: ["anthropic"] });
    expect(read()).toEqual(signIn("later"));
    expect(await readTidewellWorkspaceConfig(config, "__covered_provider_sign_ins__")).toEqual({});

    await setProviders({ anthropic });
    await sync();
    // Another server on the same files has given back the person's own key.
    const own = { type: "api", key: "sk-own" };
    await writeTidewellWorkspaceConfig(config, "__covered_provider_sign_ins__", () => ({}));
    write(own);
    await setProviders({});
    await sync();
    expect(read()).toEqual(own);
    write();

    const same = { type: "api", key: "sk-2" };
    for (const left of [same, undefined]) {
      write(same);
      await setProviders({ anthropic });
      await sync();
      write(left);
      await setProviders({});
      await sync();
      expect(read()).toEqual(left);
    }

    // Another server's earlier key for the organisation's provider is nobody's sign-in.
    writeFileSync(file, JSON.stringify({ lpr_1: { type: "api", key: "sk-0" } }));
    await setProviders({ lpr_1: anthropic });
    await sync();
    await setProviders({});
    await sync();
    expect(sent().at(-1)).toBe("DELETE /auth/lpr_1");
  });

  it("leave no record of a delivery during which another engine took over", async () => {
    await startServer({ pooled: true });
    const pool = enginePoolForConfig(config);
    engine.on.set("/auth/anthropic", (_request, response) => {
      clearEnginePoolForConfig(config);
      sendJson(response, true);
    });
    await expect(sync()).resolves.toEqual(NOTHING);
    expect(pool?.connections()).toHaveLength(1);
  });
});
