/*
 * Exercises the development cloud over real connections: tests start a cloud of their own, send
 * requests to its origin and compare the answers with its recorded calls and its state. Plain
 * requests go through get, post and rpc where status, headers or raw text matter, while the
 * sign-in tests let the MCP SDK's client find its way by itself, with its memory in a record. The
 * starting state and cloud.control change how later requests are answered, so the order of steps
 * within a test counts. The last group runs the command-line program as a separate process and
 * judges it by its output and its effects on a server.
 */
import { execFile } from "node:child_process";
import { createHash, verify } from "node:crypto";
import { readFile } from "node:fs/promises";
import { createServer, get as getPlainly, type IncomingMessage } from "node:http";
import { get as getSecurely } from "node:https";
import type { AddressInfo } from "node:net";
import { join, resolve } from "node:path";
import { buffer } from "node:stream/consumers";
import { promisify } from "node:util";
import { auth, type OAuthClientProvider } from "@modelcontextprotocol/sdk/client/auth.js";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { SSEClientTransport } from "@modelcontextprotocol/sdk/client/sse.js";
import { StreamableHTTPClientTransport } from "@modelcontextprotocol/sdk/client/streamableHttp.js";
import type { OAuthClientInformationMixed, OAuthTokens } from "@modelcontextprotocol/sdk/shared/auth.js";
import { describe, expect, it, onTestFinished } from "vitest";
import { type DevCloud, startCloud } from "./support/cloud.ts";
import { startProgram } from "./support/program.ts";
import { call, temporaryFolder } from "./support/server.ts";

/**
 * The organization must be the one that the cloud has in its state. A test below changes the
 * cloud's and leaves these headers as they are, which turns the same request into a 403.
 */
const SESSION = {
  authorization: "Bearer dev-session",
  "x-tidewell-org-id": "org_dev",
  "x-tidewell-legacy-org-id": "org_dev",
};
const PROVIDER = "lpr_01hzx3v9k2m4n6p8q0r2s4t6v8";

/**
 * The answer's body comes parsed, unlike that of post, which gives the raw text because some of
 * its answers are streams or empty.
 */
const get = (url: string, headers: Record<string, string> = {}) =>
  call(url, "GET", { as: "nobody", headers });

async function post(url: string, body: unknown, headers: Record<string, string> = {}) {
  // For a form, fetch has to write the content type itself: a multipart body can't be read without
  // the boundary that fetch chooses and names there. Anything else is sent as JSON.
  const isForm = body instanceof FormData || body instanceof URLSearchParams;
  const type: Record<string, string> = isForm ? {} : { "content-type": "application/json" };
  const sent = isForm ? body : JSON.stringify(body);
  // The caller's headers come last and win, so a test can send JSON text under another content
  // type.
  const response = await fetch(url, { method: "POST", body: sent, headers: { ...type, ...headers } });
  return { status: response.status, headers: response.headers, text: await response.text() };
}

/** A JSON-RPC call as the small clients of the server make it. */
function rpc(cloud: DevCloud, path: string, method: string, params: object = {}, token = "tw_mcp_at_member") {
  // The id is fixed, so tests can expect 7 in an answer. A notification, which must have no id,
  // can't be sent through here and is posted directly.
  const body = { jsonrpc: "2.0", id: 7, method, params };
  // The answer may come as plain JSON or as an event stream, and the protocol wants a client to
  // accept both.
  const accept = "application/json, text/event-stream";
  const capabilities = { "x-tidewell-mcp-client-capabilities": "nnb-onv-lycs-w2" };
  // The beginning of the token decides whether the call is an App host's, which also states its
  // capabilities. For other tokens the spread of false adds no header.
  const isHost = token.startsWith("tw_mcp_at_apphost");
  return post(`${cloud.origin}${path}`, body, {
    accept,
    authorization: `Bearer ${token}`,
    ...(isHost && capabilities),
  });
}

const INITIALIZE = {
  protocolVersion: "2025-06-18",
  capabilities: {},
  clientInfo: { name: "t", version: "1" },
};

