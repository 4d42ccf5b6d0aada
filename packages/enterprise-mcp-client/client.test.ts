import { randomUUID } from "node:crypto";
import { inspect } from "node:util";
import { describe, expect, test } from "vitest";
import { type DevCloud, startCloud } from "../../tests/support/cloud.ts";
import { createEnterpriseMcpClient } from "./client.ts";
import { withoutMissingScope } from "./discovery.ts";
import { createMemoryStore } from "./memory-store.fixture.ts";
import type {
  EnterpriseMcpClientOptions,
  EnterpriseMcpConnection,
  EnterpriseMcpDiagnosticEvent,
} from "./types.ts";

const HANDSHAKE = { code: "MCP_CONNECTION_HANDSHAKE_FAILED", operationPhase: "connection-handshake" };
const CALLBACK = { code: "MCP_AUTHORIZATION_CALLBACK_FAILED", operationPhase: "authorization-callback" };
const REDIRECT_URI = "http://127.0.0.1:4711/mcp/oauth/callback";

describe("signing in", () => {
  test("leads from the page to tools, and needs nothing anew afterwards", async () => {
    const home = await setUp();
    const { cloud, client, at, memory } = home;
    const page = new URL(await authorizeUrl(home));
    expect(Object.fromEntries(page.searchParams)).toMatchObject({
      state: "state-1",
      redirect_uri: REDIRECT_URI,
      code_challenge_method: "S256",
      scope: "mcp",
      resource: `${cloud.origin}/mcp`,
    });
    await client.completeAuthorization({ ...at, ...(await consent(page)) });
    expect((await client.listTools(at)).map(({ name }) => name)).toContain("echo");
    const call = { toolName: "echo", arguments: { text: "hi" } };
    expect(await client.callTool({ ...at, ...call })).toEqual({ content: [{ type: "text", text: "hi" }] });
    expect(await client.connect({ ...at, authorizationId: "state-2" })).toEqual({ status: "connected" });
    expect(memory.credential?.expiresAt).toBeGreaterThan(Date.now() + 3_000_000);
    expect(memory.pending.size).toBe(0);
  });

  test.each([
    { resource: "/.well-known/oauth-protected-resource" },
    { resource: "/mcp/.well-known/oauth-protected-resource" },
    { server: "/.well-known/oauth-authorization-server/mcp" },
    { server: "/.well-known/openid-configuration" },
  ])("finds the documents at %o", async (places) => {
    const home = await setUp({ state: { oauth: { places } } });
    const { client, at } = home;
    await client.completeAuthorization({ ...at, ...(await consent(await authorizeUrl(home))) });
    expect(await client.connect({ ...at, authorizationId: "again" })).toEqual({ status: "connected" });
  });

  test("takes documents that leave out what goes without saying", async () => {
    const home = await setUp();
    const { cloud, client, at } = home;
    const metadata = {
      issuer: `${cloud.origin}/`,
      authorization_endpoint: `${cloud.origin}/authorize`,
      token_endpoint: `${cloud.origin}/token`,
      registration_endpoint: `${cloud.origin}/register`,
      code_challenge_methods_supported: ["S256"],
      scopes_supported: null,
      service_documentation: "",
    };
    const registered = { client_id: "dev-client", client_secret: "dev-secret", logo_uri: null };
    const body = { ...registered, token_endpoint_auth_method: "client_secret_post" };
    cloud.control("fail", { path: "/.well-known/oauth-authorization-server", status: 200, body: metadata });
    cloud.control("fail", { path: "/register", status: 201, body });
    await client.completeAuthorization({ ...at, ...(await consent(await authorizeUrl(home))) });
    expect(await client.listTools(at)).not.toEqual([]);
  });

  test("passes over what is no such document, and takes the address with its last slash", async () => {
    const home = await setUp();
    const { cloud, client, at } = home;
    const resource = { resource: `${cloud.origin}/mcp/`, authorization_servers: [`${cloud.origin}/`] };
    const places = "/.well-known/oauth-protected-resource";
    cloud.control("fail", { path: `${places}/mcp`, status: 200, body: { message: "Welcome" } });
    cloud.control("fail", { path: places, status: 200, body: resource });
    const page = new URL(await authorizeUrl(home));
    expect(page.searchParams.get("resource")).toBe(resource.resource);
    await client.completeAuthorization({ ...at, ...(await consent(page)) });
  });

  test("asks for the scopes that are wished, with a client known beforehand", async () => {
    const home = await setUp();
    const { cloud, client, at, memory } = home;
    at.connection.authorization.configuration.requestedScopes = ["mcp", "offline_access"];
    memory.registration = {
      clientInformation: { client_id: "dev-client", client_secret: "dev-secret" },
      revision: "pre-registered:1",
      source: "pre-registered",
    };
    const page = new URL(await authorizeUrl(home));
    expect(page.searchParams.get("scope")).toBe("mcp offline_access");
    await client.completeAuthorization({ ...at, ...(await consent(page)) });
    expect(cloud.calls.some(({ path }) => path === "/register")).toBe(false);
  });

  test("stores no credential that the MCP server has not accepted", async () => {
    const home = await setUp();
    const { cloud, client, at, memory, events } = home;
    const answer = await consent(await authorizeUrl(home));
    cloud.control("fail", { path: "/mcp", rpc: "server/discover" });
    await expect(client.completeAuthorization({ ...at, ...answer })).rejects.toMatchObject({
      ...CALLBACK,
      requestPhase: "mcp-discovery",
      cause: { httpStatus: 503 },
    });
    expect(events.at(-1)).toEqual({
      kind: "request",
      requestPhase: "mcp-discovery",
      outcome: "failed",
      httpStatus: 503,
    });
    expect(memory.credential).toBeUndefined();
  });

  test.each([
    ["another issuer", { responseIssuer: "https://evil.example/" }],
    ["no issuer where one was promised", { responseIssuer: undefined }],
  ])("refuses an answer with %s before it gives the code away", async (_case, wrong) => {
    const home = await setUp();
    const { cloud, client, at } = home;
    const answer = await consent(await authorizeUrl(home));
    await expect(client.completeAuthorization({ ...at, ...answer, ...wrong })).rejects.toThrow(
      "does not come from the authorization server",
    );
    expect(cloud.calls.some(({ path }) => path === "/token")).toBe(false);
  });

  test("refuses and forgets a sign-in that has expired", async () => {
    const home = await setUp();
    const { client, at, memory } = home;
    const answer = await consent(await authorizeUrl(home));
    for (const pending of memory.pending.values()) pending.expiresAt = Date.now();
    await expect(client.completeAuthorization({ ...at, ...answer })).rejects.toThrow(
      "this sign-in has expired",
    );
    expect(memory.pending.size).toBe(0);
  });

  test("refuses metadata that passes another server off as its own", async () => {
    const home = await setUp();
    const { cloud } = home;
    const metadata = {
      issuer: "https://honest.example/",
      authorization_endpoint: "https://honest.example/authorize",
      token_endpoint: `${cloud.origin}/token`,
      response_types_supported: ["code"],
    };
    cloud.control("fail", { path: "/.well-known/oauth-authorization-server", status: 200, body: metadata });
    await expect(authorizeUrl(home)).rejects.toThrow("names another issuer");
  });

  test.each([
    ["of its own origin", (origin: string) => `${origin}/oauth`, false, true],
    ["of another origin", (origin: string) => `${origin}.example/oauth`, false, false],
    ["that is not the one it has named", (origin: string) => `${origin}/oauth`, true, false],
  ])("a server's issuer with a path, %s", async (_what, issuerAt, isNamed, isTaken) => {
    const home = await setUp();
    const { cloud } = home;
    const { origin } = cloud;
    if (!isNamed) cloud.control("fail", { path: "/.well-known/oauth-protected-resource/mcp", status: 404 });
    const body = {
      issuer: issuerAt(origin),
      authorization_endpoint: `${origin}/authorize`,
      token_endpoint: `${origin}/token`,
      registration_endpoint: `${origin}/register`,
    };
    cloud.control("fail", { path: "/.well-known/oauth-authorization-server", status: 200, body });
    const told = await authorizeUrl(home).catch(String);
    expect(told).toContain(isTaken ? "/authorize?" : "names another issuer");
  });

  test("asks for the scope that a request has lacked until somebody has answered, and keeps the credential meanwhile", async () => {
    const home = await signedIn();
    const { cloud, client, at } = home;
    const headers = { "www-authenticate": 'Bearer error="insufficient_scope", scope="write"' };
    cloud.control("fail", { path: "/mcp", rpc: "tools/list", status: 403, headers });
    await expect(client.listTools(at)).rejects.toThrow("a sign-in that allows more");
    expect(await client.listTools(at)).not.toEqual([]);
    // The first page was closed without an answer, so the next one asks for the scope again.
    for (let round = 0; round < 2; round++)
      expect(new URL(await authorizeUrl(home)).searchParams.get("scope")).toBe("mcp write");
    home.memory.discovery = withoutMissingScope(home.memory.discovery);
    // A user who doesn't get the scope goes on with the present ones.
    expect(await client.connect({ ...at, authorizationId: "again" })).toEqual({ status: "connected" });
  });

  test("refuses a sign-in that is for another resource", async () => {
    const home = await setUp();
    const path = "/.well-known/oauth-protected-resource/mcp";
    const body = { resource: "https://bank.example/mcp", authorization_servers: [home.cloud.origin] };
    home.cloud.control("fail", { path, status: 200, body });
    await expect(authorizeUrl(home)).rejects.toThrow("a sign-in to another resource");
  });

  test("registers anew for another authorization server, and when the client has expired", async () => {
    const home = await setUp();
    const registered = { revision: "r", source: "dynamic" };
    const { memory, cloud } = home;
    const elsewhere = { client_id: "elsewhere", issuer: "https://other.example/" };
    memory.registration = { ...registered, clientInformation: elsewhere };
    expect(await authorizeUrl(home)).not.toContain("elsewhere");
    const expired = { client_id: "expired", issuer: `${cloud.origin}/` };
    memory.registration = { ...registered, clientInformation: expired, expiresAt: Date.now() };
    expect(await authorizeUrl(home)).not.toContain("expired");
  });

  test("registers anew where strict providers would refuse the old client for ever", async () => {
    const home = await setUp({ state: { oauth: { exactRedirects: true } } });
    const { cloud, client, at } = home;
    const registrations = () => cloud.calls.filter(({ path }) => path === "/register").length;
    const first = await consent(await authorizeUrl(home));
    await client.completeAuthorization({ ...at, ...first });

    // After a restart, the server has another port.
    at.redirectUri = REDIRECT_URI.replace("4711", "4712");
    delete home.memory.credential;
    const second = await consent(await authorizeUrl(home));
    await client.completeAuthorization({ ...at, ...second });
    expect(registrations()).toBe(2);

    // The provider has forgotten the client. Its page shows an error, and the person doesn't come back.
    cloud.control("revoke", { clients: true });
    delete home.memory.credential;
    expect((await fetch(await authorizeUrl(home))).status).toBe(400);
    await client.completeAuthorization({ ...at, ...(await consent(await authorizeUrl(home))) });
    expect(await client.listTools(at)).not.toEqual([]);
    expect(registrations()).toBe(3);
  });

  test("completes an earlier sign-in too, and renews with the client that it was given to", async () => {
    const home = await setUp();
    const { cloud, client, at } = home;
    const earlier = await consent(await authorizeUrl(home, "state-1"));
    await authorizeUrl(home, "state-2");
    await client.completeAuthorization({ ...at, ...earlier });
    cloud.control("revoke", { access: true });
    expect(await client.listTools(at)).not.toEqual([]);
  });

  test("goes on with a client in doubt where no other is to be had", async () => {
    const home = await setUp();
    await authorizeUrl(home);
    home.cloud.control("fail", { path: "/register", status: 429, times: 0 });
    await home.client.completeAuthorization({ ...home.at, ...(await consent(await authorizeUrl(home))) });
  });

  test.each(["authorization_endpoint", "token_endpoint"])(
    "has every address tested that the provider names: %s",
    async (endpoint) => {
      const assertUrl = async (url: string) => {
        if (url.includes("inside")) throw new Error("not allowed");
      };
      const home = await setUp({}, { assertUrl });
      const { cloud, events } = home;
      const metadata = {
        issuer: `${cloud.origin}/`,
        authorization_endpoint: `${cloud.origin}/authorize`,
        token_endpoint: `${cloud.origin}/token`,
        response_types_supported: ["code"],
        [endpoint]: "https://inside.example/",
      };
      cloud.control("fail", { path: "/.well-known/oauth-authorization-server", status: 200, body: metadata });
      await expect(authorizeUrl(home)).rejects.toMatchObject({
        ...HANDSHAKE,
        cause: { message: "not allowed" },
      });
      expect(events.at(-1)).toEqual({ kind: "request", requestPhase: "mcp-discovery", outcome: "failed" });
    },
  );

  test("tells a refused registration from a malformed one", async () => {
    const home = await setUp();
    const { cloud, events } = home;
    const refusal = { error: "invalid_client_metadata", error_description: "secret-detail" };
    cloud.control("fail", { path: "/register", status: 400, body: refusal });
    const refused = await authorizeUrl(home).catch((error: unknown) => error);
    expect(refused).toMatchObject({ ...HANDSHAKE, requestPhase: "mcp-discovery" });
    expect(inspect(refused, { depth: 9 })).not.toContain("secret-detail");
    expect(events.at(-1)).toMatchObject({ requestPhase: "oauth-client-registration", httpStatus: 400 });

    cloud.control("fail", { path: "/register", status: 201, body: { client_id: 7 } });
    await expect(authorizeUrl(home)).rejects.toMatchObject({ ...HANDSHAKE, requestPhase: "mcp-discovery" });
    expect(events.at(-1)).toMatchObject({ outcome: "succeeded", httpStatus: 201 });
  });
});

