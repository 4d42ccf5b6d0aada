// Tests the second generation's engine when its server is killed, with the built program and real processes.
import { mkdir, readFile, writeFile } from "node:fs/promises";
import { join, resolve } from "node:path";
import { expect, test } from "vitest";
import { startEmbeddedProgram } from "./support/embedded-program.ts";
import { isAlive, readEngines, startProgram } from "./support/program.ts";
import { call, temporaryFolder } from "./support/server.ts";
import { until } from "./support/until.ts";

test("three killed servers leave no engine, and the task of the first one goes on", async () => {
  // Collects the engines of all four servers, so that the last check can show that one of them
  // alone is alive.
  const pids = new Set<number>();
  const server = await startEmbeddedProgram({
    env: {
      TIDEWELL_ENGINE_V2_PREVIEW: "chat",
      TIDEWELL_OPENCODE2_BIN: resolve("tools/dev-engine/opencode2"),
    },
  });
  const serving = async (): Promise<number> => {
    const status = `${server.url}/experimental/engine-v2-preview/status`;
    const pid: number = await until(async () => (await call(status, "GET")).body.pid);
    pids.add(pid);
    return pid;
  };

  const first = await serving();
  const created = await server.request(0, "POST", "/opencode2/api/session", {});
  const session = `/opencode2/api/session/${created.body.data.id}`;
  // The turn must still be running when the server is killed, hence the long duration.
  expect((await server.request(0, "POST", `${session}/prompt`, { text: "/slow 60000" })).status).toBe(200);
  // Without this wait the kill could come before the task is written down, and the next server
  // would have nothing to go on with.
  await server.taskIsRecorded();
  await server.kill("SIGKILL");
  // SIGKILL leaves the server no time to end its engine. This makes sure that there is a left
  // engine for the next start to deal with.
  expect(isAlive(first)).toBe(true);

  await server.start();
  const second = await serving();
  expect(isAlive(first)).toBe(false);
  // The test sends no further prompt, so this text can only come from the program taking up the
  // task of the first server.
  await until(async () => {
    const messages = await server.request(0, "GET", `${session}/message`);
    return JSON.stringify(messages.body).includes("Continue the interrupted task");
  });
  await server.kill("SIGKILL");

  // Kill this server while its engine is starting.
  const engineHome = join(server.home, "opencode-v2/state/dev-engine");
  await mkdir(engineHome, { recursive: true });
  await writeFile(join(engineHome, "start.json"), JSON.stringify([{ print: [], times: 1 }]));
  await server.start();
  // The status can't be asked here, as this engine is not to get as far as serving. Its pid comes
  // from the engine's own records instead.
  const third = await until(async () => {
    const [engine] = await readEngines(engineHome);
    return engine?.pid;
  });
  pids.add(third);
  await server.kill("SIGKILL");
  // The third server ended the second engine before its own was ready, and its own outlives it in
  // turn.
  expect([isAlive(second), isAlive(third)]).toEqual([false, true]);

  await server.start();
  const last = await serving();
  expect([...pids].filter(isAlive)).toEqual([last]);
  const registry = JSON.parse(await readFile(join(server.home, "engine-instances.json"), "utf8"));
  // Engines that were ended must also leave the registry, or entries would pile up with each
  // killed server.
  expect(registry.entries).toHaveLength(1);
  // Unlike SIGKILL, this signal lets the server end its engine before it exits.
  await server.kill("SIGTERM");
  expect(isAlive(last)).toBe(false);
});

test("what runs in a workspace ends when that is removed, and nothing elsewhere", async () => {
  const home = await temporaryFolder();
  const folders = ["one", "two"].map((name) => join(home, name));
  for (const folder of folders) await mkdir(folder);
  const { call, ids } = await startProgram({
    home,
    args: folders.flatMap((folder) => ["--workspace", folder]),
    env: {
      TIDEWELL_ENGINE_V2_PREVIEW: "chat",
      TIDEWELL_OPENCODE2_BIN: resolve("tools/dev-engine/opencode2"),
    },
  });
  const preview = "/experimental/engine-v2-preview/status";
  await until("the engine serves", async () => (await call("GET", preview)).body.pid);
  // Starts one session with a running and a waiting prompt, and returns functions that look at
  // that session later.
  const begin = async (id: string) => {
    const sessions = `/workspace/${id}/opencode2/api/session`;
    const session = `${sessions}/${(await call("POST", sessions, { body: {} })).body.data.id}`;
    // The second prompt waits for the end of the first.
    for (const text of ["/slow 60000", "/slow 50000"])
      expect((await call("POST", `${session}/prompt`, { body: { text } })).status).toBe(200);
    const isRunning = async () =>
      Object.keys((await call("GET", `${sessions}/active`)).body.data).length === 1;
    const outcome = async () => (await call("GET", session)).body.data.outcome;
    return { isRunning, outcome };
  };
  const [removed, kept] = await Promise.all(ids.map(begin));
  expect([await removed?.isRunning(), await kept?.isRunning()]).toEqual([true, true]);

  expect((await call("DELETE", `/workspaces/${ids[0]}`, { as: "host" })).status).toBe(200);
  // The session is asked for under the id of the removed workspace, so the folder has to be added
  // again, which must give it the same id.
  await call("POST", "/workspaces/local", { as: "host", body: { folderPath: folders[0] } });
  // No active session also means that the waiting prompt didn't begin when the first one was cut
  // off.
  await until("its turns have ended", async () => !(await removed?.isRunning()));
  expect([await removed?.outcome(), await kept?.isRunning()]).toEqual(["interrupted", true]);
});
