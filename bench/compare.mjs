// What the server costs, against what people would take in its place: a read through its engine proxy, the first word
// of an answer, a large folder. On a busy machine the processor times tell more than the others.
// By hand, after "npm run build": npm install --no-save fastify @fastify/http-proxy
//                                 node bench/compare.mjs [rounds]
import { execFile, fork } from "node:child_process";
import { once } from "node:events";
import { mkdir, mkdtemp, rm, writeFile } from "node:fs/promises";
import { Agent, createServer, request as httpRequest } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { getRequest, measureLoad } from "./load.mjs";
import { startProgram } from "./program.mjs";

const ROUNDS = Number(process.argv[2] ?? 7);
const FILES = 100_000;
const FOLDERS = 100;
/** As a value, so that the type check does not follow it. */
const BUILT = "../dist/index.js";

/** Each in a process of its own. */
const ROLES = {
  async upstream() {
    const body = JSON.stringify({
      agents: Array.from({ length: 10 }, (_, index) => ({ name: `agent ${index}` })),
    });
    const headers = { "Content-Type": "application/json", "Content-Length": body.length };
    const server = createServer((_request, response) => response.writeHead(200, headers).end(body));
    server.keepAliveTimeout = 60_000;
    return listen(server);
  },
  "node:http"(upstream) {
    const agent = new Agent({ keepAlive: true });
    const server = createServer((incoming, outgoing) => {
      const { url = "/", method, headers } = incoming;
      const forwarded = httpRequest(new URL(url, upstream), { agent, method, headers }, (answer) => {
        outgoing.writeHead(answer.statusCode ?? 502, answer.headers);
        answer.pipe(outgoing);
      });
      incoming.pipe(forwarded);
    });
    return listen(server);
  },
  async "@fastify/http-proxy"(upstream) {
    const packages = ["fastify", "@fastify/http-proxy"].map((name) => import(name));
    const [{ default: fastify }, { default: proxy }] = await Promise.all(packages);
    const app = fastify();
    app.register(proxy, { upstream });
    await app.listen({ port: 0, host: "127.0.0.1" });
    return app.server.address().port;
  },
  async tidewell(upstream, home) {
    const { resolveServerConfig, startServer } = await import(BUILT);
    const config = await resolveServerConfig({
      configPath: join(home, "server.json"),
      workspaces: [join(home, "work")],
      port: 0,
      token: "benchmark-client-token",
      logRequests: false,
      opencodeBaseUrl: upstream,
    });
    return (await startServer(config)).port;
  },
};

const [role, ...args] = process.argv.slice(2);
if (process.send && role in ROLES) {
  process.on("disconnect", () => process.exit());
  process.on("message", () => {
    const { user, system } = process.cpuUsage();
    process.send?.(user + system);
  });
  process.send(await ROLES[role](...args));
} else {
  const folder = await mkdtemp(join(tmpdir(), "compare-"));
  try {
    await compareProxiedReads(folder);
    await compareFirstWords();
    await compareLargeFolder(folder);
  } finally {
    await rm(folder, { recursive: true, force: true });
  }
}

async function compareProxiedReads(folder) {
  await mkdir(join(folder, "work"));
  const upstream = await start("upstream");
  const url = `http://127.0.0.1:${upstream.port}`;
  const names = Object.keys(ROLES).slice(1);
  const servers = [];
  const request = getRequest("/opencode/agent", { Authorization: "Bearer benchmark-client-token" });
  try {
    for (const name of names) servers.push({ name, results: [], ...(await start(name, url, folder)) });
    for (let round = 0; round < ROUNDS; round++) {
      for (const { port, results, processorTime } of servers) {
        results.push(await measureLoad(port, request, 1, processorTime));
      }
    }
  } finally {
    for (const { child } of [upstream, ...servers]) child.kill();
  }
  const own = servers.at(-1);
  console.log("a proxied read");
  for (const { name, results } of servers) {
    const [rate, cost, p99] = ["rate", "cost", "p99"].map((key) => median(results.map((one) => one[key])));
    const figures = `${Math.round(rate)} a second, 99th percentile ${p99.toFixed(1)} ms, ${Math.round(cost)} µs of processor time`;
    console.log(`  ${name.padEnd(20)} ${figures}`);
  }
  for (const { name, results } of servers.slice(0, -1)) {
    // Round by round: what else the machine does then weighs on both.
    const ratio = (of) => median(results.map((other, round) => of(own.results[round], other))).toFixed(2);
    const [more, cheaper] = [ratio((a, b) => a.rate / b.rate), ratio((a, b) => b.cost / a.cost)];
    console.log(
      `  against ${name}: ${more} times as many a second, ${cheaper} times as many for the same work`,
    );
  }
}