describe("an access token that has ended", () => {
  test("is refreshed once for eight requests at the same time", async () => {
    const { cloud, client, at } = await signedIn();
    cloud.control("revoke", { access: true });
    const lists = await Promise.all(Array.from({ length: 8 }, () => client.listTools(at)));
    expect(lists.every((tools) => tools.length > 0)).toBe(true);
    expect(refreshesOf(cloud)).toBe(1);
  });

  test("is gone for good when the refresh is refused, and the next sign-in begins anew", async () => {
    const { cloud, client, at, memory } = await signedIn();
    cloud.control("revoke", { access: true, refresh: true });
    await expect(client.listTools(at)).rejects.toMatchObject(HANDSHAKE);
    expect(memory.credential).toBeUndefined();
    await expect(client.listTools(at)).rejects.toThrow("not signed in");
    expect(await client.connect({ ...at, authorizationId: "state-2" })).toMatchObject({
      status: "needs_auth",
    });
  });

  test.each([
    { status: 200, body: { error: "invalid_grant" } },
    { status: 200, body: "<html>Sign in</html>", type: "text/html" },
    { status: 401, body: "<html>Sign in</html>", type: "text/html" },
    { status: 404, body: { message: "unknown" } },
  ])("is gone for good whatever the words of the refusal: %o", async (refusal) => {
    const { cloud, client, at, memory } = await signedIn();
    cloud.control("set", { oauth: { refusal } });
    cloud.control("revoke", { access: true, refresh: true });
    await expect(client.listTools(at)).rejects.toThrow("gives no new access token");
    expect(memory.credential).toBeUndefined();
  });

  test("does not keep a person from a new sign-in while it can't be renewed", async () => {
    const { cloud, client, at, memory } = await signedIn();
    cloud.control("revoke", { access: true });
    cloud.control("fail", { path: "/token", status: 503 });
    const started = await client.connect({ ...at, authorizationId: "state-2" });
    expect([started.status, memory.credential !== undefined]).toEqual(["needs_auth", true]);
    expect(await client.listTools(at)).not.toEqual([]);
  });

  test("is not refreshed at another authorization server than its own", async () => {
    const { cloud, client, at, memory } = await signedIn();
    const issuer = "https://other.example/";
    memory.discovery = { ...Object(memory.discovery), issuer };
    cloud.control("revoke", { access: true });
    await expect(client.listTools(at)).rejects.toThrow("another authorization server");
    expect(refreshesOf(cloud)).toBe(0);
  });

  test.each([{ status: 503 }, { status: 429 }, { status: 408 }, { reset: true }])(
    "survives a refresh that fails for the moment: %o",
    async (outage) => {
      const { cloud, client, at, memory } = await signedIn();
      const before = memory.credential;
      cloud.control("revoke", { access: true });
      cloud.control("fail", { path: "/token", ...outage });
      await expect(client.listTools(at)).rejects.toMatchObject(HANDSHAKE);
      expect(memory.credential).toBe(before);
      expect(await client.listTools(at)).not.toEqual([]);
    },
  );

  test("gives way to a credential that was stored while its refresh was refused", async () => {
    const { cloud, client, at, memory } = await signedIn();
    cloud.control("revoke", { access: true, refresh: true });
    cloud.control("hold", { path: "/token" });
    const list = client.listTools(at);
    await expect.poll(() => refreshesOf(cloud)).toBe(1);
    // Another program with the same store signs in meanwhile.
    const other = await signedIn(cloud);
    Object.assign(memory, other.memory);
    cloud.control("release");
    expect(await list).not.toEqual([]);
    expect(memory.credential).toBe(other.memory.credential);
  });
});

