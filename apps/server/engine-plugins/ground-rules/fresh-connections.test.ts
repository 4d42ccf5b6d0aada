/*
 * Counts the connections that reach a local server while the engine's own program, which acts as
 * Bun when `BUN_BE_BUN` is set, sends it four requests.
 */
import { execFile } from "node:child_process";
import { once } from "node:events";
import { createServer } from "node:http";
import { join } from "node:path";
import { promisify } from "node:util";
import { expect, onTestFinished, test } from "vitest";
import { pinnedEngine } from "../../../../scripts/pinned-programs.mjs";

test("each request that the engine's runtime sends has a connection of its own", async () => {
  const received: unknown[] = [];
  let connections = 0;
  const server = createServer(({ method }, response) => {
    received.push(method);
    response.end();
  }).on("connection", () => {
    connections += 1;
  });
  onTestFinished(() => void server.close().closeAllConnections());
  await once(server.listen(0, "127.0.0.1"), "listening");
  const url = `http://127.0.0.1:${Object(server.address()).port}`;
  // The first three answers are read to their end, so their connections would be free for the next
  // request. The last call has a whole `Request` as its options, which is passed on without
  // `keepalive: false`. It still needs a fourth connection, as the one before wasn't kept.
  const script = `
    const { useFreshConnections } = require("${join(import.meta.dirname, "fresh-connections.ts")}");
    useFreshConnections();
    for (const request of [["${url}"], ["${url}", { method: "PUT" }], [new Request("${url}")]])
      await (await fetch(...request)).text();
    await fetch("${url}", new Request("${url}", { method: "POST" }));`;
  await promisify(execFile)(pinnedEngine() ?? "", ["-e", script], { env: { BUN_BE_BUN: "1" } });
  expect(received).toEqual(["GET", "PUT", "GET", "POST"]);
  expect(connections).toBe(4);
});
