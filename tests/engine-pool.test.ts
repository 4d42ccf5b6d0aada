// The pool with real engine processes: two of them while one finishes its work, and a new one for a dead one.
import { mkdir, mkdtemp, realpath, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { loopbackFetch } from "@tidewell/base/transports.ts";
import { afterEach, beforeEach, expect, it, onTestFinished, vi } from "vitest";
import { resolveServerConfig } from "../apps/server/core/config.ts";
import { noteInstance } from "../apps/server/engine/calls/instances.ts";
import { readEngineRequest } from "../apps/server/engine/calls/path.ts";
import { createManagedOpencodeServer } from "../apps/server/engine/process/launcher.ts";
import { EnginePool } from "../apps/server/engine/process/pool/engine-pool.ts";
import { computeEngineConfigFingerprint } from "../apps/server/engine/process/pool/fingerprint.ts";
import type { EngineConnection } from "../apps/server/engine/process/pool/types.ts";
import { buildEngineAuthProbeHeader } from "../apps/server/engine/process/registry.ts";
import { isAlive, readEngines } from "./support/program.ts";

beforeEach(() => {
  // The pool looks every 50 milliseconds whether a draining engine is done, so that the polls in
  // these tests don't run out of time.
  vi.stubEnv("TIDEWELL_ENGINE_DRAIN_POLL_MS", "50");
});
afterEach(() => {
  vi.unstubAllEnvs();
});

async function temporaryFolder(): Promise<string> {
  // The system's temporary folder can itself be a link, as on macOS. The real path keeps the
  // folder equal to what a process reports as its own.
  const folder = await realpath(await mkdtemp(join(tmpdir(), "engine-pool-")));
  // Such callbacks run in reverse order. The pool's disposal is registered after the folders, so
  // the engines have ended before their folders are removed.
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  return folder;
}

async function startPool() {
  const folder = await temporaryFolder();
  const engineHome = await temporaryFolder();
  const config = await resolveServerConfig({
    configPath: join(engineHome, "server.json"),
    workspaces: [folder],
  });
  // This file makes the engines log their starts.
  await writeFile(join(engineHome, "start.json"), "[]");
  const template = {
    bin: resolve("tools/dev-engine/opencode"),
    cwd: join(engineHome, "start"),
    runtimeConfigPath: join(engineHome, "runtime.json"),
    env: { DEV_ENGINE_DIR: engineHome },
    // Refers to `pool`, which is declared further down. This works because the function isn't
    // called before the pool exists; calling it earlier would throw.
    reservedPorts: () => pool.connections().map(({ baseUrl }) => Number(new URL(baseUrl).port)),
  };
  await writeFile(template.runtimeConfigPath, "{}");
  await mkdir(template.cwd);
  const [workspace] = config.workspaces;
  if (!workspace) throw new Error("The server has no workspace");

  // Talks to one given engine directly, past the pool's routing. The status isn't checked, so a
  // caller that cares about it has to look at the body.
  const ask = async (
    { baseUrl, username, password }: EngineConnection,
    method: string,
    path: string,
    body?: unknown,
  ) => {
    const url = new URL(path, baseUrl);
    url.searchParams.set("directory", folder);
    const headers = {
      authorization: buildEngineAuthProbeHeader(username, password),
      "content-type": "application/json",
    };
    const response = await loopbackFetch(url, {
      method,
      headers,
      body: body ? JSON.stringify(body) : null,
    });
    const text = await response.text();
    // Some answers have no body, and `JSON.parse` throws on an empty text, so these become
    // undefined.
    return text ? JSON.parse(text) : undefined;
  };
  // Relies on the pool listing its primary first. The first test relies on the same order when it
  // takes the primary and the draining engine apart.
  const primary = () => {
    const [connection] = pool.connections();
    if (!connection) throw new Error("There is no primary");
    return connection;
  };

  // The type is written out because `template` refers to `pool` and `pool` is made from
  // `template`. TypeScript can't infer a type around such a circle.
  const pool: EnginePool = new EnginePool({
    config,
    template,
    hooks: {
      writeRuntimeConfigFile: async () => {},
      // An engine counts as busy as soon as its status lists any session. This decides whether a
      // change needs a second engine beside the first.
      engineBusy: async () => Object.keys(await ask(primary(), "GET", "/session/status")).length > 0,
      reloadInPlace: () => ask(primary(), "POST", "/instance/dispose"),
      postRefreshSync: async () => {},
      registerTrusted: () => {},
      clearTrusted: () => {},
    },
  });
  onTestFinished(() => pool.disposeAll());
  // The first engine is started outside the pool and then handed over, together with a fingerprint
  // of the very template that it was started from.
  const handle = await createManagedOpencodeServer(template);
  const fingerprint = await computeEngineConfigFingerprint(template);
  pool.adoptPrimary({ handle, fingerprint, registryId: null, trustedIdentity: null });

  /** Sends a request as the server's proxy does. */
  const request = async (method: string, path: string, body?: unknown) => {
    // The pool may have no target for a request, for example one that belongs to no running turn.
    // It then goes to the primary.
    const target = pool.routeRequest(readEngineRequest(method, path))?.target ?? primary();
    noteInstance(target.baseUrl, workspace.path);
    try {
      const answer = await ask(target, method, path, body);
      pool.reportRequestSuccess(target.baseUrl);
      return answer;
    } catch (error) {
      // The pool learns of a dead engine through these reports, which the second test counts. The
      // error is thrown again so that the caller sees the request fail too.
      pool.reportRequestFailure(target.baseUrl, error, workspace);
      throw error;
    }
  };
  return {
    pool,
    cwd: template.cwd,
    engineHome,
    request,
    reload: () => pool.requestRollover({ reason: "test", workspace, manual: true }),
    /** Starts a session with a turn that lasts until it is aborted. */
    startTurn: async (): Promise<string> => {
      const { id } = await request("POST", "/session", {});
      await request("POST", `/session/${id}/prompt_async`, {
        parts: [{ type: "text", text: "/slow 600000" }],
      });
      // The prompt is accepted before the turn shows up as running. Returning earlier would let a
      // reload find an idle engine. The id is wrapped in an array so that it's taken as one key
      // and not as a path.
      await expect.poll(() => request("GET", "/session/status")).toHaveProperty([id]);
      return id;
    },
    /** The process ids of all engines that ever ran. */
    starts: async () => (await readEngines(engineHome)).map(({ pid }) => pid),
    pids: () => pool.snapshot().generations.map(({ role, pid }) => [role, pid]),
  };
}

it("finishes a running turn on the old engine while everything new goes to the next", async () => {
  const { pool, request, reload, startTurn, starts, pids } = await startPool();
  const running = await startTurn();
  // The one running turn keeps the old engine alive as draining, while a second engine becomes the
  // primary.
  expect(await reload()).toMatchObject({ action: "rolled_over", drainingSessions: 1 });
  const [oldPid = 0, newPid = 0] = await starts();
  expect(pids()).toEqual([
    ["draining", oldPid],
    ["primary", newPid],
  ]);

  const [primary, draining] = pool.connections();
  const targetOf = (method: string, path: string) =>
    pool.routeRequest(readEngineRequest(method, path))?.target;
  // A further prompt has to reach the engine that runs the turn. Reading the messages doesn't
  // depend on that engine, so it goes to the primary.
  expect(targetOf("POST", `/session/${running}/prompt_async`)).toEqual(draining);
  expect(targetOf("GET", `/session/${running}/message`)).toEqual(primary);
  const recent = await startTurn();
  // The status comes from the primary alone, which knows the session just started and not the one
  // that is still running on the draining engine.
  expect(Object.keys(await request("GET", "/session/status"))).toEqual([recent]);

  // Both engines are busy: the next change has to wait.
  expect(await reload()).toEqual({ action: "coalesced" });
  expect(await starts()).toHaveLength(2);

  // The abort ends the last turn of the draining engine. That one can leave, which makes room for
  // the change that was waiting, and a third engine starts.
  await request("POST", `/session/${running}/abort`);
  await expect.poll(() => starts()).toHaveLength(3);
  expect(isAlive(oldPid)).toBe(false);
  // The turn ran on an engine that is dead by now. Its messages are still readable elsewhere,
  // since the engines share one home folder.
  const messages = await request("GET", `/session/${running}/message`);
  expect(messages.at(-1).info.error.name).toBe("MessageAbortedError");

  await request("POST", `/session/${recent}/abort`);
  // The second engine has been draining since the third took over. Once its turn is aborted it
  // leaves as well, and just the primary remains.
  await expect.poll(() => pids()).toHaveLength(1);
  await expect.poll(() => isAlive(newPid)).toBe(false);
});

it("replaces an engine that was killed, at the third request that fails, although its folder has gone", async () => {
  const { pool, cwd, request, starts, pids } = await startPool();
  // A process can't be started in a folder that doesn't exist. The replacement must cope with
  // that, while the engine already running isn't affected.
  await rm(cwd, { recursive: true });
  const { id } = await request("POST", "/session", { title: "kept" });
  const [pid = 0] = await starts();
  process.kill(pid, "SIGKILL");
  // The count is checked ahead of each request: after none, one and two failures there is still a
  // single start. The replacement comes with the third failure.
  for (let n = 0; n < 3; n += 1) {
    expect(await starts()).toHaveLength(1);
    await expect(request("GET", "/session/status")).rejects.toThrow();
  }
  // While there is no primary process, the value falls back to the old id. The poll then goes on
  // instead of taking the gap for a new engine.
  await expect.poll(() => pool.primaryProcess()?.pid ?? pid).not.toBe(pid);
  expect(pids()).toEqual([["primary", expect.any(Number)]]);
  // The session was made before the kill, so the new engine must have found it in what the old one
  // had stored.
  expect(await request("GET", `/session/${id}`)).toMatchObject({ title: "kept" });
  expect(await starts()).toHaveLength(2);
});

it("leaves no engine behind when it ends in the middle of a start", async () => {
  const { pool, engineHome, reload, startTurn, starts } = await startPool();
  // A running turn makes the reload start a second engine instead of renewing the first in place.
  await startTurn();
  // The next engine holds back its answer about its health. Its process runs, but the pool can't
  // take it as ready, which keeps the start under way.
  const silent = { hold: [{ path: "/global/health", times: 0 }] };
  await writeFile(join(engineHome, "start.json"), JSON.stringify([silent]));
  // Not awaited: the reload can't end while the new engine is silent. The pool is disposed of in
  // the meantime, and the reload must then report that it was skipped.
  const outcome = reload();
  await expect.poll(() => starts()).toHaveLength(2);
  await pool.disposeAll();
  expect(await outcome).toEqual({ action: "skipped", reason: "disposed" });
  // Covers both processes, the primary and the one that never became ready.
  expect((await starts()).filter(isAlive)).toEqual([]);
});