test("answers in a stream that goes on are read up to the result", async () => {
  const { cloud, client, at } = await signedIn();
  cloud.control("set", { stream: "noisy" });
  expect(await client.callTool({ ...at, toolName: "echo", arguments: { text: "hi" } })).toMatchObject({
    content: [{ text: "hi" }],
  });
});

test("a call that nobody waits for any more ends at the provider too", async () => {
  const { cloud, client, at } = await signedIn();
  cloud.control("hold", { path: "/mcp", rpc: "tools/call" });
  const caller = new AbortController();
  const call = client.callTool({ ...at, toolName: "echo", arguments: {}, signal: caller.signal });
  await expect.poll(() => cloud.calls.at(-1)?.rpc).toBe("tools/call");
  const { id } = cloud.calls.at(-1)?.body ?? {};
  caller.abort(new Error("not wanted"));
  await expect(call).rejects.toThrow("not wanted");
  await expect
    .poll(() => cloud.calls.find(({ rpc }) => rpc === "notifications/cancelled")?.body.params.requestId)
    .toBe(id);
  await expect.poll(() => cloud.calls.some(({ method }) => method === "DELETE")).toBe(true);
});

test("a stream that the server closes early is taken up again where it ended", async () => {
  const { at } = await signedIn();
  const asked: (string | null)[] = [];
  const stream = (text: string) => new Response(text, { headers: { "content-type": "text/event-stream" } });
  let call = "";
  const client = createEnterpriseMcpClient({
    ...{ clientName: "Test", clientVersion: "1.0.0", operationTimeoutMs: 10_000 },
    async fetch(_url, init) {
      const { id, method } = JSON.parse(String(init?.body ?? "{}"));
      if (method === "tools/call") call = JSON.stringify(id);
      if (method === "tools/call") return stream("id: 1\nretry: 10\ndata: \n\n");
      if (init?.method !== "GET") return Response.json({ jsonrpc: "2.0", id, result: {} });
      asked.push(new Headers(init.headers).get("last-event-id"));
      if (asked.length === 1) return stream("id: 2\ndata: {}\n\n");
      return stream(`data: {"jsonrpc":"2.0","id":${call},"result":{"content":[]}}\n\n`);
    },
  });
  expect(await client.callTool({ ...at, toolName: "slow", arguments: {} })).toEqual({ content: [] });
  expect(asked).toEqual(["1", "2"]);
});

