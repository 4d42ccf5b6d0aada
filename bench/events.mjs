// How fast one event of an engine reaches a hundred clients, and how much memory a 200 MB answer takes on its way.
// By hand: node bench/events.mjs
import { once } from "node:events";
import { mkdtemp, rm, symlink } from "node:fs/promises";
import { get } from "node:http";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { pathToFileURL } from "node:url";
import { build } from "esbuild";

const CLIENTS = 100;
const EVENTS = 50;
const MEGABYTES = 200;

const root = resolve(import.meta.dirname, "..");
const folder = await mkdtemp(join(tmpdir(), "events-"));
try {
  // The engine and the proxy come from a test fixture in TypeScript, so load() bundles it into the
  // temporary folder first.
  const { FakeEngine, startProxyServer } = await load("apps/server/engine/proxy/proxy.fixture.ts");
  const engine = await FakeEngine.start();
  const server = await startProxyServer(engine, { pooled: true });
  await measureEvents(engine, server);
  await measureLargeAnswer(engine, server);
  await server.stop();
} finally {
  await rm(folder, { recursive: true });
}

async function load(path) {
  const outfile = join(folder, "fixture.mjs");
  // The bundle leaves libsql as an import, which Node resolves from the bundle's own place. This
  // link lets it find the packages from the temporary folder.
  await symlink(join(root, "node_modules"), join(folder, "node_modules"));
  // An ES module has no require of its own, so bundled CommonJS code that calls it gets one from
  // this banner.
  const makeRequire =
    'import { createRequire } from "node:module"; const require = createRequire(import.meta.url);';
  await build({
    entryPoints: [join(root, path)],
    outfile,
    bundle: true,
    platform: "node",
    format: "esm",
    target: "node20",
    mainFields: ["module", "main"],
    external: ["libsql"],
    banner: { js: makeRequire },
    logLevel: "error",
  });
  return import(pathToFileURL(outfile).href);
}

async function open(server, path) {
  const headers = { authorization: "Bearer client" };
  // Without an agent, each call opens a connection of its own, so a hundred streams are a hundred
  // sockets.
  const request = get(`${server.url}/workspace/a/opencode${path}`, { agent: false, headers });
  const [response] = await once(request, "response");
  return response;
}

async function measureEvents(engine, server) {
  let arrived = 0;
  // Stands in until the first round. Each round puts the resolver of its own promise here, so that
  // the listeners are attached only once.
  let allArrived = (_value) => {};
  const streams = await Promise.all(Array.from({ length: CLIENTS }, () => open(server, "/event")));
  for (const stream of streams) {
    stream.on("data", () => {
      arrived += 1;
      // Counts pieces of data, not events, so a round relies on each client getting its event in
      // one piece.
      if (arrived === CLIENTS) allArrived();
    });
  }
  const times = [];
  for (let n = 0; n < EVENTS; n += 1) {
    // The count and the resolver must be renewed before the event goes out, or arrivals would
    // count for the round before.
    arrived = 0;
    const all = new Promise((done) => {
      allArrived = done;
    });
    const start = performance.now();
    engine.emit(n);
    await all;
    times.push(performance.now() - start);
    await sleep(5);
  }
  for (const stream of streams) stream.destroy();
  times.sort((a, b) => a - b);
  // Of 50 sorted times, index 25 is the upper of the two middle ones and index 49 the slowest.
  const [median, worst] = [times[EVENTS / 2], times[EVENTS - 1]].map((time) => time.toFixed(1));
  console.log(`one event to ${CLIENTS} clients: median ${median} ms, at most ${worst} ms`);
}

/** Engine, server and client share this process, so that the figure holds for all three. */
async function measureLargeAnswer(engine, server) {
  const chunk = Buffer.alloc(1024 * 1024, "x");
  engine.on.set("/large", async (_request, response) => {
    response.writeHead(200);
    // Waiting for "drain" keeps the sender from holding the whole 200 MB in its own buffer, which
    // would count as memory of the way.
    for (let n = 0; n < MEGABYTES; n += 1) if (!response.write(chunk)) await once(response, "drain");
    response.end();
  });
  const before = process.memoryUsage.rss();
  const start = performance.now();
  // The peak begins at the level before the request, so the printed growth can't be negative. It
  // is sampled at each piece that arrives.
  let [received, peak] = [0, before];
  for await (const piece of await open(server, "/large")) {
    received += piece.length;
    peak = Math.max(peak, process.memoryUsage.rss());
  }
  // An answer cut short would look fast and small, so its figures are dropped with an error.
  if (received !== MEGABYTES * chunk.length) throw new Error(`Only ${received} bytes arrived`);
  const seconds = ((performance.now() - start) / 1000).toFixed(2);
  console.log(
    `an answer of ${MEGABYTES} MB: ${seconds} s, ${Math.round((peak - before) / 2 ** 20)} MB more memory`,
  );
}
