/*
 * Runs the reap against real processes and a real registry file in a temporary folder. Each test
 * starts engines, records them with an owner that is dead or alive, and then compares the
 * verdicts, the processes and the records that are left. By default a record names an owner that
 * has ended, so its engine counts as an orphan unless the test changes that. A separate table
 * checks the comparison of a process with its record, without starting anything.
 */
import { type ChildProcess, spawn } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, rm, writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeAll, beforeEach, describe, expect, it } from "vitest";
import { testConfig } from "../../platform/model/config.fixture.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { createDevEngineHome, DEV_ENGINE_BIN, type DevEngineHome } from "./dev-engine.fixture.ts";
import { createManagedOpencodeServer, type ManagedEngineHandle } from "./launcher.ts";
import { matchesEngineRecord, reapOrphanEngineInstances } from "./orphans.ts";
import { testRecord } from "./registry.fixture.ts";
import {
  buildEngineAuthProbeHeader,
  type EngineRegistryRecord,
  engineRegistryFilePath,
  readEngineRegistry,
  registerEngineInstance,
} from "./registry.ts";

describe.skipIf(process.platform === "win32")("the reap at start-up", () => {
  let home: DevEngineHome;
  let folder: string;
  let config: ServerConfig;
  let gonePid: number;
  let engines: ManagedEngineHandle[];
  let children: ChildProcess[];

  beforeAll(async () => {
    const gone = spawn(process.execPath, ["-e", ""]);
    // Wait for the exit, so that the process id belongs to nothing when the tests use it as that
    // of a dead server.
    await once(gone, "exit");
    gonePid = gone.pid ?? 0;
  });
  beforeEach(async () => {
    home = await createDevEngineHome();
    folder = await mkdtemp(join(tmpdir(), "orphans-"));
    config = testConfig({ configPath: join(folder, "server.json") });
    engines = [];
    children = [];
  });
  afterEach(async () => {
    // Kill without asking, as a failed test can leave these processes running, and they would
    // outlive the test run.
    for (const child of children) child.kill("SIGKILL");
    await Promise.all(engines.map((engine) => engine.close()));
    await rm(folder, { recursive: true, force: true });
    await home.remove();
  });

  async function startEngine(): Promise<ManagedEngineHandle & { pid: number }> {
    const engine = await createManagedOpencodeServer({ bin: DEV_ENGINE_BIN, env: home.env });
    engines.push(engine);
    return { ...engine, pid: engine.pid ?? 0 };
  }

  // Registers an engine as if a server that is gone had started it. The id contains the process
  // id, so records of different processes stand side by side; `values` overrides any field.
  async function record(
    engine: { url: string; username: string; password: string; pid: number },
    values: Partial<EngineRegistryRecord> = {},
  ): Promise<EngineRegistryRecord> {
    const entry = testRecord({
      id: `engine-${engine.pid}`,
      pid: engine.pid,
      port: Number(new URL(engine.url).port),
      url: engine.url,
      ownerPid: gonePid,
      authProbe: buildEngineAuthProbeHeader(engine.username, engine.password),
      bin: DEV_ENGINE_BIN,
      ...values,
    });
    await registerEngineInstance(config, entry);
    return entry;
  }

  it("ends an engine that outlived its killed server, and spares one whose server lives", async () => {
    // Run the server as a process of its own, which can be killed without a chance to clean up.
    const script = `
      const { spawn } = require("node:child_process");
      const engine = spawn(process.argv[1], ["serve", "--hostname", "127.0.0.1", "--port", "0", "--cors", "*"]);
      engine.stdout.on("data", (text) => console.log(JSON.stringify({ pid: engine.pid, text: String(text) })));
    `;
    // The script passes no environment of its own to `spawn`, so the engine inherits these
    // credentials from its owner. The record below has to carry the same ones, or the engine would
    // refuse the probe.
    const credentials = { OPENCODE_SERVER_USERNAME: "user", OPENCODE_SERVER_PASSWORD: "password" };
    const owner = spawn(process.execPath, ["-e", script, DEV_ENGINE_BIN], {
      env: { ...process.env, ...home.env, ...credentials },
      stdio: ["ignore", "pipe", "inherit"],
    });
    children.push(owner);
    const [line] = await once(owner.stdout, "data");
    const { pid, text }: { pid: number; text: string } = JSON.parse(String(line));
    const url = /http:\S+/.exec(text)?.[0] ?? "";
    // SIGKILL can't be handled, so the owner has no chance to end its engine. Wait for its exit,
    // or the reap could still find a living server.
    owner.kill("SIGKILL");
    await once(owner, "exit");

    const living = await startEngine();
    const spared = await record(living, { ownerPid: process.pid });
    await record({ url, username: "user", password: "password", pid }, { ownerPid: owner.pid ?? 0 });

    const messages: string[] = [];
    const logger = { log: (_level: string, message: string) => void messages.push(message) };
    expect(await reapOrphanEngineInstances(config, { logger })).toEqual({
      killed: [pid],
      spared: [living.pid],
      dropped: [],
    });
    await expect(fetch(url)).rejects.toThrow();
    expect(messages).toEqual([`Reaped orphaned managed OpenCode engine (pid ${pid}).`]);
    expect(living.isAlive()).toBe(true);
    expect(await readEngineRegistry(config)).toEqual([spared]);
  });

  it("finds an engine by its port whose server was killed before it could note the process", async () => {
    const engine = await startEngine();
    // Both process ids are now that of the dead server, and the role is "starting". Only this
    // combination makes the reap search for the process by its command line, with the host and
    // port of the record.
    await record({ ...engine, pid: gonePid }, { role: "starting" });
    expect((await reapOrphanEngineInstances(config)).killed).toEqual([engine.pid]);
    await engine.exited;
    expect(await readEngineRegistry(config)).toEqual([]);
  });

  it("ends an engine of an earlier run that had the same process id, as in a container", async () => {
    const engine = await startEngine();
    const entry = { ...(await record(engine)), id: "earlier", ownerPid: process.pid };
    // Write the file directly instead of registering the entry. The recorded owner then has this
    // process's id, though this process never registered that entry, and the equal id alone must
    // not spare the engine.
    await writeFile(engineRegistryFilePath(config), JSON.stringify({ entries: [entry] }));
    expect((await reapOrphanEngineInstances(config)).killed).toEqual([engine.pid]);
  });

  it("ends an engine that hangs and ignores the request to stop", async () => {
    await home.remove();
    home = await createDevEngineHome([{ ignoreSigterm: true }]);
    const engine = await startEngine();
    // Nothing is expected to answer at this address, so the probe can't identify the engine and
    // its command line has to do. As it also ignores SIGTERM, it ends only by the SIGKILL that
    // follows after 100 ms.
    await record(engine, { url: "http://127.0.0.1:1" });
    const result = await reapOrphanEngineInstances(config, { killWaitMs: 100 });
    expect(result.killed).toEqual([engine.pid]);
    await expect(fetch(engine.url)).rejects.toThrow();
  });

  it("leaves alone what it cannot prove to be its own, and forgets it", async () => {
    const engine = await startEngine();
    const stranger = spawn(process.execPath, ["-e", "setInterval(() => {}, 1000)"]);
    children.push(stranger);
    // The three records fail at different steps: the engine refuses these credentials, the next
    // process doesn't look like an engine, and the last one no longer runs.
    await record(engine, { authProbe: "Basic b3RoZXI6b3RoZXI=" });
    await record({ ...engine, pid: stranger.pid ?? 0 });
    await record({ ...engine, pid: gonePid });
    expect(await reapOrphanEngineInstances(config)).toEqual({
      killed: [],
      spared: [],
      dropped: [engine.pid, stranger.pid, gonePid],
    });
    expect(engine.isAlive()).toBe(true);
    // Both values are null only as long as the process has neither exited nor been ended by a
    // signal.
    expect(stranger.exitCode ?? stranger.signalCode).toBeNull();
    expect(await readEngineRegistry(config)).toEqual([]);
  });

  it("keeps what other servers wrote while it looked", async () => {
    const engine = await startEngine();
    const spared = await record(engine, { id: "spared", ownerPid: process.pid });
    const added = testRecord({ id: "added" });
    const changed: EngineRegistryRecord = { ...spared, role: "draining" };
    // Answers the probe of the "judged" record, and so runs after the reap has read the registry
    // but before it removes anything. The changes made here would be lost if the reap wrote back
    // the list it had read. The 401 then makes the record one to drop.
    const port = createServer(async (_request, response) => {
      await registerEngineInstance(config, changed);
      await registerEngineInstance(config, added);
      response.writeHead(401).end();
    });
    port.listen(0, "127.0.0.1");
    await once(port, "listening");
    const address = port.address();
    if (address === null || typeof address === "string") throw new Error("No port");
    await record(engine, { id: "judged", url: `http://127.0.0.1:${address.port}` });

    const { dropped } = await reapOrphanEngineInstances(config);
    port.close();
    // Close kept connections too, as the client may hold one open after the answer.
    port.closeAllConnections();
    expect(dropped).toEqual([engine.pid]);
    expect(await readEngineRegistry(config)).toEqual([changed, added]);
  });
});

describe("a process looks like the recorded engine", () => {
  // The name has to begin a path component and end it, so "my-opencode" and a folder called
  // "opencode" don't match. The third row matches by the file name of `bin` instead. The last one
  // looks right, but was created 30,001 ms after the recorded start, one more than allowed.
  it.each<[boolean, string, string, number | null]>([
    [true, "node", "/usr/bin/node /opt/opencode serve --port 1", null],
    [true, "opencode.exe", '"C:\\Apps\\OpenCode.exe" serve', 1_000_000],
    [true, "engine", "/opt/engine", null],
    [false, "node", "node /srv/my-opencode serve", null],
    [false, "node", "node /home/me/opencode/notes.js", null],
    [false, "opencode.exe", "C:\\Apps\\opencode.exe serve", 1_030_001],
  ])("%s: %s, %s, created at %s", (matches, name, commandLine, createdAtMs) => {
    const record = { bin: " /apps/engine ", startedAt: 1_000_000 };
    expect(matchesEngineRecord({ name, commandLine, createdAtMs }, record)).toBe(matches);
  });
});
