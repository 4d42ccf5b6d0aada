// Tests with real engine processes that the MCP entries survive a reload and a change of engines.
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { writeRuntimeOpencodeConfig } from "../../platform/store/engine-config.ts";
import { testHome } from "../../platform/store/store.fixture.ts";
import { createDevEngineHome, DEV_ENGINE_BIN } from "../process/dev-engine.fixture.ts";
import {
  clearEngineInstanceReaperForConfig,
  EngineInstanceReaper,
  setEngineInstanceReaperForConfig,
} from "../process/instance-reaper.ts";
import { createManagedOpencodeServer } from "../process/launcher.ts";
import { computeEngineConfigFingerprint } from "../process/pool/fingerprint.ts";
import { clearEnginePoolForConfig } from "../process/pool/for-config.ts";
import { createWorkspaceOpencodeClient } from "../proxy/client.ts";
import { until } from "../proxy/proxy.fixture.ts";
import { testWorkspace } from "./mcp/mcp-engine.fixture.ts";
import { inspectEngineMcpRegistration } from "./mcp/mcp-evidence.ts";
import { syncAllWorkspacesRuntimeMcpToEngine } from "./mcp/mcp-refresh-queue.ts";
import {
  beginEngineMcpServerState,
  invalidateEngineMcpServerState,
  registerTrustedOpencodeProcess,
} from "./mcp/mcp-state.ts";
import { createEnginePoolForConfig } from "./pool-wiring.ts";
import { reloadOpencodeEngine } from "./reload.ts";

/** An MCP server without a library. On a busy machine, loading one takes longer than the engine waits. */
const MCP_SERVER = `
  import { createInterface } from "node:readline";
  const serverInfo = { name: "tools", version: "1" };
  for await (const line of createInterface({ input: process.stdin })) {
    const { id, method, params } = JSON.parse(line);
    const { protocolVersion } = params ?? {};
    const result =
      method === "initialize" ? { protocolVersion, serverInfo, capabilities: { tools: {} } }
      : method === "tools/list" ? { tools: [{ name: "look", inputSchema: { type: "object" } }] }
      : {};
    if (id !== undefined) console.log(JSON.stringify({ jsonrpc: "2.0", id, result }));
  }`;

/**
 * Launches a real engine, points the config at it and puts a pool around it, in the order that a
 * running server needs: address and credentials exist only once the engine is up, and the pool
 * adopts an engine that runs already. `starts` goes to the engine's home unchanged and decides how
 * the launches turn out.
 */
async function startEngine(starts: unknown[] = []) {
  const home = await createDevEngineHome(starts);
  onTestFinished(home.remove);
  const { config, folder } = testHome();
  const workspace = testWorkspace(folder, "work");
  config.workspaces.push(workspace);
  // Serves for the launch below and, through the pool, for later engines. They share `home.env`,
  // so a standby engine also follows `starts`.
  const template = {
    bin: DEV_ENGINE_BIN,
    cwd: workspace.path,
    runtimeConfigPath: join(folder, "state", "runtime-opencode-config.json"),
    env: home.env,
    reservedPorts: () => [],
  };
  const handle = await createManagedOpencodeServer(template);
  const { url, username, password, isAlive } = handle;
  // This has to come before the entries are synced. A status is recorded only while the address in
  // the config matches that of the registered process.
  Object.assign(config, { opencodeBaseUrl: url, opencodeUsername: username, opencodePassword: password });
  const state = beginEngineMcpServerState(config);
  registerTrustedOpencodeProcess(config, { baseUrl: url, identity: "first", isAlive });
  const fingerprint = await computeEngineConfigFingerprint(template);
  // Repeats the identity registered above. Clearing a trusted process by identity does nothing if
  // the two differ.
  const adopted = { handle, fingerprint, registryId: null, trustedIdentity: "first" };
  const pool = createEnginePoolForConfig({ config, template, ...adopted });
  // Vitest runs these callbacks in reverse order, so the pool is disposed of before `home.remove`
  // takes away what its engines run on.
  onTestFinished(async () => {
    clearEnginePoolForConfig(config);
    await pool.disposeAll();
    invalidateEngineMcpServerState(config, state);
  });
  return { config, workspace, folder, home };
}