describe("control plane", () => {
  it("gives providers from its state, credentials only on connect", async () => {
    const cloud = await startCloud();
    const list = await get(`${cloud.origin}/api/orvik/v1/llm-providers`, SESSION);
    expect(list.body.llmProviders[0]).toMatchObject({ id: PROVIDER, providerId: "anthropic" });
    // The list must not give away the key, which is handed out by the connect route alone.
    expect(JSON.stringify(list.body)).not.toContain("sk-org-1");
    // The change is merged into the state: it names nothing but the key, and the provider still
    // has its name "Anthropic" afterwards.
    cloud.control("set", { llmProviders: { [PROVIDER]: { apiKey: "sk-2" } } });
    const connected = await get(`${cloud.origin}/v1/llm-providers/${PROVIDER}/connect`, SESSION);
    expect(connected.body.llmProvider).toMatchObject({ name: "Anthropic", apiKey: "sk-2" });

    const gateways = `${cloud.origin}/v1/inference-providers?scope=usable`;
    expect((await get(gateways, SESSION)).body.inferenceProviders).toHaveLength(1);
    // Null takes the whole part away, and the route then answers 404 instead of an empty list.
    cloud.control("set", { inferenceProviders: null });
    expect((await get(gateways, SESSION)).status).toBe(404);

    // SESSION still names org_dev, hence the 403. The wrong bearer below gets 401 although the
    // organization doesn't fit either, so the session is checked before the organization.
    cloud.control("set", { org: { id: "org_other" } });
    expect(await get(gateways, SESSION)).toMatchObject({
      status: 403,
      body: { error: "organization_mismatch" },
    });
    expect((await get(gateways, { ...SESSION, authorization: "Bearer x" })).status).toBe(401);
  });

  it("takes uploads and records their parts", async () => {
    const cloud = await startCloud();
    const form = new FormData();
    form.append("file", new Blob(["hello"], { type: "text/plain" }), "a.txt");
    form.append("payload", JSON.stringify({ to: ["a@b.example"], subject: "s", body: "b" }));
    const url = `${cloud.origin}/v1/direct-uploads/google-workspace/gmail-drafts`;
    const { text } = await post(url, form, { authorization: "Bearer tw_mcp_at_member" });
    expect(JSON.parse(text)).toEqual({ draftId: expect.any(String), attachments: ["a.txt"] });
    // The record keeps a file's length and digest in place of its content: "hello" has 5 bytes.
    // The part without a file name is kept as text.
    const sha256 = createHash("sha256").update("hello").digest("hex");
    expect(cloud.calls[0]?.body).toMatchObject([
      { name: "file", filename: "a.txt", type: "text/plain", bytes: 5, sha256 },
      { name: "payload", text: expect.stringContaining("subject") },
    ]);
  });

  it("hands a run out once and gathers what is reported", async () => {
    const cloud = await startCloud({ state: { work: [{ runId: "run_1", instructions: "Do it" }] } });
    const { runner } = (await get(`${cloud.origin}/handover`)).body;
    const headers = { authorization: `Bearer ${runner.token}` };
    const work = `${cloud.origin}/v1/automation-runner/work`;
    // The list gives no more than the id. The instructions belong to the assignment, which a
    // runner gets by claiming the run.
    expect((await get(work, headers)).body).toEqual({ items: [{ runId: "run_1" }] });
    const run = (step: string, body: object = {}) =>
      post(`${cloud.origin}/v1/automation-runs/run_1/${step}`, body, headers);
    expect(JSON.parse((await run("claim")).text).assignment).toMatchObject({ attempt: 1, runId: "run_1" });
    // A run belongs to whoever claimed it first. Even the same runner gets 409 the second time,
    // and the run has left the list.
    expect((await run("claim")).status).toBe(409);
    expect((await get(work, headers)).body).toEqual({ items: [] });
    // A cancellation isn't pushed to the runner. It learns of it from the answer to its next
    // heartbeat and then reports the end itself.
    cloud.control("set", { runs: { run_1: { cancelRequested: true } } });
    expect(JSON.parse((await run("heartbeat")).text)).toEqual({ leaseValid: true, cancelRequested: true });
    await run("complete", { status: "cancelled" });
    expect(cloud.state.runs.run_1.completion).toEqual({ status: "cancelled" });
    expect((await get(work, { authorization: "Bearer a.b" })).status).toBe(401);
  });

  it("proves a connect link by its signature or by an exchange that works once", async () => {
    const cloud = await startCloud();
    const { links } = (await get(`${cloud.origin}/handover`)).body;
    const [head, claims, signature] = new URL(links.signed).searchParams.get("token")?.split(".") ?? [];
    // The signature covers the two encoded parts with the dot between them, exactly as they stand
    // in the link, so they must not be decoded first. With null as the algorithm, verify goes by
    // the type of the key.
    const signed = Buffer.from(`${head}.${claims}`);
    expect(verify(null, signed, links.publicKeyPem, Buffer.from(signature ?? "", "base64url"))).toBe(true);

    const code = new URL(links.exchange).searchParams.get("code");
    const use = (mode: string) => post(`${cloud.origin}/v1/install-connect/${mode}`, { code });
    // A preview leaves the code usable. The two exchanges after it run one after the other, as
    // each await ends before the next begins: the first gets 200, the second 409.
    expect(JSON.parse((await use("preview")).text)).toMatchObject({ iss: cloud.origin, v: 1 });
    expect([(await use("exchange")).status, (await use("exchange")).status]).toEqual([200, 409]);
  });
});

