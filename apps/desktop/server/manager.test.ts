/*
 * Drives the runtime manager from outside: it starts a real embedded server in this process, with
 * a development engine as a child process, and checks the results over HTTP, in the engine's own
 * records and in the process table. `setUp` points the environment at a temporary home before it
 * creates a manager, so the server, the engine and the test's own lookups share the same folders.
 * Tests that need a second run create another manager on that home after disposing of the first.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { mkdir, readdir, readFile, rename, writeFile } from "node:fs/promises";
import { createServer } from "node:net";
import { join } from "node:path";
import { processAlive } from "@tidewell/base/process-alive.ts";
import { resolveServerConfig } from "@tidewell/server/core/config.ts";
import { readEngineRegistry, registerEngineInstance } from "@tidewell/server/engine/process/registry.ts";
import { EnvService } from "@tidewell/server/platform/store/env-store.ts";
import { expect, it, onTestFinished, vi } from "vitest";
import { startEmbeddedProgram } from "../../../tests/support/embedded-program.ts";
import { call, temporaryFolder, until } from "../../../tests/support/server.ts";
import { DEV_ENGINE_BIN } from "../../server/engine/process/dev-engine.fixture.ts";
import { TRUSTS_ALL } from "../workspaces/folder-consent.fixture.ts";
import { createRuntimeManager } from "./manager.ts";

/** Makes a profile with folders of its own. `starts` says how its engines behave. */
async function setUp(starts: unknown[] = [], env: Record<string, string> = {}, consent = TRUSTS_ALL) {
  // A fresh home for each call keeps registries, tokens and workspace lists of one test out of
  // another.
  const home = await temporaryFolder();
  vi.spyOn(console, "log").mockImplementation(() => {});
  // `env` is spread last, so a test can replace any of these values. Port 0 lets the system pick a
  // free port.
  for (const [name, value] of Object.entries({
    HOME: home,
    XDG_CONFIG_HOME: join(home, "config"),
    XDG_DATA_HOME: join(home, "data"),
    TIDEWELL_SERVER_LOG_FILE: join(home, "server.log"),
    TIDEWELL_PORT: "0",
    TIDEWELL_LOG_REQUESTS: "0",
    TIDEWELL_ENGINE_V2_PREVIEW: "off",
    TIDEWELL_OPENCODE_BIN: DEV_ENGINE_BIN,
    DEV_ENGINE_DIR: home,
    ...env,
  })) {
    vi.stubEnv(name, value);
  }
  // The script for the engines has to be in place before the first start.
  await writeFile(join(home, "start.json"), JSON.stringify(starts));
  const manager = createRuntimeManager({
    consent,
    userDataPath: join(home, "profile"),
    // These folders are served when a start names no `workspacePaths`. Nothing creates them here.
    listLocalWorkspacePaths: async () => [join(home, "a"), join(home, "b")],
    followFolder: async () => {},
  });
  // Cleans up even if an expectation fails. A test may have disposed of the manager already: a
  // second call returns the same promise.
  onTestFinished(() => manager.dispose().catch(() => {}));
  const engineStarts = async (): Promise<{ pid: number; env: Record<string, string> }[]> => {
    // Before the first engine has started there is no file, which reads as no starts.
    const text = await readFile(join(home, "processes.jsonl"), "utf8").catch(() => "");
    return text
      .split("\n")
      .filter((line) => line !== "")
      .map((line) => JSON.parse(line));
  };
  const engines = async () => (await engineStarts()).map(({ pid }) => pid);
  return { home, manager, engines, engineStarts };
}