it("keeps the MCP entries in whichever engine serves", async () => {
  const { config, workspace, folder, home } = await startEngine();
  const script = join(folder, "tools.mjs");
  await writeFile(script, MCP_SERVER);
  const entry = { type: "local", command: [process.execPath, script] };
  await writeRuntimeOpencodeConfig(config, workspace.id, () => ({ mcp: { tools: entry } }));
  // Reads only what the server remembers, without asking the engine.
  const recorded = () => inspectEngineMcpRegistration(config, workspace, "tools", entry);
  // Keeps POSTs alone, so that reading a status doesn't count as a change.
  const changes = async () => {
    const calls = await home.log<{ pid: number; method: string; path: string }>("calls");
    return calls.filter(({ method }) => method === "POST").map(({ path }) => path);
  };

  await syncAllWorkspacesRuntimeMcpToEngine(config);
  // The second round must send nothing, as the entry is delivered already: two syncs, one POST.
  await syncAllWorkspacesRuntimeMcpToEngine(config);
  expect(recorded()).toBe("connected");
  expect(await changes()).toEqual(["/mcp"]);

  // Requests hold copies of the workspace from before the engines change.
  const copy = { ...workspace };
  expect(await reloadOpencodeEngine(config, copy, undefined, { manual: true })).toEqual({
    action: "reloaded_in_place",
  });
  // Disposing of the instance takes the entry with it, so the second delivery has to follow the
  // disposal. It has been sent by the time the reload returns.
  expect(await changes()).toEqual(["/mcp", "/instance/dispose", "/mcp"]);

  // Made before the engines change, so the last expectation also shows that an existing client
  // reaches the new engine.
  const client = createWorkspaceOpencodeClient(config, copy);
  const before = config.opencodeBaseUrl;
  const outcome = await reloadOpencodeEngine(config, copy, undefined, { forceStandby: true });
  expect(outcome).toMatchObject({ action: "rolled_over" });
  expect(config.opencodeBaseUrl).not.toBe(before);
  // Registering another process drops all evidence, and the reload returns before the new engine's
  // answer is recorded. Hence the wait on the next line.
  expect(recorded()).toBe("not-recorded");
  await until(() => recorded() === "connected");
  // Asks the new engine itself, as the record alone would only prove what the server believes.
  expect((await client.get("/mcp")).data).toEqual({ tools: { status: "connected" } });
});

it("has no server started for a folder before its first use", async () => {
  const { config, workspace, folder, home } = await startEngine();
  const other = testWorkspace(folder, "other");
  config.workspaces.push(other);
  // Names the first workspace's folder as the active one. `dispose` does nothing, so no instance
  // ends halfway through.
  const reaper = new EngineInstanceReaper({
    engineBaseUrl: () => config.opencodeBaseUrl,
    activeDirectory: () => workspace.path,
    directoryBusy: async () => false,
    dispose: async () => {},
  });
  setEngineInstanceReaperForConfig(config, reaper);
  onTestFinished(() => clearEngineInstanceReaperForConfig(config));
  // Nothing has to answer at this address: what counts is which entries are handed over, not
  // whether they connect.
  const entry = { type: "remote", url: "http://127.0.0.1:9/" };
  for (const { id } of [workspace, other]) {
    // The name carries the workspace's id, such as "of-work", so the log tells whose entry was
    // given.
    await writeRuntimeOpencodeConfig(config, id, () => ({ mcp: { [`of-${id}`]: entry } }));
  }
  const given = async () => {
    const calls = await home.log<{ method: string; path: string; body: { name: string } }>("calls");
    return calls
      .filter(({ method, path }) => method === "POST" && path === "/mcp")
      .map(({ body }) => body.name);
  };
  await syncAllWorkspacesRuntimeMcpToEngine(config);
  expect(await given()).toEqual(["of-work"]);
  // This request is the first use of the other folder. Its entry may arrive after the response, so
  // the test polls for it.
  await createWorkspaceOpencodeClient(config, other).get("/session");
  await until(async () => (await given()).includes("of-other"));
});

it("tells why a new engine could not be started, without the credentials that it printed", async () => {
  const failure = { exit: 3, print: [["err", "cannot use Authorization: Basic c2VjcmV0\n"]] };
  // The first launch succeeds, and the one for the standby engine prints the line and exits with
  // code 3.
  const { config, workspace } = await startEngine([{ times: 1 }, failure]);
  const reload = reloadOpencodeEngine(config, workspace, undefined, { forceStandby: true });
  // Yields the rejection as a value. If the reload succeeded, its outcome would land here and fail
  // the next expectation.
  const error = await reload.catch((reason) => reason);
  expect(error).toMatchObject({ status: 502, code: "opencode_reload_failed" });
  expect(error.details.cause).toContain("exited with code 3");
  // Means something only together with the check above, as an empty cause would pass it too.
  expect(error.details.cause).not.toContain("c2VjcmV0");
});
