// How many small JSON answers per second the server's listener gives, beside a bare node:http server.
// By hand: node bench/json-route.mjs [seconds per run]
import { fork } from "node:child_process";
import { once } from "node:events";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build } from "esbuild";
import { getRequest, measureLoad } from "./load.mjs";

const SECONDS = Number(process.argv[2] ?? 3);
const ROUNDS = 3;

/**
 * Source text of the programs to compare. Each becomes a process of its own, listens on a free
 * port and sends that port to this process as its only message.
 */
const SERVERS = {
  "node:http": `
    import { createServer } from "node:http";
    const server = createServer((_request, response) => {
      const body = JSON.stringify({ ok: true, uptimeMs: Math.round(performance.now()) });
      response.writeHead(200, { "Content-Type": "application/json", "Content-Length": body.length }).end(body);
    });
    server.listen(0, "127.0.0.1", () => process.send(server.address().port));`,
  listener: `
    import { jsonResponse } from "../apps/server/platform/http/http.ts";
    import { serve } from "../apps/server/platform/http/listener.ts";
    const answer = (request) =>
      jsonResponse({ ok: request.headers.has("authorization"), uptimeMs: Math.round(performance.now()) });
    const { port } = await serve({ hostname: "127.0.0.1", port: 0, fetch: answer, idleTimeout: 120 });
    process.send(port);`,
};

/**
 * Both servers get the same bytes. The listener's answer looks at the authorization header, so
 * reading headers is part of its work.
 */
const REQUEST = getRequest("/health", { Authorization: "Bearer benchmark", "User-Agent": "benchmark" });

const folder = await mkdtemp(join(tmpdir(), "json-route-"));
try {
  const best = {};
  for (const name of Object.keys(SERVERS)) await bundle(name);
  for (let round = 0; round < ROUNDS; round++) {
    // The servers take turns within a round, so that a busy spell of the machine doesn't hit just
    // one. The best rate counts, as disturbances mostly slow a run down.
    for (const name of Object.keys(SERVERS)) best[name] = Math.max(best[name] ?? 0, await measure(name));
  }
  for (const [name, rate] of Object.entries(best))
    console.log(`${name.padEnd(10)} ${Math.round(rate)} requests/s`);
  // Above 1, the listener is faster than the bare server; 0.80 means that it gives four fifths of
  // its rate.
  console.log(`ratio      ${(best.listener / best["node:http"]).toFixed(2)}`);
} finally {
  await rm(folder, { recursive: true });
}

function programPath(name) {
  // Keeps the colon out of the file name: "node:http" becomes "node-http.mjs".
  return join(folder, `${name.replace(":", "-")}.mjs`);
}

async function bundle(name) {
  // The source comes from a string, so resolveDir tells esbuild where its relative imports begin:
  // in this folder, not in the temporary one.
  await build({
    stdin: { contents: SERVERS[name], resolveDir: import.meta.dirname, loader: "ts" },
    outfile: programPath(name),
    bundle: true,
    platform: "node",
    format: "esm",
    target: "node20",
  });
}

async function measure(name) {
  // In a process of its own, the server doesn't share an event loop with the load that measures
  // it.
  const server = fork(programPath(name));
  try {
    const [port] = await once(server, "message");
    return (await measureLoad(port, REQUEST, SECONDS)).rate;
  } finally {
    server.kill();
    // Waits until the process is gone, so that it takes no processor time from the next run.
    await once(server, "exit");
  }
}