it("serves the selected workspace, switches without a new server, and ends with everything it started", async () => {
  // Another program has taken the configured port.
  const taken = createServer().listen(0, "127.0.0.1");
  await once(taken, "listening");
  onTestFinished(() => void taken.close());
  const address = taken.address();
  const port = typeof address === "object" ? address?.port : undefined;
  // The taken port makes the first attempt fail with `EADDRINUSE`, after which the manager tries
  // again with port 0.
  const { home, manager, engines } = await setUp([], { TIDEWELL_PORT: String(port) });
  expect(await manager.tidewellServerInfo()).toMatchObject({
    running: false,
    baseUrl: null,
    clientToken: null,
  });
  const engine = await manager.engineStart(join(home, "a"));
  expect(engine).toMatchObject({ running: true, managedByServer: true, projectDir: join(home, "a") });
  // Kept for the comparison after the switch: the same address, port and tokens show that the
  // server was not replaced.
  const info = await manager.tidewellServerInfo();
  const served = async () => {
    const { baseUrl, ownerToken } = await manager.tidewellServerInfo();
    return (await call(`${baseUrl}/workspaces`, "GET", { as: ownerToken ?? "" })).body.items;
  };
  const workspaces = async () => (await served()).map(({ path }: { path: string }) => path);
  expect(await workspaces()).toEqual([join(home, "a"), join(home, "b")]);

  // A named list takes the place of the default one, so this start asks for `c` and `b`, without
  // `a`.
  const switched = await manager.engineStart(join(home, "c"), { workspacePaths: [join(home, "b")] });
  expect(switched).toMatchObject({ pid: engine.pid, projectDir: join(home, "c") });
  expect(await manager.tidewellServerInfo()).toEqual(info);
  expect((await workspaces())[0]).toBe(join(home, "c"));
  await manager.engineStart(join(home, "b"));
  expect((await workspaces())[0]).toBe(join(home, "b"));

  // A workspace removed at the server must not come back with a restart.
  const { id } = (await served()).find(({ path }: { path: string }) => path === join(home, "c"));
  await call(`${info.baseUrl}/workspaces/${id}`, "DELETE", { as: info.ownerToken ?? "" });
  // Stopping notes the folders served at that moment, and the restart uses these. With `c` deleted
  // they are `b` and `a`.
  const restarted = await manager.engineRestart();
  expect(restarted).toMatchObject({ running: true, projectDir: join(home, "b") });
  expect(restarted.pid).not.toBe(engine.pid);
  expect(await workspaces()).toEqual([join(home, "b"), join(home, "a")]);
  await manager.dispose();
  expect((await engines()).filter(processAlive)).toEqual([]);
  expect(await manager.engineInfo()).toMatchObject({ running: false, pid: null });
  // Disposal aborts the closing signal for good, and a later change checks it before it does
  // anything.
  await expect(manager.engineStart(join(home, "a"))).rejects.toThrow("Velmora is closing.");
});

it("starts without a folder of this computer only for workspaces elsewhere, and opens one later", async () => {
  const { home, manager } = await setUp();
  // Nothing is saved yet, so there is no remote workspace and no server is started.
  expect(await manager.startForRemotes()).toBeUndefined();
  expect(await manager.tidewellServerInfo()).toMatchObject({ running: false });

  const remote = { workspaceType: "remote", baseUrl: "http://127.0.0.1:9", tidewellWorkspaceId: "ws_far" };
  await mkdir(join(home, "config/tidewell"), { recursive: true });
  // The local folder saved here must not be served: the manager takes over only the remote entry.
  const saved = { workspaces: [{ path: join(home, "of another program") }, remote] };
  await writeFile(join(home, "config/tidewell/server.json"), JSON.stringify(saved));
  const servedTypes = async () => {
    const { baseUrl, ownerToken } = await manager.tidewellServerInfo();
    const { items } = (await call(`${baseUrl}/workspaces`, "GET", { as: ownerToken ?? "" })).body;
    return items.map((one: { workspaceType: string }) => one.workspaceType);
  };
  // The server runs, yet the engine's description says `running: false`, as no local folder calls
  // for an engine.
  expect(await manager.startForRemotes()).toMatchObject({ running: false, projectDir: null });
  expect(await servedTypes()).toEqual(["remote"]);
  // The noted list of folders is empty but not undefined, so the restart still brings the server
  // back.
  await manager.engineRestart();
  expect(await servedTypes()).toEqual(["remote"]);
  await mkdir(join(home, "a"));
  const opened = await manager.engineStart(join(home, "a"), { workspacePaths: [] });
  expect(opened).toMatchObject({ projectDir: join(home, "a") });
  expect(await servedTypes()).toEqual(["local", "remote"]);
});

it("serves no folder that the person does not want opened", async () => {
  const mayOpen = async (path: string) => !path.endsWith("b");
  // Refuses `b` and allows `a`, by the last letter of the path.
  const { home, manager } = await setUp([], {}, { ...TRUSTS_ALL, mayOpen });
  // The refusal comes before the change is queued, so no server has been started at this point.
  await expect(manager.engineStart(join(home, "b"))).rejects.toThrow("was not opened");
  await manager.engineStart(join(home, "a"));
  const { baseUrl, ownerToken } = await manager.tidewellServerInfo();
  const { items } = (await call(`${baseUrl}/workspaces`, "GET", { as: ownerToken ?? "" })).body;
  expect(items[0]).toMatchObject({ path: join(home, "a") });
});

