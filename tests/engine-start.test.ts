// Tests a server that has no workspace, and so no engine, when it starts.
import { mkdir } from "node:fs/promises";
import { join } from "node:path";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { startEmbeddedServer } from "../apps/server/embedded.ts";
import { createDevEngineHome, DEV_ENGINE_BIN } from "../apps/server/engine/process/dev-engine.fixture.ts";
import { setCredentialDelivery } from "../apps/server/engine/sync/credential-delivery.ts";
import { isAlive } from "./support/program.ts";
import { call, SERVER_OPTIONS, temporaryFolder } from "./support/server.ts";
import { until } from "./support/until.ts";

afterEach(() => vi.unstubAllEnvs());

async function startServer(engineStarts: unknown[], opencodeBin = DEV_ENGINE_BIN) {
  const home = await temporaryFolder();
  const engineHome = await createDevEngineHome(engineStarts);
  onTestFinished(engineHome.remove);
  vi.stubEnv("DEV_ENGINE_DIR", engineHome.path);
  // Without this, the server would wait between two launches, and the test with a failed first
  // launch would wait with it.
  vi.stubEnv("TIDEWELL_ENGINE_MIN_SPAWN_INTERVAL_MS", "0");
  const server = await startEmbeddedServer({
    configPath: join(home, "server.json"),
    workspaces: [],
    ...SERVER_OPTIONS,
    manageOpencode: true,
    opencodeBin,
  });
  // Registered after the removal of the engine's folder and so run before it, as such callbacks
  // run in reverse order.
  onTestFinished(() => server.stop());
  return {
    server,
    engines: async () => (await engineHome.log<{ pid: number }>("processes")).map(({ pid }) => pid),
    async addWorkspace(name: string) {
      const folderPath = join(home, name);
      await mkdir(folderPath);
      const options = { as: "host", body: { folderPath } };
      return (await call(`${server.url}/workspaces/local`, "POST", options)).body.activeId as string;
    },
  };
}

test("the engine follows the first workspace, once, is tried again, and has its credentials before it serves", async () => {
  // The first launch exits with code 1. The second has no such rule and succeeds, which is why two
  // processes are expected at the end.
  const { server, engines, addWorkspace } = await startServer([{ times: 1, exit: 1 }]);
  const health = async () => (await call(`${server.url}/health`, "GET")).status;
  // A server without an engine is healthy: it has no workspace yet that would need one.
  expect([await health(), server.managedOpencode]).toEqual([200, null]);
  let deliver = () => {};
  // Delivery hangs until the test calls `deliver`. This opens a gap between the engine being up
  // and its credentials being there, in which the server can be questioned.
  const delivered = vi.fn(
    () =>
      new Promise<void>((resolve) => {
        deliver = resolve;
      }),
  );
  setCredentialDelivery(server.config, delivered);

  // Both workspaces are added at once, so each could trigger a launch of its own. The final count
  // shows that they share one.
  const ids = await Promise.all(["a", "b"].map(addWorkspace));
  const session = () => call(`${server.url}/workspace/${ids[0]}/opencode/session`, "POST", { body: {} });
  expect((await session()).status).toBe(503);
  await until(() => delivered.mock.calls.length === 1);
  // Delivery has begun, but isn't finished. The session must still get 503, or a turn could start
  // without credentials, while the server's own health stays good.
  expect([await health(), (await session()).status]).toEqual([200, 503]);
  deliver();
  await until(async () => (await session()).status === 200);
  expect([server.managedOpencode?.isAlive(), server.managedOpencodePool()?.generations.length]).toEqual([
    true,
    1,
  ]);
  // One process is the launch that failed and one is the engine that serves. A launch for each
  // workspace would have made it more.
  expect(await engines()).toHaveLength(2);
});

test("clients hear why an engine that follows a workspace can't be started", async () => {
  const { server, addWorkspace } = await startServer([], "/nowhere/opencode");
  const id = await addWorkspace("a");
  const session = async () => (await call(`${server.url}/workspace/${id}/opencode/session`, "GET")).body;
  // The launch fails some time after the workspace was added, so earlier answers may differ. The
  // wait ends at the code that tells the cause.
  await until(async () => (await session()).code === "engine_start_failed");
  expect((await session()).message).toMatch(/^The engine \/nowhere\/opencode isn't there/);
});

test("a stop ends a launch that is under way", async () => {
  // This engine prints nothing when it starts, so the launch stays unfinished when the stop
  // arrives.
  const { server, engines, addWorkspace } = await startServer([{ print: [] }]);
  await addWorkspace("a");
  // Waits until the process has logged itself. A stop before that would prove nothing, as there
  // might be no process to end.
  const pid = await until(async () => (await engines())[0]);
  await server.stop();
  expect(isAlive(pid)).toBe(false);
});