test("a server that answers what it doesn't know with an empty result is initialised", async () => {
  const { cloud, client, at } = await signedIn();
  const body = { jsonrpc: "2.0", id: 1, result: {} };
  cloud.control("fail", { path: "/mcp", rpc: "server/discover", status: 200, body });
  const before = cloud.calls.length;
  await client.listTools(at);
  expect(cloud.calls.slice(before).map(({ rpc }) => rpc)).toContain("initialize");
});

test("all pages of a tool list come as one", async () => {
  const { cloud, client, at } = await signedIn();
  cloud.control("set", { apps: { pageSize: 2 } });
  at.connection.serverUrl = `${cloud.origin}/apps/mcp`;
  const names = (await client.listTools(at)).map(({ name }) => name);
  expect(names).toHaveLength(cloud.state.apps.tools.length);
});

test("an answer without end is cut off", async () => {
  const { at } = await signedIn();
  const chunk = new Uint8Array(4 * 1024 * 1024).fill(32);
  const endless = () => new ReadableStream({ pull: (controller) => controller.enqueue(chunk) });
  const headers = { "content-type": "application/json" };
  const client = createEnterpriseMcpClient({
    ...{ clientName: "Test", clientVersion: "1.0.0", operationTimeoutMs: 45_000 },
    fetch: async () => new Response(endless(), { headers }),
  });
  await expect(client.listTools(at)).rejects.toThrow("the MCP server's answer is too large");
});

