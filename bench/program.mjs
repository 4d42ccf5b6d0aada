// Runs the built server with an engine, in a process and a home of its own. For comparisons run by hand.
import { fork } from "node:child_process";
import { once } from "node:events";
import { mkdir, mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { pathToFileURL } from "node:url";
import { ENGINE_ENV } from "./engine.mjs";
import { memoryInUse } from "./growth.mjs";

const ROOT = resolve(import.meta.dirname, "..");
const TOKENS = { client: "benchmark-client-token", host: "benchmark-host-token" };

/**
 * Starts the server as the desktop app does. `workspaces` is the number of workspaces, `headers` are added to every
 * request, and `prepare` fills the home and the workspaces' folders.
 */
export async function startProgram({
  workspaces = 1,
  headers = {},
  prepare = async (..._places) => {},
} = {}) {
  const home = await mkdtemp(join(tmpdir(), "tidewell-bench-"));
  const folders = Array.from({ length: workspaces }, (_, index) => join(home, `work-${index}`));
  for (const folder of folders) await mkdir(folder);
  await prepare(home, folders);
  const start = performance.now();
  const child = fork(import.meta.filename, [home, ...folders], {
    env: {
      PATH: process.env.PATH,
      HOME: home,
      TMPDIR: home,
      TIDEWELL_ENGINE_V2_PREVIEW: "off",
      TIDEWELL_GLOBAL_ENGINE_CONFIG: "1",
      ...ENGINE_ENV,
    },
    execArgv: ["--expose-gc"],
    stdio: ["ignore", "ignore", "inherit", "ipc"],
  });
  const stop = async () => {
    if (child.exitCode === null && child.signalCode === null) {
      child.send("stop");
      await once(child, "exit");
    }
    await rm(home, { recursive: true, force: true });
  };
  const started = await Promise.race([once(child, "message"), once(child, "exit")]);
  const startMs = performance.now() - start;
  const { url, ids } = Object(started[0]);
  if (!url) {
    await stop();
    throw new Error("The server did not start");
  }

  /**
   * @param {string} method
   * @param {string} path
   * @param {{ body?: unknown, as?: string, signal?: AbortSignal }} [options] `as` is a token, or the name of one
   */
  const request = (method, path, { body, as = "client", signal } = {}) =>
    fetch(url + path, {
      method,
      signal,
      headers: {
        ...headers,
        authorization: `Bearer ${as === "host" ? TOKENS.client : (TOKENS[as] ?? as)}`,
        ...(as === "host" && { "x-tidewell-host-token": TOKENS.host }),
        ...(body !== undefined && { "content-type": "application/json" }),
      },
      body: body === undefined ? undefined : JSON.stringify(body),
    });
  return {
    ...{ home, folders, url, ids, pid: Number(child.pid), startMs, request, stop },
    /** Sends a request that must succeed, and returns the JSON value of its answer. */
    async call(method, path, options) {
      const response = await request(method, path, options);
      const text = await response.text();
      if (!response.ok) throw new Error(`${method} ${path}: ${response.status} ${text.slice(0, 300)}`);
      return text ? JSON.parse(text) : undefined;
    },
    /** Returns the engine's own address, for requests that don't go through the server. */
    async engine() {
      const { entries } = JSON.parse(await readFile(join(home, "engine-instances.json"), "utf8"));
      const { url, authProbe } = entries.find(({ role }) => role === "primary");
      return { url, authorization: authProbe };
    },
    /** Collects garbage, and returns how many bytes the server then uses. */
    async memory() {
      child.send("memory");
      return (await once(child, "message"))[0].memory;
    },
  };
}

if (process.send && process.argv[1] === import.meta.filename) await serve(...process.argv.slice(2));

async function serve(home, ...workspaces) {
  const { startEmbeddedServer } = await import(pathToFileURL(join(ROOT, "dist/index.js")).href);
  const server = await startEmbeddedServer({
    configPath: join(home, "server.json"),
    workspaces,
    port: 0,
    token: TOKENS.client,
    hostToken: TOKENS.host,
    approvalMode: "auto",
    logRequests: false,
    manageOpencode: true,
    opencodeBin: process.env.TIDEWELL_OPENCODE_BIN,
    resumeInterruptedTasks: true,
  });
  const stop = () => server.stop().then(() => process.exit(0));
  process.on("disconnect", stop);
  process.on("message", async (message) => {
    if (message === "stop") return stop();
    process.send?.({ memory: await memoryInUse() });
  });
  process.send?.({ url: server.url, ids: server.config.workspaces.map(({ id }) => id) });
}