it("takes nothing over from the last run that is gone: the page's token, a renamed folder", async () => {
  const { home, manager } = await setUp();
  const listTokens = async (running: typeof manager, as: string) =>
    call(`${(await running.tidewellServerInfo()).baseUrl}/tokens`, "GET", { as });
  await manager.engineStart(join(home, "a"));
  const { ownerToken: first } = await manager.tidewellServerInfo();
  expect((await listTokens(manager, first ?? "")).status).toBe(200);
  await manager.dispose();

  // Stands for the next launch of the app: a new manager on the same profile and environment.
  const startAgain = () => {
    const again = createRuntimeManager({
      consent: TRUSTS_ALL,
      userDataPath: join(home, "profile"),
      listLocalWorkspacePaths: async () => [join(home, "a")],
      followFolder: async () => {},
    });
    onTestFinished(() => again.dispose().catch(() => {}));
    return again;
  };
  const next = startAgain();
  await next.engineStart(join(home, "a"));
  // The token of the first run was valid a moment ago. The new run must have revoked it.
  expect((await listTokens(next, first ?? "")).status).toBe(401);
  const { ownerToken } = await next.tidewellServerInfo();
  // A count of one shows that the desktop app's tokens do not pile up from run to run.
  expect((await listTokens(next, ownerToken ?? "")).body.items).toHaveLength(1);

  // A folder that the person has renamed must not be made again.
  await rename(join(home, "a"), join(home, "renamed"));
  await expect(next.engineStart(join(home, "a"))).rejects.toMatchObject({ code: "workspace_inaccessible" });
  await next.dispose();
  const last = startAgain();
  vi.spyOn(console, "warn").mockImplementation(() => {});
  // Start with `b` alone, then name `a` as a further folder. This takes the path of a running
  // server, which must not create the missing folder either.
  await last.engineStart(join(home, "b"), { workspacePaths: [] });
  await last.engineStart(join(home, "b"), { workspacePaths: [join(home, "a")] });
  expect(await readdir(home)).not.toContain("a");
  // Once the folder is forgotten, a start treats `a` as new and may create it.
  await last.forgetFolder(join(home, "a"));
  await last.engineStart(join(home, "a"));
  expect(await readdir(home)).toContain("a");
});

it("restarts for the other folders when the active one is gone", async () => {
  const { home, manager } = await setUp();
  const [gone, other] = [join(home, "a"), join(home, "b")];
  await manager.engineStart(gone, { workspacePaths: [other] });
  await rename(gone, join(home, "renamed"));
  vi.spyOn(console, "error").mockImplementation(() => {});
  // A restart skips the preparation of the chosen folder that a start does. With it, the missing
  // folder would make the whole restart fail.
  expect(await manager.engineRestart()).toMatchObject({ running: true });
  const { baseUrl, ownerToken } = await manager.tidewellServerInfo();
  const { items } = (await call(`${baseUrl}/workspaces`, "GET", { as: ownerToken ?? "" })).body;
  // The missing folder stays in the list, still first.
  expect(items).toMatchObject([{ path: gone }, { path: other }]);
  expect(await readdir(home)).not.toContain("a");
});

it("gives the engine the variables that the user has stored, as they are at its start", async () => {
  const { home, manager, engineStarts } = await setUp();
  const env = new EnvService();
  await env.upsertMany([
    { key: "SOME_SERVICE_KEY", value: "first" },
    { key: "TIDEWELL_API_KEY", value: "internal" },
  ]);
  await manager.engineStart(join(home, "a"));
  // The running engine keeps the variables it was launched with, so the new value shows only after
  // the restart.
  await env.upsertMany([{ key: "SOME_SERVICE_KEY", value: "second" }]);
  await manager.engineRestart();
  const given = (await engineStarts()).map((start) => start.env);
  // Matching against an array also checks its length: there were exactly two launches, in this
  // order.
  expect(given).toMatchObject([{ SOME_SERVICE_KEY: "first" }, { SOME_SERVICE_KEY: "second" }]);
  // `toMatchObject` ignores additional properties, so the absence of the internal variable needs a
  // check of its own.
  for (const variables of given) expect(variables).not.toHaveProperty("TIDEWELL_API_KEY");
});