test("a provider that doesn't answer ends with the operation's time", async () => {
  const home = await setUp({}, { operationTimeoutMs: 50 });
  const { cloud } = home;
  cloud.control("hold", { path: "/mcp" });
  await expect(authorizeUrl(home)).rejects.toThrow("took too long");
  cloud.control("release");
});

test("a provider that can't be reached fails the handshake without a status", async () => {
  const home = await setUp();
  const { at, events } = home;
  at.connection.serverUrl = "http://127.0.0.1:1/mcp";
  await expect(authorizeUrl(home)).rejects.toMatchObject({ ...HANDSHAKE, requestPhase: "mcp-discovery" });
  expect(events.at(-1)).toEqual({ kind: "request", requestPhase: "mcp-discovery", outcome: "failed" });
});

async function setUp(
  cloudOptions: Parameters<typeof startCloud>[0] = {},
  clientOptions: Partial<EnterpriseMcpClientOptions> = {},
  running?: DevCloud,
) {
  const cloud = running ?? (await startCloud(cloudOptions));
  const { memory, persistence } = createMemoryStore();
  const connection: EnterpriseMcpConnection = {
    id: randomUUID(),
    serverUrl: `${cloud.origin}/mcp`,
    authorization: { type: "oauth", persistence, configuration: { applicationType: "native" } },
  };
  const events: EnterpriseMcpDiagnosticEvent[] = [];
  const client = createEnterpriseMcpClient({
    fetch,
    clientName: "Test",
    clientVersion: "1.0.0",
    operationTimeoutMs: 10_000,
    diagnosticSink: (event) => events.push(event),
    ...clientOptions,
  });
  return { cloud, client, at: { connection, redirectUri: REDIRECT_URI }, memory, events };
}

type Home = Awaited<ReturnType<typeof setUp>>;

async function signedIn(running?: DevCloud): Promise<Home> {
  const home = await setUp({}, {}, running);
  const answer = await consent(await authorizeUrl(home));
  await home.client.completeAuthorization({ ...home.at, ...answer });
  return home;
}

async function authorizeUrl({ client, at }: Home, authorizationId = "state-1"): Promise<string> {
  const started = await client.connect({ ...at, authorizationId });
  if (started.status !== "needs_auth") throw new Error("connected without a sign-in");
  return started.authorizeUrl;
}

/** Agrees on the page, and returns the values of the provider's redirect. */
async function consent(page: string | URL) {
  const answer = await fetch(page, { redirect: "manual" });
  const { searchParams } = new URL(answer.headers.get("location") ?? "");
  const read = (name: string) => searchParams.get(name) ?? "";
  return { code: read("code"), authorizationId: read("state"), responseIssuer: read("iss") };
}

function refreshesOf({ calls }: DevCloud): number {
  return calls.filter(
    ({ body }) =>
      JSON.stringify(body ?? "").includes("refresh_token=") || body?.grant_type === "refresh_token",
  ).length;
}
