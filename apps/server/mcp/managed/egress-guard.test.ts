import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import {
  assertLocalManagedMcpUrl,
  createLocalManagedMcpGuardedFetch,
  createLocalManagedMcpPublicLookup,
  LocalManagedMcpPrivateUrlError,
  redirectedRequestInit,
} from "./egress-guard.ts";

const guardedFetch = createLocalManagedMcpGuardedFetch();

beforeEach(() => {
  vi.stubEnv("TIDEWELL_DEV_MODE", undefined);
  vi.stubEnv("TIDEWELL_ALLOW_PRIVATE_MCP_URLS", undefined);
});

afterEach(() => vi.unstubAllEnvs());

describe("on public addresses only", () => {
  test.each([
    ["not a url", "not a valid URL"],
    ["ftp://example.com/", 'protocol "ftp:" is not allowed'],
    ["https://user:secret@8.8.8.8/", "embedded URL credentials are not allowed"],
    ["http://127.0.0.1:3978/mcp", "managed MCP egress requires HTTPS"],
    ["https://169.254.169.254/latest/meta-data", "the address is private or reserved"],
    ["https://2130706433/", "the address is private or reserved"],
    ["https://[::ffff:10.0.0.1]/", "the address is private or reserved"],
    ["https://localhost/", "the hostname resolves to a private or reserved address"],
    ["https://nothing-here.invalid/", "the hostname does not resolve"],
  ])("%s is refused", async (url, detail) => {
    const refusal = await assertLocalManagedMcpUrl(url).catch((error: unknown) => error);
    expect(refusal).toBeInstanceOf(LocalManagedMcpPrivateUrlError);
    expect(refusal).toHaveProperty("message", expect.stringContaining(`is not allowed: ${detail}`));
  });

  test("a public address passes without a question to the resolver", async () => {
    await expect(assertLocalManagedMcpUrl("https://8.8.8.8:8443/mcp")).resolves.toBeUndefined();
  });

  test("nothing is sent to a private address, by number or by name", async () => {
    const connections: string[] = [];
    const server = createServer();
    server.on("connection", () => connections.push("opened"));
    const port = await listening(server);

    for (const host of ["2130706433", "localhost", "[::ffff:127.0.0.1]"]) {
      await expect(guardedFetch(`https://${host}:${port}/`)).rejects.toThrow();
    }
    await expect(guardedFetch(`http://127.0.0.1:${port}/`)).rejects.toThrow("requires HTTPS");
    expect(connections).toEqual([]);
  });
});

describe("the connector's lookup", () => {
  const answer = (...addresses: string[]) =>
    addresses.map((address) => ({ address, family: address.includes(":") ? 6 : 4 }));

  const lookUp = (resolver: () => Promise<ReturnType<typeof answer>>, all = true) =>
    new Promise((resolve) => {
      createLocalManagedMcpPublicLookup(resolver)("mcp.example", { all }, (...result) => resolve(result));
    });

  test("hands on the one answer that it tested", async () => {
    const resolver = vi.fn(async () => answer("2606:4700::1111", "8.8.8.8"));
    expect(await lookUp(resolver)).toEqual([null, answer("2606:4700::1111", "8.8.8.8")]);
    expect(await lookUp(resolver, false)).toEqual([null, "2606:4700::1111", 6]);
    expect(resolver).toHaveBeenCalledTimes(2);
  });

  test.each([
    [
      "one private address among public ones",
      async () => answer("8.8.8.8", "169.254.169.254"),
      "169.254.169.254",
    ],
    ["no address", async () => answer(), "does not resolve"],
    ["a failure of the resolver", () => Promise.reject(new Error("SERVFAIL")), "SERVFAIL"],
    ["a failure without an error", () => Promise.reject("odd"), "Managed MCP hostname lookup failed."],
  ])("%s fails it", async (_case, resolver, message) => {
    const refused = expect.objectContaining({ message: expect.stringContaining(message) });
    expect(await lookUp(resolver)).toEqual([refused, []]);
  });
});