describe("cloud MCP endpoint", () => {
  it("answers the handshake as the strict clients want it", async () => {
    const cloud = await startCloud();
    const hello = await rpc(cloud, "/mcp/agent", "initialize", INITIALIZE);
    expect(JSON.parse(hello.text)).toMatchObject({ id: 7, result: { protocolVersion: "2025-06-18" } });
    expect(hello.headers.get("mcp-protocol-version")).toBe("2025-06-18");
    const notice = { jsonrpc: "2.0", method: "notifications/initialized" };
    const headers = {
      authorization: "Bearer tw_mcp_at_member",
      accept: "application/json, text/event-stream",
    };
    // A notification has no id and so gets no JSON-RPC answer, just 202 with an empty body.
    expect(await post(`${cloud.origin}/mcp/agent`, notice, headers)).toMatchObject({ status: 202, text: "" });
    // -32601 is JSON-RPC's code for an unknown method. It comes inside a regular answer, so a
    // client can tell it from a failed connection.
    expect(JSON.parse((await rpc(cloud, "/mcp/agent", "server/discover")).text).error.code).toBe(-32601);
  });

  // The word that the state holds for a token decides how it is refused. Here "expired" alone
  // leads to 401, the status that asks a client to authenticate anew. The others get 403 or 404.
  it.each([
    ["expired", 401, "invalid_token"],
    ["revoked", 403, "mcp_session_revoked"],
    ["member", 403, "membership_required"],
    ["scope", 403, "insufficient_scope"],
    ["forbidden", 403, "forbidden"],
    ["gone", 404, "not_found"],
  ])("refuses a token whose word is %s", async (word, status, error) => {
    const cloud = await startCloud({ state: { tokens: { tw_mcp_at_member: word } } });
    const refused = await rpc(cloud, "/mcp/agent", "tools/list");
    expect([refused.status, JSON.parse(refused.text).error]).toEqual([status, error]);
  });

  it("shows members skills and Automations, App hosts the connections", async () => {
    const cloud = await startCloud();
    const read = async (uri: string, token?: string) => {
      // The content of a resource is itself JSON in a text, so it is parsed a second time. A
      // refused read has an error and no result, which makes this return undefined.
      const { result } = JSON.parse((await rpc(cloud, "/mcp/agent", "resources/read", { uri }, token)).text);
      return result && JSON.parse(result.contents[0].text);
    };
    const { skills } = await read("skill://index.json");
    expect(skills[0]).toMatchObject({ name: "customer-briefing", url: "skill://customer-briefing/SKILL.md" });
    expect(skills[0]).not.toHaveProperty("text");
    expect((await read("automation://index.json")).total).toBe(1);
    const connections = "tidewell://connect/mcp-servers/index.json";
    // Without a token, rpc takes the member's, for whom this index can't be read.
    expect(await read(connections)).toBeUndefined();
    const { servers } = await read(connections, "tw_mcp_at_apphost");
    expect(servers[0].url).toBe(`${cloud.origin}/mcp/agent/connections/conn_1`);

    const toolsFor = async (token: string) => {
      const answer = await rpc(cloud, "/mcp/agent/connections/conn_1", "tools/list", {}, token);
      return JSON.parse(answer.text).result.tools.map(({ name }: { name: string }) => name);
    };
    // The same connection lists different tools depending on who asks: app_only is shown to the
    // App host and kept from the member.
    expect(await toolsFor("tw_mcp_at_apphost")).toContain("app_only");
    expect(await toolsFor("tw_mcp_at_member")).not.toContain("app_only");
  });

  it("answers in a noisy stream that stays open", async () => {
    const cloud = await startCloud({ state: { stream: "noisy" } });
    const transport = new StreamableHTTPClientTransport(new URL(`${cloud.origin}/open/mcp`));
    const client = new Client({ name: "t", version: "1" });
    // The stream doesn't end after an answer, so the client must pick its answer out as it
    // arrives. One that read to the end first would hang here.
    await client.connect(transport);
    expect((await client.listTools()).tools.map(({ name }) => name)).toContain("echo");
    await client.close();
  });
});

