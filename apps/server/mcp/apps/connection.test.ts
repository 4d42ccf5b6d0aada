/*
 * Runs `withRemoteClient` against real HTTP listeners on the loopback address and checks which
 * error reaches the caller. `provider` starts a scripted server, and `listed` connects to it and
 * sends a single `tools/list`. Each server records what it receives in `seen`, so that tests can
 * also prove how many requests were made, or that none were. Dev mode is switched on before each
 * test, as the address guard refuses loopback servers without it.
 */
import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { serve } from "../../platform/http/listener.ts";
import { OversizedAnswerError, remoteUrl, withRemoteClient } from "./connection.ts";
import { providerErrorExcerpt } from "./connection-failure.ts";

/**
 * Serves as the body of refusals, so an error message that quoted the server would contain
 * "secret" or "inner".
 */
const SECRET = "Authorization: Bearer provider-secret https://inner.example";

beforeEach(() => {
  vi.stubEnv("TIDEWELL_DEV_MODE", "1");
  // Vitest runs the returned function after each test, so a test may stub the variable again
  // without affecting the next.
  return () => vi.unstubAllEnvs();
});

/** Starts a provider. It answers `initialize` properly, unless `answer` returns something else. */
async function provider(answer: (method: string, rpc: string | undefined) => Response | undefined) {
  const seen: string[] = [];
  const server = await serve({
    hostname: "127.0.0.1",
    port: 0,
    async fetch(request) {
      // Only a POST carries a JSON-RPC message. For a GET, `method` stays undefined and the HTTP
      // method is recorded instead.
      const { id, method, params } = request.method === "POST" ? JSON.parse(await request.text()) : {};
      seen.push(method ?? request.method);
      const special = answer(request.method, method);
      if (special) return special;
      if (method === undefined) return new Response(null, { status: 405 });
      // A message without an id is a notification, which expects no result.
      if (id === undefined) return new Response(null, { status: 202 });
      const serverInfo = { name: "provider", version: "1" };
      // Echoing the client's version lets the negotiation succeed. `listed` sends no `params`, so
      // a test that gets as far as `tools/list` must answer it through `answer`.
      const { protocolVersion } = params;
      return json({ id, result: { protocolVersion, capabilities: { tools: {} }, serverInfo } });
    },
  });
  onTestFinished(() => server.stop());
  return { seen, config: { url: `http://127.0.0.1:${server.port}/mcp` } };
}

function json(message: object): Response {
  const text = JSON.stringify({ jsonrpc: "2.0", ...message });
  return new Response(text, { headers: { "Content-Type": "application/json" } });
}

const listed = (config: unknown) => withRemoteClient(config, ({ request }) => request("tools/list"));

// The last column counts the requests. With 404 then 403, the POST's 404 permits the fallback,
// whose GET is refused: two requests and `mcp_access_denied`. A 401 or 403 to the POST is thrown
// at once, and 503 isn't a legacy status, so these stop after one.
test.each([
  [401, undefined, "mcp_auth_required", "before reopening the App", 1],
  [403, undefined, "mcp_access_denied", "before reopening the App", 1],
  [503, undefined, "mcp_unreachable", "Streamable HTTP POST: HTTP 503", 1],
  [404, 403, "mcp_access_denied", "before reopening the App", 2],
  [405, 401, "mcp_auth_required", "before reopening the App", 2],
  [400, 500, "mcp_unreachable", "Streamable HTTP POST: HTTP 400; Legacy SSE fallback: HTTP 500", 2],
])("initialize refused with %s, then %s: %s", async (first, second, code, message, attempts) => {
  const { seen, config } = await provider(
    (method) => new Response(SECRET, { status: method === "POST" ? first : (second ?? 500) }),
  );
  const failure = await listed(config).catch((error) => error);
  expect(failure).toMatchObject({ code, message: expect.stringContaining(message) });
  expect(failure.message).not.toMatch(/secret|inner/);
  expect(seen).toHaveLength(attempts);
});

test("a refusal after the handshake is final too, and other failures stay what they are", async () => {
  const refusing = await provider((_method, rpc) =>
    rpc === "tools/list" ? new Response(SECRET, { status: 401 }) : undefined,
  );
  await expect(listed(refusing.config)).rejects.toMatchObject({ code: "mcp_auth_required" });
  const failure = new Error("own");
  const working = await provider(() => undefined);
  // `toBe` compares identity: an error from the callback must come through unwrapped.
  await expect(withRemoteClient(working.config, () => Promise.reject(failure))).rejects.toBe(failure);
});

test("an answer without end is cut, whichever way it comes", async () => {
  for (const type of ["application/json", "text/event-stream"]) {
    const { config } = await provider((_method, rpc) => {
      if (rpc !== "tools/list") return undefined;
      // Spaces complete neither a JSON value nor an event, so only the byte limit can end the
      // reading. At 1 MiB a chunk, the 32 MiB for a connection are used up after about 32 chunks.
      const chunk = new TextEncoder().encode(" ".repeat(1024 * 1024));
      const endless = new ReadableStream({ pull: (controller) => controller.enqueue(chunk) });
      return new Response(endless, { headers: { "Content-Type": type } });
    });
    await expect(listed(config)).rejects.toBeInstanceOf(OversizedAnswerError);
  }
});

test("nothing is sent where the guard or the entry forbids it", async () => {
  const { seen, config } = await provider(() => undefined);
  vi.stubEnv("TIDEWELL_DEV_MODE", "0");
  const refused = await listed({ url: `${config.url}/secret?token=secret#secret` }).catch((error) => error);
  expect(refused).toMatchObject({ code: "unsafe_server_url" });
  expect(refused.message).not.toContain("secret");
  // Each entry fails another check of `remoteUrl`, which runs before the address guard. That is
  // why the code differs from the one above although dev mode is still off.
  const entries = [
    { ...config, enabled: false },
    { url: "http://mcp.example" },
    { url: "https://u:p@mcp.example" },
    { command: ["tool"] },
  ];
  for (const entry of entries) {
    await expect(listed(entry)).rejects.toMatchObject({ code: "unsupported_transport" });
  }
  expect(remoteUrl({ url: "http://LOCALHOST:1" })?.hostname).toBe("localhost");
  expect(seen).toEqual([]);
});

test("a provider's words are shown in one short line, without credentials", () => {
  // The control character, line break and space shrink to one space. "a b" and 509 x make 512
  // characters, and the ellipsis comes on top.
  expect(providerErrorExcerpt(new Error(`a\u0007\n b${"x".repeat(2000)}`))).toMatch(/^a bx{509}…$/);
  expect(providerErrorExcerpt(new Error(`Refused: ${SECRET}`))).not.toContain("provider-secret");
  expect([new Error(" \n"), "text"].map(providerErrorExcerpt)).toEqual([undefined, undefined]);
});