it("is idle after a failed start, and works at the next", async () => {
  const { home, manager } = await setUp([{ times: 1, exit: 3 }]);
  const file = join(home, "file");
  await writeFile(file, "");
  // Preparing the folder fails before any engine is launched, so the scripted engine failure is
  // still left for the next start. The code and path survive because `engineStart` passes on an
  // error whose message needs no rewording.
  await expect(manager.engineStart(file)).rejects.toMatchObject({
    code: "workspace_inaccessible",
    workspacePath: file,
    message: expect.stringContaining("a file stands where a folder should be"),
  });
  await expect(manager.engineStart(join(home, "a"))).rejects.toThrow();
  // The manager records a runtime only after the server has started and issued a token, so a
  // failure leaves it idle.
  expect(await manager.engineInfo()).toMatchObject({ running: false });
  expect(await manager.tidewellServerInfo()).toMatchObject({ running: false });
  // A `TypeError` without a cause stands for a broken version.
  vi.spyOn(EnvService, "readForInjection").mockRejectedValueOnce(
    new TypeError("pool.adopt is not a function"),
  );
  // The expected text runs on into the error's own message, which must not be lost behind the
  // general words.
  await expect(manager.engineStart(join(home, "a"))).rejects.toThrow(
    "server has a fault and can't start: pool",
  );
  // The mocked rejection applied once, so this start reads the stored variables again.
  expect(await manager.engineStart(join(home, "a"))).toMatchObject({ running: true });
});

it("cuts a start short when the app quits", async () => {
  const { home, manager, engines } = await setUp([{ print: [] }]);
  const start = manager.engineStart(join(home, "a"));
  // Attach a handler at once: the start rejects while the test still waits for the disposal, and
  // would otherwise count as an unhandled rejection.
  start.catch(() => {});
  // Wait until the engine's process exists. Otherwise the test could pass without one to clean up.
  await until(async () => (await engines()).length > 0);
  // The stop queues behind the unfinished start, so this returns only because the closing signal
  // ends that start.
  await manager.dispose();
  await expect(start).rejects.toThrow();
  expect((await engines()).filter(processAlive)).toEqual([]);
});

it("kills the engines that it has started, and no other process, when told to", async () => {
  const { home, manager, engines } = await setUp([{ ignoreSigterm: true }]);
  await manager.engineStart(join(home, "a"));
  const stranger = spawn(process.execPath, ["-e", "setInterval(() => {}, 1000)"]);
  onTestFinished(() => void stranger.kill("SIGKILL"));
  const config = await resolveServerConfig({ workspaces: [] });
  const [record] = await readEngineRegistry(config);
  if (!record || !stranger.pid) throw new Error("Nothing is recorded");
  // Imitates a process id that the system has given to another program: the record names this
  // process as owner, but the command line at that id is not an engine's.
  await registerEngineInstance(config, { ...record, id: "reused", pid: stranger.pid, bin: "opencode" });
  // Kills the engines but leaves the server to `dispose`, which follows.
  await manager.forceStop();
  await manager.dispose();
  expect((await engines()).filter(processAlive)).toEqual([]);
  // No signal has ended the stranger. The next line is needed too, as a process that exits by
  // itself also has a null `signalCode`.
  expect(stranger.signalCode).toBeNull();
  expect(processAlive(stranger.pid)).toBe(true);
});

it("goes on with the task of a run that was killed, after it has ended that run's engine", async () => {
  const killed = await startEmbeddedProgram();
  const session = await killed.request(0, "POST", "/opencode/session", {});
  const parts = [{ type: "text", text: "/slow 60000" }];
  await killed.request(0, "POST", `/opencode/session/${session.body.id}/prompt_async`, { parts });
  // Kill only after the task is on record, or the next run would have nothing to continue.
  await killed.taskIsRecorded();
  // `SIGKILL` leaves the program no chance to stop its engine, which therefore outlives it.
  await killed.kill("SIGKILL");
  // Points the new manager at the killed program's configuration and engine folder, so it finds
  // the same workspaces and tasks.
  const { manager } = await setUp([], {
    TIDEWELL_SERVER_CONFIG: join(killed.home, "server.json"),
    DEV_ENGINE_DIR: join(killed.home, "engine"),
  });
  // The one engine left over is ended here. The manager remembers that and tells the next server
  // it starts.
  expect(await manager.prepareFreshRuntime()).toEqual({ reaped: 1 });
  expect((await killed.engines()).filter(processAlive)).toEqual([]);
  await manager.engineStart(join(killed.home, "work-0"));
  const texts = async () => (await killed.engineLog("calls")).map(({ body }) => body?.parts?.[0]?.text ?? "");
  // The continuation is sent some time after the start, so poll the engine's log of calls for it.
  await until(async () => (await texts()).some((text) => text.startsWith("Continue the interrupted task")));
});
