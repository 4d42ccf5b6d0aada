// A small read through the server's engine proxy, compared with @fastify/http-proxy on the same upstream.
// By hand, after "npm run build": npm install --no-save fastify @fastify/http-proxy
//                                 node bench/proxied-read.mjs [seconds per run]
import { fork } from "node:child_process";
import { once } from "node:events";
import { mkdir, mkdtemp, rm } from "node:fs/promises";
import { createServer } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { getRequest, measureLoad } from "./load.mjs";

const SECONDS = Number(process.argv[2] ?? 3);
const ROUNDS = 3;
/** As a value, so that the type check does not follow it. */
const BUILT = "../dist/index.js";

/**
 * What a forked copy of this file can be. The key is the first argument and the rest go to the
 * method. Each role sends its port once it listens, which is what start() waits for.
 */
const ROLES = {
  async upstream() {
    // Built once, so that the upstream does the same little work for each request. The text is
    // plain ASCII, so its length in characters is also its length in bytes.
    const body = JSON.stringify({
      agents: Array.from({ length: 10 }, (_, index) => ({ name: `agent ${index}` })),
    });
    const server = createServer((_request, response) => {
      response
        .writeHead(200, { "Content-Type": "application/json", "Content-Length": body.length })
        .end(body);
    });
    // While one proxy is measured, the other's connections to the upstream lie idle for a second
    // of warming up and the run itself. They should still be open at its next turn.
    server.keepAliveTimeout = 60_000;
    server.listen(0, "127.0.0.1", () => process.send?.(portOf(server)));
  },
  async fastify(upstream) {
    // Imported within the role, so that the other processes neither load these packages nor count
    // their memory.
    const packages = ["fastify", "@fastify/http-proxy"].map((name) => import(name));
    const [{ default: fastify }, { default: proxy }] = await Promise.all(packages);
    const app = fastify();
    app.register(proxy, { upstream });
    await app.listen({ port: 0, host: "127.0.0.1" });
    process.send?.(portOf(app.server));
  },
  async tidewell(upstream, home) {
    const { resolveServerConfig, startServer } = await import(BUILT);
    const config = await resolveServerConfig({
      configPath: join(home, "server.json"),
      workspaces: [join(home, "work")],
      port: 0,
      token: "benchmark",
      logRequests: false,
      opencodeBaseUrl: upstream,
    });
    process.send?.((await startServer(config)).port);
  },
};

const [role, ...args] = process.argv.slice(2);
// process.send exists only in a process started with a message channel. By hand, the first
// argument is a number of seconds such as 5, which is no role, so the comparison runs.
if (process.send && role in ROLES) await ROLES[role](...args);
else await compare();

async function compare() {
  const home = await mkdtemp(join(tmpdir(), "proxied-read-"));
  await mkdir(join(home, "work"));
  const upstream = await start("upstream");
  const url = `http://127.0.0.1:${upstream.port}`;
  // The entries are awaited in order. Both proxies need the upstream's address, so the upstream
  // has to be listening already.
  const servers = { fastify: await start("fastify", url), tidewell: await start("tidewell", url, home) };
  // The upstream gives the same answer on any path, so one request serves for both proxies.
  const request = getRequest("/opencode/agent", { Authorization: "Bearer benchmark" });
  const best = {};
  try {
    for (let round = 0; round < ROUNDS; round++) {
      for (const [name, { port }] of Object.entries(servers)) {
        const result = await measureLoad(port, request, SECONDS);
        // Keeps the whole result of the fastest run, so the percentile printed belongs to that run
        // and need not be the lowest one seen.
        if (!best[name] || result.rate > best[name].rate) best[name] = result;
      }
    }
  } finally {
    // The children listen until they are killed, and their open channels would keep this process
    // from ending. They go before the home that one of them uses.
    for (const { child } of [upstream, ...Object.values(servers)]) child.kill();
    await rm(home, { recursive: true, force: true });
  }
  for (const [name, { rate, p99 }] of Object.entries(best)) {
    console.log(`${name.padEnd(10)} ${Math.round(rate)} requests/s, 99th percentile ${p99.toFixed(1)} ms`);
  }
  console.log(`ratio      ${(best.tidewell.rate / best.fastify.rate).toFixed(2)}`);
}

function portOf(server) {
  return server.address().port;
}

async function start(...command) {
  // The rest of the environment is passed on as it is, the same for all roles.
  const env = { ...process.env, TIDEWELL_ENGINE_V2_PREVIEW: "off" };
  const child = fork(import.meta.filename, command, { env });
  const [port] = await once(child, "message");
  return { child, port };
}