/** A person who consents: the library's client with its memory in a record. */
function createSignIn() {
  // The fields fill up in the course of a sign-in: first the registered client, then the verifier
  // and the consent page, and the tokens after the code was exchanged. The same record must
  // therefore serve the whole sign-in.
  const memory: {
    client?: OAuthClientInformationMixed;
    tokens?: OAuthTokens;
    verifier?: string;
    page?: URL;
  } = {};
  // The registered address and the one used differ in their port, 1 and 4711. The sign-in works
  // nevertheless, so the cloud mustn't insist on the port of a loopback address.
  const provider: OAuthClientProvider = {
    redirectUrl: "http://127.0.0.1:4711/mcp/oauth/callback",
    clientMetadata: { redirect_uris: ["http://127.0.0.1:1/mcp/oauth/callback"], client_name: "t" },
    // These 300 characters with dots must come back unchanged, which signIn checks.
    state: () => "a.b".repeat(100),
    clientInformation: () => memory.client,
    saveClientInformation: (client) => void Object.assign(memory, { client }),
    tokens: () => memory.tokens,
    saveTokens: (tokens) => void Object.assign(memory, { tokens }),
    // No browser is opened: the address is kept, and the test visits it in the person's place.
    redirectToAuthorization: (page) => void Object.assign(memory, { page }),
    saveCodeVerifier: (verifier) => void Object.assign(memory, { verifier }),
    codeVerifier: () => memory.verifier ?? "",
  };
  return { memory, provider };
}

async function signIn(cloud: DevCloud) {
  const { memory, provider } = createSignIn();
  const serverUrl = `${cloud.origin}/mcp`;
  // The first call registers the client and stops at the consent page, as there is no code yet.
  // The second, with the code, needs the verifier that this one has left in the memory.
  expect(await auth(provider, { serverUrl })).toBe("REDIRECT");
  // The redirect leads to port 4711, where the test runs no server. It is therefore not followed,
  // and the code is read from its location.
  const consent = await fetch(memory.page ?? "", { redirect: "manual" });
  const target = new URL(consent.headers.get("location") ?? "");
  expect(target.searchParams.get("state")).toBe("a.b".repeat(100));
  const authorizationCode = target.searchParams.get("code") ?? "";
  expect(await auth(provider, { serverUrl, authorizationCode })).toBe("AUTHORIZED");
  return { memory, provider, iss: target.searchParams.get("iss") };
}

/**
 * Each call makes a new client, so nothing but the provider's memory carries the sign-in over. If
 * the access token is refused, the transport renews it through the provider.
 */
async function echo(cloud: DevCloud, authProvider: OAuthClientProvider) {
  const client = new Client({ name: "t", version: "1" });
  const transport = new StreamableHTTPClientTransport(new URL(`${cloud.origin}/mcp`), { authProvider });
  await client.connect(transport);
  const { content } = await client.callTool({ name: "echo", arguments: { text: "hi" } });
  await client.close();
  return content;
}

