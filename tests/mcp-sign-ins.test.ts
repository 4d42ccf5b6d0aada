// Tests refresh tokens, which work only once. Whatever happens to the server during a renewal, the new token must be
// stored.
import { once } from "node:events";
import { createServer, request } from "node:http";
import { setTimeout as sleep } from "node:timers/promises";
import { isRecord } from "@tidewell/base/values.ts";
import { expect, onTestFinished, test } from "vitest";
import { startCloud } from "./support/cloud.ts";
import { type RunningProgram, startProgram } from "./support/program.ts";
import { until } from "./support/until.ts";

const ENV = {
  TIDEWELL_APPROVAL_MODE: "auto",
  TIDEWELL_ALLOW_PRIVATE_MCP_URLS: "1",
  TIDEWELL_ENCRYPTION_KEY: "any text",
};

test("a server that is ended in the midst of a renewal keeps the sign-in", async () => {
  const cloud = await startCloud();
  const origin = await slowTokens(cloud.origin);
  const program = await startProgram({ env: ENV });
  const mcp = `/workspace/${program.ids[0]}/mcp`;
  const { body } = await program.call("POST", `${mcp}/managed`, {
    body: { name: "notes", url: `${origin}/mcp` },
  });
  await fetch(body.authorizeUrl);

  cloud.control("revoke", { access: true });
  // The engine asks for the tools as soon as it starts.
  const second = await startProgram({ env: ENV, home: await end(program) });
  await until("a renewal has begun", () =>
    cloud.calls.some(({ body }) => isRecord(body) && body.grant_type === "refresh_token"),
  );
  const third = await startProgram({ env: ENV, home: await end(second) });
  await until("the tools are there", async () => {
    const [item] = (await third.call("GET", mcp)).body.items;
    expect(item.managedOAuth.status).toBe("connected");
    return item.engine?.status === "connected";
  });
});

async function end(program: RunningProgram): Promise<string> {
  program.kill("SIGTERM");
  expect(await program.exit).toBe(0);
  return program.home;
}

const ANSWER_MS = 500;

/** Starts a proxy to the cloud that delays new tokens. The cloud has already used up the old one by then. */
async function slowTokens(cloudOrigin: string): Promise<string> {
  const server = createServer((incoming, outgoing) => {
    const { url, method, headers } = incoming;
    const onward = request(cloudOrigin + url, { method, headers }, async (answer) => {
      if (url === "/token") await sleep(ANSWER_MS);
      outgoing.writeHead(answer.statusCode ?? 502, answer.headers);
      answer.pipe(outgoing);
    });
    onward.on("error", () => outgoing.destroy());
    incoming.pipe(onward);
  });
  await once(server.listen(0, "127.0.0.1"), "listening");
  onTestFinished(() => {
    server.close();
    server.closeAllConnections();
  });
  const address = server.address();
  return `http://127.0.0.1:${isRecord(address) ? address.port : ""}`;
}