/** From the prompt to the first piece of the answer in the event stream. */
async function compareFirstWords() {
  const program = await startProgram();
  try {
    const engine = await program.engine();
    const directory = { directory: program.folders[0] };
    const ways = {
      "the engine alone": (path, init) =>
        fetch(`${engine.url}${path}?${new URLSearchParams(directory)}`, {
          ...init,
          headers: { ...init.headers, authorization: engine.authorization },
        }),
      tidewell: (path, { method, body, signal }) =>
        program.request(method, `/workspace/${program.ids[0]}/opencode${path}`, {
          body: body && JSON.parse(body),
          signal,
        }),
    };
    /** @type {Record<string, number[]>} */
    const times = Object.fromEntries(Object.keys(ways).map((name) => [name, []]));
    for (let round = 0; round < ROUNDS * 3; round++) {
      for (const [name, send] of Object.entries(ways)) times[name].push(await firstWord(send));
    }
    const [alone, own] = Object.values(times).map(median);
    console.log(
      `the first word of an answer: ${own.toFixed(1)} ms, from the engine alone ${alone.toFixed(1)} ms, ratio ${(own / alone).toFixed(2)}`,
    );
  } finally {
    await program.stop();
  }
}

async function firstWord(send) {
  const leaving = new AbortController();
  const post = (path, body) =>
    send(path, {
      method: "POST",
      headers: { "content-type": "application/json" },
      body: JSON.stringify(body),
    });
  const { id } = await (await post("/session", {})).json();
  const events = await send("/event", { method: "GET", signal: leaving.signal });
  const begin = performance.now();
  const prompted = post(`/session/${id}/prompt_async`, { parts: [{ type: "text", text: "Hello" }] });
  let time = 0;
  for await (const { type, properties } of eventsOf(events)) {
    if (properties?.sessionID !== id) continue;
    if (type === "message.part") time ||= performance.now() - begin;
    // The next one shall have the engine for itself.
    if (type === "session.status" && properties.status.type === "idle") break;
  }
  leaving.abort();
  await prompted;
  return time;
}

async function* eventsOf(response) {
  let text = "";
  for await (const piece of response.body.pipeThrough(new TextDecoderStream())) {
    const frames = `${text}${piece}`.split("\n\n");
    text = frames.pop() ?? "";
    for (const frame of frames) if (frame.startsWith("data: ")) yield JSON.parse(frame.slice(6));
  }
}

async function compareLargeFolder(scratch) {
  const folder = join(scratch, "large");
  const names = Array.from({ length: FILES / FOLDERS }, (_, index) => `file-${index}.txt`);
  for (let index = 0; index < FOLDERS; index++) {
    const below = join(folder, `folder-${index}`);
    await mkdir(below, { recursive: true });
    await Promise.all(names.map((name) => writeFile(join(below, name), "")));
  }
  const empty = join(scratch, "empty");
  await mkdir(empty);
  const program = await startProgram();
  try {
    const open = (folderPath) =>
      program.call("POST", "/workspaces/local", { as: "host", body: { folderPath } });
    const openings = [await timed(() => open(empty)), await timed(() => open(folder))];
    const { items } = await program.call("GET", "/workspaces");
    const { id } = items.find(({ path }) => path.endsWith("/large"));
    const rounds = [];
    for (let round = 0; round < ROUNDS; round++) {
      const found = await timed(() =>
        promisify(execFile)("find", [folder, "-printf", "%P %s %T@\n"], { maxBuffer: 2 ** 30 }),
      );
      const shown = await timed(() => list(program, id, 1));
      rounds.push({ found, shown, listed: await timed(() => list(program, id, FILES)) });
    }
    const [found, shown, listed] = ["found", "shown", "listed"].map((key) =>
      median(rounds.map((one) => one[key])),
    );
    const [small, large] = openings.map((time) => time.toFixed(0));
    console.log(`a folder of ${FILES} files: opened in ${large} ms, an empty one in ${small} ms`);
    for (const [what, time] of Object.entries({ "the first page of": shown, all: listed })) {
      console.log(`  ${what} its files: ${time.toFixed(0)} ms, ${(time / found).toFixed(2)} times a "find"`);
    }
  } finally {
    await program.stop();
  }
}

/** Page by page, as a file browser does, until there are so many. */
async function list({ call }, id, wanted) {
  const { session } = await call("POST", `/workspace/${id}/files/sessions`, { body: {} });
  let [count, after] = [0, ""];
  do {
    const query = new URLSearchParams({ limit: "10000", includeDirs: "false", after });
    const page = await call("GET", `/files/sessions/${session.id}/catalog/snapshot?${query}`);
    count += page.items.length;
    after = page.nextAfter;
  } while (after && count < wanted);
  if (count < wanted) throw new Error(`Only ${count} files were listed`);
}

async function timed(work) {
  const begin = performance.now();
  await work();
  return performance.now() - begin;
}

function median(values) {
  return values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)];
}

async function listen(server) {
  await once(server.listen(0, "127.0.0.1"), "listening");
  return server.address().port;
}

async function start(...command) {
  const env = { ...process.env, TIDEWELL_ENGINE_V2_PREVIEW: "off" };
  const child = fork(import.meta.filename, command, { env });
  const [port] = await Promise.race([once(child, "message"), once(child, "exit")]);
  if (child.exitCode !== null) throw new Error(`${command[0]} did not start`);
  const processorTime = async () => {
    child.send("processor time");
    return (await once(child, "message"))[0];
  };
  return { child, port, processorTime };
}