describe("sign-in to a remote MCP server", () => {
  it("goes from the challenge to a tool call, and on after the access token has died", async () => {
    const cloud = await startCloud();
    const { provider, memory, iss } = await signIn(cloud);
    expect(iss).toBe(`${cloud.origin}/`);
    expect(await echo(cloud, provider)).toEqual([{ type: "text", text: "hi" }]);

    // This must be read before the next call, because a renewal overwrites the tokens in the
    // memory.
    const used = memory.tokens?.refresh_token ?? "";
    cloud.control("revoke", { access: true });
    expect(await echo(cloud, provider)).toEqual([{ type: "text", text: "hi" }]);
    expect(memory.tokens?.refresh_token).not.toBe(used);
    const { client_id = "", client_secret = "" } = memory.client ?? {};
    const fields = { grant_type: "refresh_token", refresh_token: used, client_id, client_secret };
    // Renewing has replaced the refresh token, and the old one is now worth nothing, even with the
    // right client id and secret.
    const second = await post(`${cloud.origin}/token`, new URLSearchParams(fields));
    expect([second.status, JSON.parse(second.text).error]).toEqual([400, "invalid_grant"]);
  });

  // Each row moves one document and names the issuer that follows. The well-known part of an
  // authorization server's address stands before the issuer's path, so
  // "/.well-known/oauth-authorization-server/mcp" belongs to the issuer at /mcp.
  it.each<[{ resource?: string; server?: string }, string]>([
    [{ resource: "/.well-known/oauth-protected-resource" }, "/"],
    [{ resource: "/mcp/.well-known/oauth-protected-resource" }, "/"],
    [{ server: "/.well-known/oauth-authorization-server/mcp" }, "/mcp"],
    [{ server: "/.well-known/openid-configuration" }, "/"],
  ])("is found with its documents at %o", async (places, issuer) => {
    const cloud = await startCloud({ state: { oauth: { places } } });
    const response = await rpc(cloud, "/mcp", "initialize", INITIALIZE);
    // A client without a valid token learns from this header of the refusal where the resource's
    // document is. That document then names the issuer.
    const named = /resource_metadata="(.+)"/.exec(response.headers.get("www-authenticate") ?? "")?.[1] ?? "";
    const { resource, authorization_servers } = (await get(named)).body;
    expect([resource, authorization_servers]).toEqual([`${cloud.origin}/mcp`, [cloud.origin + issuer]]);
    // The library looks for the resource's document only at the standard places.
    if (!places.resource?.startsWith("/mcp")) expect((await signIn(cloud)).iss).toBe(cloud.origin + issuer);
  });

  it("lets the person refuse", async () => {
    const cloud = await startCloud({ state: { oauth: { ask: true } } });
    const { memory, provider } = createSignIn();
    await auth(provider, { serverUrl: `${cloud.origin}/mcp` });
    const page = await fetch(memory.page ?? "", { redirect: "manual" });
    expect([page.status, await page.text()]).toEqual([200, expect.stringContaining('value="refuse"')]);
    // The consent address already has a query, so the choice can be appended with "&". The refusal
    // goes back to the client as a redirect with an error and no code.
    const refused = await fetch(`${memory.page}&consent=refuse`, { redirect: "manual" });
    const { searchParams } = new URL(refused.headers.get("location") ?? "");
    expect([searchParams.get("error"), searchParams.has("code")]).toEqual(["access_denied", false]);
  });

  it("offers the old transport where the new one is refused", async () => {
    const cloud = await startCloud();
    // The 404 to a POST tells a client that the newer transport isn't offered here. The same
    // address then works with the older one, which begins with an event stream.
    expect((await rpc(cloud, "/legacy/mcp", "initialize", INITIALIZE)).status).toBe(404);
    const client = new Client({ name: "t", version: "1" });
    await client.connect(new SSEClientTransport(new URL(`${cloud.origin}/legacy/mcp`)));
    await expect(client.callTool({ name: "refuse" })).rejects.toMatchObject({ code: -32602 });
    await client.close();
  });
});

