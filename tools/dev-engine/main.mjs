// The development engine's process: arguments, start and signals. It stands in for the real engine in tests;
// `tests/engine-contract` checks that both behave alike. It calls no model, and all its answers are scripted.
import { existsSync, readFileSync } from "node:fs";
import { homedir } from "node:os";
import { dirname, isAbsolute, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { parseArgs } from "node:util";

/** Reports the version of the engine among the dependencies. */
const { optionalDependencies } = JSON.parse(
  readFileSync(new URL("../../package.json", import.meta.url), "utf8"),
);
const GENERATIONS = {
  1: { name: "opencode", version: optionalDependencies["opencode-linux-x64-baseline"], module: "./v1.mjs" },
  2: { name: "opencode2", version: "2.2.6", module: "./v2.mjs" },
};
const FORCED_EXIT_MS = 800;
const LOOPBACK_HOSTS = ["127.0.0.1", "localhost", "::1"];

export async function main(generation) {
  const { name, version } = GENERATIONS[generation];
  const argv = process.argv.slice(2);
  if (argv.join() === "--version") return console.log(version);
  // The engine goes on running when the program that started it is gone.
  process.stdout.on("error", () => {});
  process.stderr.on("error", () => {});
  const options = readArguments(argv);
  const credentials = readCredentials(generation, process.env);
  if (!options) fail(`usage: ${name} serve [--hostname <host>] [--port <n>] [--cors <origin>]`, 2);
  if (!credentials && !LOOPBACK_HOSTS.includes(options.hostname)) fail("Other hosts need credentials", 2);
  await serve(generation, options, credentials);
}

async function serve(generation, { hostname, port, cors }, credentials) {
  const { name, version, module } = GENERATIONS[generation];
  const home = homeFolder(process.env);
  const modules = ["./control.mjs", "./http.mjs", "./store.mjs", "./agent.mjs", module];
  const loaded = await Promise.all(modules.map((path) => import(path)));
  const { openControl, createListener, EventStreams, Store, Agent, createGeneration } = Object.assign(
    {},
    ...loaded,
  );

  const control = openControl(home, generation, (text) => fail(text, 2));
  const start = control?.start ?? {};
  /** @type {(signal: string) => unknown} */
  let stop = endAtOnce;
  for (const signal of ["SIGTERM", "SIGINT"]) {
    process.on(signal, () => {
      control?.log("signals", { signal });
      if (signal !== "SIGTERM" || !start.ignoreSigterm) void stop(signal);
    });
  }
  if (start.exit !== undefined) {
    control.logProcess(null);
    await Promise.all(await announce(start, ""));
    process.exit(start.exit);
  }

  const store = new Store(home);
  const streams = new EventStreams();
  const { routes, scope, hooks } = createGeneration({ store, streams, env: process.env, version });
  const agent = new Agent({ store, streams, ...hooks });
  const engine = { agent, streams };
  const server = createListener({ routes: routes(agent), scope, credentials, cors, control, engine });
  server.once("error", (error) => {
    control?.logProcess(null);
    fail(generation === 1 ? "Error: Unexpected error\n\nServeError" : error.message, 1);
  });
  server.listen(port, hostname, async () => {
    const url = `http://${hostname}:${server.address().port}`;
    if (generation === 2) stop = () => shutDown(server, agent);
    control?.logProcess(server.address().port);
    while (start.waitsFor && !existsSync(join(home, start.waitsFor))) await sleep(10);
    await announce(start, url, `${name} server listening on ${url}\n`);
  });
}

/**
 * Prints one line when the engine is ready, unless the control file wants other output. Returns the unfinished writes.
 */
async function announce({ delayMs = 0, print }, url, line = "") {
  await sleep(delayMs);
  const writes = [];
  for (const [stream, text, repeat = 1] of print ?? [["out", line]]) {
    const output = text.replaceAll("{url}", url).repeat(repeat);
    writes.push(new Promise((resolve) => process[`std${stream}`].write(output, resolve)));
    if (print) await sleep(20);
  }
  return writes;
}

/** Ends as the first generation does: stores nothing, and ends no child process. */
function endAtOnce(signal) {
  process.removeAllListeners(signal);
  process.kill(process.pid, signal);
}

async function shutDown(server, agent) {
  setTimeout(() => process.exit(0), FORCED_EXIT_MS);
  server.close();
  await agent.disposeAll();
  // In the next turn of the event loop, so that the answers to ended turns are still sent.
  setImmediate(() => process.exit(0));
}

/** @returns {any} the options' values */
function readArguments(args) {
  const options = /** @type {const} */ ({
    hostname: { type: "string", default: "127.0.0.1" },
    port: { type: "string", default: "0" },
    cors: { type: "string" },
  });
  try {
    const { values, positionals } = parseArgs({ args, allowPositionals: true, options });
    const port = /^\d{1,5}$/.test(String(values.port)) ? Number(values.port) : Number.NaN;
    return positionals.join(" ") === "serve" && port < 65536 ? { ...values, port } : undefined;
  } catch {
    return undefined;
  }
}

function readCredentials(generation, env) {
  if (generation === 2) return env.OPENCODE_PASSWORD && `opencode:${env.OPENCODE_PASSWORD}`;
  const { OPENCODE_SERVER_USERNAME: username = "", OPENCODE_SERVER_PASSWORD: password = "" } = env;
  return username || password ? `${username}:${password}` : undefined;
}

function homeFolder(env) {
  if (env.DEV_ENGINE_DIR) return env.DEV_ENGINE_DIR;
  if (env.OPENCODE_DB && isAbsolute(env.OPENCODE_DB)) return join(dirname(env.OPENCODE_DB), "dev-engine");
  return join(env.XDG_DATA_HOME || join(homedir(), ".local", "share"), "opencode", "dev-engine");
}

function fail(text, code) {
  process.stderr.write(`${text}\n`);
  process.exit(code);
}