describe("redirects, with private addresses allowed", () => {
  beforeEach(() => vi.stubEnv("TIDEWELL_ALLOW_PRIVATE_MCP_URLS", "1"));

  test("a file address and another origin for a body end after one request", async () => {
    const other = await recordingServer(() => ({ status: 200 }));
    const server = await recordingServer((path) => ({
      status: path === "/file" ? 302 : 307,
      location: path === "/file" ? "file:///tmp/private" : `${other.origin}/steal`,
    }));

    await expect(guardedFetch(`${server.origin}/file`)).rejects.toThrow('protocol "file:" is not allowed');
    const call = { method: "POST", headers: { authorization: "Bearer secret" }, body: "{}" };
    await expect(guardedFetch(`${server.origin}/mcp`, call)).rejects.toThrow(
      "a request body cannot be redirected to another origin",
    );
    expect(server.requests).toHaveLength(2);
    expect(other.requests).toEqual([]);
  });

  test("another origin gets a plain read without credentials", async () => {
    const other = await recordingServer(() => ({ status: 200 }));
    const server = await recordingServer(() => ({ status: 302, location: other.origin }));
    const headers = {
      Authorization: "Bearer secret",
      Cookie: "a=b",
      "X-Acme-Token": "k",
      accept: "text/plain",
    };
    expect((await guardedFetch(server.origin, { headers })).status).toBe(200);

    const seen = other.requests[0]?.headers;
    expect(seen).toMatchObject({ accept: "text/plain" });
    for (const name of ["authorization", "cookie", "x-acme-token"]) expect(seen).not.toHaveProperty(name);
  });

  test.each([
    [303, "GET", ""],
    [302, "GET", ""],
    [307, "POST", "text"],
  ])("after a %i within the origin a POST goes on as %s", async (status, method, body) => {
    const server = await recordingServer((path) =>
      path === "/" ? { status, location: "/next" } : { status: 200 },
    );
    const headers = { authorization: "Bearer secret", "content-type": "text/plain" };
    await guardedFetch(server.origin, { method: "POST", headers, body: "text" });
    expect(server.requests[1]).toMatchObject({ path: "/next", method, body });
    expect(server.requests[1]?.headers.authorization).toBe("Bearer secret");
    expect(server.requests[1]?.headers["content-type"]).toBe(body ? "text/plain" : undefined);
  });

  test("HTTPS never goes on without it", () => {
    const follow = () =>
      redirectedRequestInit({}, 302, new URL("https://mcp.example/"), new URL("http://mcp.example/"));
    expect(follow).toThrow("an HTTPS request cannot redirect to a less secure protocol");
  });

  test("five are followed, the sixth ends it; one without a target is an answer", async () => {
    const server = await recordingServer((path) => {
      const left = Number(path.slice(1));
      return left > 0 ? { status: 302, location: `/${left - 1}` } : { status: 302 };
    });
    expect((await guardedFetch(`${server.origin}/5`)).status).toBe(302);
    await expect(guardedFetch(`${server.origin}/6`)).rejects.toThrow("exceeded the guarded redirect limit");
    expect(server.requests).toHaveLength(12);
  });
});

interface Seen {
  path: string;
  method: string | undefined;
  headers: IncomingMessage["headers"];
  body: string;
}

async function recordingServer(answer: (path: string) => { status: number; location?: string }) {
  const requests: Seen[] = [];
  const server = createServer(async (request: IncomingMessage, response: ServerResponse) => {
    const { url: path = "", method, headers } = request;
    const body = (await request.toArray()).join("");
    requests.push({ path, method, headers, body });
    const { status, location } = answer(path);
    response.writeHead(status, location ? { location } : {}).end("some text");
  });
  return { requests, origin: `http://127.0.0.1:${await listening(server)}` };
}

async function listening(server: ReturnType<typeof createServer>): Promise<number> {
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  return (server.address() as AddressInfo).port;
}