describe("control", () => {
  it("is out of reach for foreign web pages", async () => {
    const cloud = await startCloud();
    const headers = { host: "rebound.example" };
    // fetch doesn't let its caller choose the Host header, so node:http is used. A web page can
    // have its own name point to this computer, but its requests still carry that name as the
    // host.
    const refused = await new Promise<IncomingMessage>((done) => {
      getPlainly(`${cloud.origin}/handover`, { headers }, done);
    });
    // The body isn't needed, but it has to be drained so that the connection is released.
    refused.resume();
    expect(refused.statusCode).toBe(403);
    // Browsers let a page send text/plain to another origin without asking first, but not
    // application/json. So the same body is refused under the one type and taken under the other.
    const simple = { "content-type": "text/plain" };
    expect((await post(`${cloud.origin}/__dev/set`, { quota: true }, simple)).status).toBe(400);
    expect((await post(`${cloud.origin}/__dev/set`, { quota: true })).text).toBe('{"ok":true}');
    // Neither the refused request nor those to the control appear among the recorded calls, so a
    // test finds there just what its subject has sent.
    expect([cloud.state.quota, cloud.calls]).toEqual([true, []]);
  });

  it("holds a call until released", async () => {
    const cloud = await startCloud();
    cloud.control("hold", { path: "/v1/llm-providers" });
    // This isn't awaited, since the answer comes after the release further down and the test would
    // block itself.
    const held = get(`${cloud.origin}/v1/llm-providers`, SESSION);
    // A later call overtakes the one that is held.
    await get(`${cloud.origin}/v1/inference-providers`, SESSION);
    await expect.poll(() => cloud.calls.length).toBe(2);
    // A held call is recorded on its arrival, and its status stays null until it is answered.
    expect(cloud.calls.find(({ path }) => path === "/v1/llm-providers")?.status).toBe(null);
    cloud.control("release");
    expect((await held).status).toBe(200);
  });

  it("fails one JSON-RPC method with a prepared answer", async () => {
    const cloud = await startCloud();
    // "$id" is replaced by the id of the call that is answered, here 7, as a client would ignore
    // an answer with a foreign id.
    const body = { jsonrpc: "2.0", id: "$id", result: { protocolVersion: "2024-11-05" } };
    cloud.control("fail", { path: "/mcp/agent", rpc: "initialize", status: 200, body });
    expect((await rpc(cloud, "/mcp/agent", "tools/list")).status).toBe(200);
    expect(JSON.parse((await rpc(cloud, "/mcp/agent", "initialize", INITIALIZE)).text)).toEqual({
      ...body,
      id: 7,
    });
    // The prepared answer is used up by the first call that fits both path and method, so this one
    // gets the true answer again. The tools/list before didn't fit and left it in place.
    expect((await rpc(cloud, "/mcp/agent", "initialize", INITIALIZE)).text).toContain("2025-06-18");
  });

  it("cuts a connection, or stops in the midst of the true answer", async () => {
    const cloud = await startCloud();
    const url = `${cloud.origin}/v1/llm-providers`;
    cloud.control("fail", { path: "/v1/*", reset: true });
    await expect(fetch(url)).rejects.toThrow();
    // The status and headers arrive as usual, and then the body stops after 5 bytes, which are
    // {"llm of the true answer.
    cloud.control("fail", { path: "/v1/*", stallAfter: 5 });
    const leaving = new AbortController();
    const { status, body } = await fetch(url, { headers: SESSION, signal: leaving.signal });
    const reader = body?.getReader();
    const first = await reader?.read();
    expect([status, Buffer.from(first?.value ?? []).toString()]).toEqual([200, '{"llm']);
    // No more bytes would come, so the next read could wait without end. Aborting makes it reject.
    leaving.abort();
    await expect(reader?.read()).rejects.toThrow();
  });
});

describe("other parties", () => {
  it("gives a repository whose branch has a slash in its name", async () => {
    const cloud = await startCloud();
    // In the address of the tree the slash of "release/v1" is encoded, while the raw address below
    // has it plain. There the cloud has to find out by itself where the branch ends and the path
    // begins.
    const tree = await get(`${cloud.origin}/github/api/repos/dev/notes/git/trees/release%2Fv1?recursive=1`);
    const paths = tree.body.tree.map(({ path }: { path: string }) => path);
    expect(paths).toContain(".claude-plugin/plugin.json");
    const file = await fetch(`${cloud.origin}/github/raw/dev/notes/release/v1/skills/take-notes/SKILL.md`);
    expect(await file.text()).toContain("name: take-notes");
  });

  it("converses through the gateway until the quota is used up", async () => {
    const cloud = await startCloud();
    const [row] = Object.values<{ id: string; apiKey: string }>(cloud.state.inferenceProviders);
    const url = `${cloud.origin}/api/v1/providers/${row?.id}/chat/completions`;
    const say = (stream: boolean, key = row?.apiKey) =>
      post(
        url,
        { stream, messages: [{ role: "user", content: "hello" }] },
        { authorization: `Bearer ${key}` },
      );
    expect(JSON.parse((await say(false)).text).choices[0].message.content).toMatch(
      /No model was called\.\n.*hello/,
    );
    // The stream consists of "data:" events parted by empty lines and closes with [DONE], the sign
    // by which clients of this format know the end.
    expect((await say(true)).text).toMatch(/^data: \{[\s\S]*hello[\s\S]*\n\ndata: \[DONE\]\n\n$/);
    expect((await say(true, "other")).status).toBe(401);
    cloud.control("set", { quota: true });
    const refused = await say(false);
    expect([refused.status, JSON.parse(refused.text).error.code]).toEqual([
      429,
      "gateway_usage_limit_reached",
    ]);
  });

  it("serves releases over https, with digests that fit", async () => {
    const dir = await temporaryFolder();
    const cloud = await startCloud({ tls: { dir } });
    // The folder was empty, so the certificate exists from the start of the cloud on and can't be
    // read earlier. Giving it as the authority keeps the check of the connection switched on.
    const ca = await readFile(join(dir, "cert.pem"));
    const load = (path: string) =>
      new Promise<Buffer>((done, fail) => {
        getSecurely(`${cloud.tlsOrigin}/win/stable/${path}`, { ca }, (res) => done(buffer(res))).on(
          "error",
          fail,
        );
      });
    const manifest = (await load("enterprise-linux.yml")).toString();
    expect(manifest).toMatch(
      /^version: 1\.0\.4\nfiles:\n {2}- url: tidewell-enterprise-linux-x86_64-1\.0\.4\.AppImage\n {4}sha512/,
    );
    // The name and the digest come from the manifest, and the digest of the loaded file must equal
    // it. It is in base64, so the hash has to be given in that form too.
    const [, name = "", sha512] = /url: (\S+)\n {4}sha512: (\S+)/.exec(manifest) ?? [];
    expect(
      createHash("sha512")
        .update(await load(name))
        .digest("base64"),
    ).toBe(sha512);
    const { releases } = JSON.parse((await load("velmora-releases.json")).toString());
    expect(releases[0].url).toBe(`${cloud.tlsOrigin}/win/stable/Velmora-Setup-1.0.4.exe`);
  });
});

describe("program", () => {
  const main = resolve("tools/dev-cloud/main.mjs");

  it("signs a server in and names the routes that it lacks", async () => {
    const cloud = await startCloud();
    const told: string[] = [];
    const server = createServer((req, res) => {
      told.push(`${req.method} ${req.url} ${req.headers["x-tidewell-host-token"]}`);
      if (req.url === "/workspaces") return res.end('{"items":[{"id":"ws_1"}]}');
      // This server knows the session route and no reconcile route. The 404 must be reported as
      // "not offered" and must not make the program fail.
      return res.writeHead(req.url === "/orvik-session" ? 204 : 404).end();
    });
    await new Promise<void>((ready) => server.listen(0, "127.0.0.1", ready));
    onTestFinished(() => void server.close());
    const { port } = server.address() as AddressInfo;
    const args = [main, "sign-in", `http://127.0.0.1:${port}`, "--port", new URL(cloud.origin).port];
    // The child gets this variable and nothing else from the environment, not even a PATH, which
    // works because process.execPath is absolute.
    const { stdout } = await promisify(execFile)(process.execPath, args, {
      env: { TIDEWELL_HOST_TOKEN: "h" },
    });
    expect(told).toContain("PUT /orvik-session h");
    expect(stdout).toBe(
      "done: PUT /orvik-session\nskipped, not offered: POST /workspace/ws_1/mcp/tidewell-cloud/reconcile\n",
    );
  });

  it("signs a server out that asks the host about each write", async () => {
    const cloud = await startCloud();
    const program = await startProgram();
    const env = { TIDEWELL_TOKEN: "client-token", TIDEWELL_HOST_TOKEN: "host-token" };
    // Signing in comes first, so that signing out has an entry to remove. The empty list at the
    // end would prove little otherwise.
    for (const command of ["sign-in", "sign-out"]) {
      const args = [main, command, program.url, "--port", new URL(cloud.origin).port];
      const { stdout } = await promisify(execFile)(process.execPath, args, { env });
      expect(stdout).not.toMatch(/failed|skipped/);
    }
    const { body } = await program.call("GET", `/workspace/${program.ids[0]}/mcp`);
    expect(body.items).toEqual([]);
  });

  it("announces itself and has no control unless asked", async () => {
    // Port 0 lets the system choose a free port, so the announced line is the one place to learn
    // it from.
    const child = execFile(process.execPath, [main, "--port", "0"]);
    onTestFinished(() => void child.kill());
    const line = await new Promise<string>((said) => child.stdout?.once("data", said));
    const origin = /^dev cloud listening on (http:\/\/127\.0\.0\.1:\d+)\n$/.exec(line)?.[1] ?? "";
    expect((await get(`${origin}/handover`)).status).toBe(200);
    expect(await get(`${origin}/__dev/state`)).toMatchObject({ status: 404, body: { error: "not_offered" } });
  });
});
