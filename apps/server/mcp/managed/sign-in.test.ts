/*
 * Drives managed connections through adding, sign-in, gateway calls and sign-out against a test
 * cloud, which records the requests it gets and produces faults on demand. The helpers at the end
 * build on each other: one stops right after the consent, with the provider's answer in hand, and
 * the next also completes the sign-in. Since that answer is plain data, a test can alter, repeat
 * or delay it. The engine's side is a real MCP client whose fetch calls the gateway handler
 * directly. Tests compare three views of the same connection: the vault record, the engine's
 * runtime entry and the cloud's record of calls.
 */
import { randomBytes } from "node:crypto";
import { Client } from "@modelcontextprotocol/sdk/client/index.js";
import { StreamableHTTPClientTransport } from "@modelcontextprotocol/sdk/client/streamableHttp.js";
import { beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import { type DevCloud, startCloud } from "../../../../tests/support/cloud.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { readRuntimeOpencodeConfig, writeRuntimeOpencodeConfig } from "../../platform/store/engine-config.ts";
import { testHome } from "../../platform/store/store.fixture.ts";
import { launchFingerprint } from "../apps/leases.ts";
import {
  createLocalManagedMcpConnection,
  deleteLocalManagedMcp,
  disconnectLocalManagedMcp,
  localManagedMcpAppIdentity,
  type ManagedMcpConnectionInput,
  setLocalManagedMcpEnabled,
} from "./connections.ts";
import { handleLocalManagedMcpGateway, reconcileLocalManagedMcpRuntimeEntries } from "./gateway.ts";
import { runtimeConfig } from "./gateway-entry.ts";
import {
  completeLocalManagedMcpAuthorization,
  endCutOffStarts,
  startLocalManagedMcpAuthorization,
} from "./sign-in.ts";
import {
  getLocalManagedMcpConnection,
  listLocalManagedMcpConnectionsSafe,
  withVaultMutation,
} from "./vault.ts";

const WORKSPACE = "ws_1";
/**
 * Shared by tests with quite different causes, from a closed port to a broken token answer, to
 * show that callers get the same status, code and wording for them.
 */
const COULD_NOT_CONNECT = {
  status: 502,
  code: "managed_mcp_connection_failed",
  message: expect.stringContaining("TideWell could not connect to this MCP server."),
};
const CALL = { name: "echo", arguments: { text: "hi" } };

beforeEach(() => {
  // Lets the tests use plain HTTP and loopback addresses, such as the default in add. Tests about
  // refusals remove the variable again.
  vi.stubEnv("TIDEWELL_ALLOW_PRIVATE_MCP_URLS", "1");
  // Vitest runs a function returned from beforeEach after the test, so a variable changed in one
  // test doesn't reach the next.
  return () => vi.unstubAllEnvs();
});

describe("adding a connection", () => {
  test.each([
    ["not-a-url", "managed_mcp_url_invalid", 'Managed MCP server URL "not-a-url" is invalid.'],
    [
      "http://mcp.example/",
      "managed_mcp_url_not_allowed",
      "TideWell-managed sign-in requires an HTTPS server URL.",
    ],
    ["https://x.invalid/", "managed_mcp_url_not_allowed", "the hostname does not resolve"],
  ])("%s is refused and leaves nothing", async (serverUrl, code, message) => {
    vi.stubEnv("TIDEWELL_ALLOW_PRIVATE_MCP_URLS", undefined);
    const config = serverHome();
    await expect(add(config, { serverUrl })).rejects.toMatchObject({
      ...{ status: 400, code },
      message: expect.stringContaining(message),
    });
    // A connection lives in two places, the vault and the engine's config. A refused address must
    // leave neither half behind.
    await expect(connection(config)).rejects.toMatchObject({ code: "managed_mcp_not_found" });
    expect(await entryOf(config)).toBeUndefined();
  });

  test("keeps the address in normal form, once under a name", async () => {
    const config = serverHome();
    // URL parsing lowers the case of scheme and host and adds the closing slash. Port 81 stays, as
    // it isn't the default for HTTP.
    const added = await add(config, { serverUrl: "HTTP://LOCALHOST:81" });
    expect(added).toMatchObject({
      ...{ serverUrl: "http://localhost:81/", status: "needs_auth", enabled: true },
      ...{ lastError: null, hasCredential: false },
    });
    expect(await entryOf(config)).toEqual(runtimeConfig(config, WORKSPACE, "notes", true));
    await expect(add(config, { serverUrl: "http://localhost:82" })).rejects.toMatchObject({
      code: "managed_mcp_exists",
    });
    // The refused second add named port 82, so equality with the first result shows that it did
    // not overwrite the record.
    expect(await connection(config)).toEqual(added);
  });

  test("leaves a plain server alone that took the name meanwhile", async () => {
    const config = serverHome();
    const plain = { type: "remote", url: "https://mcp.example/" };
    // Writes straight into the engine's config, so the name is taken there while the vault knows
    // nothing of it. The expected code therefore differs from the one for a duplicate in the
    // vault.
    await writeRuntimeOpencodeConfig(config, WORKSPACE, () => ({ mcp: { notes: plain } }));
    await expect(add(config, {})).rejects.toMatchObject({ status: 409, code: "mcp_exists" });
    expect(await entryOf(config)).toEqual(plain);
    await expect(connection(config)).rejects.toMatchObject({ code: "managed_mcp_not_found" });
  });
});

describe("signing in", () => {
  test("gives the engine the provider's tools, without its address or a token of it", async () => {
    const { cloud, config } = await signedIn();
    expect(await connection(config)).toMatchObject({
      status: "connected",
      hasCredential: true,
      enabled: true,
    });
    const entry = await entryOf(config);
    expect(entry).toMatchObject({ type: "remote", enabled: true, oauth: false });
    expect(entry).toHaveProperty("headers.Authorization", expect.stringMatching(/^Bearer [\w-]{43}$/));
    // Searching the serialized entry finds the provider's origin wherever it may be nested, not
    // just in the url field.
    expect(JSON.stringify(entry)).not.toContain(cloud.origin);

    const engine = await engineClient(config);
    expect((await engine.listTools()).tools.map(({ name }) => name)).toContain("echo");
    expect((await engine.callTool(CALL)).content).toEqual([{ type: "text", text: "hi" }]);
    await expect(engine.callTool({ name: "refuse" })).rejects.toThrow(
      "Review the tool input or provider response",
    );
    // A tool's refusal concerns one call, so it must not mark the whole connection as broken.
    expect(await connection(config)).toMatchObject({ status: "connected" });
  });

  test('a connection may be called "constructor" or "__proto__"', async () => {
    const cloud = await startCloud();
    const config = serverHome();
    // Plain objects inherit both names. A lookup by key would find something where nothing was
    // stored, and an assignment to "__proto__" would set the prototype instead of adding an entry.
    for (const name of ["__proto__", "constructor"]) {
      await add(config, { name, serverUrl: `${cloud.origin}/mcp` });
      await complete(config, await begin(config, name));
      expect((await (await engineClient(config, name)).callTool(CALL)).content).toMatchObject([
        { text: "hi" },
      ]);
      await deleteLocalManagedMcp(config, WORKSPACE, name);
      expect(await entryOf(config, name)).toBeUndefined();
    }
  });

  test("a page loaded twice, at once or later, leaves the connection as it is", async () => {
    const { config, cloud, answer } = await asked();
    // Both completions carry the same code, which OAuth lets a client exchange only once. The
    // single /token request below shows that the repeats get the first result instead of spending
    // the code again.
    const [first, second] = await Promise.all([complete(config, answer), complete(config, answer)]);
    expect(second).toEqual(first);
    expect(await complete(config, answer)).toEqual(first);
    expect(cloud.calls.filter(({ path }) => path === "/token")).toHaveLength(1);
    expect(first).toMatchObject({ workspaceId: WORKSPACE, connection: { status: "connected" } });
  });

  test("a second sign-in that fails takes nothing from the first", async () => {
    const { config, answer } = await asked();
    // Starts again before the first answer is used, so two sign-ins are open for one connection.
    // The wrong iss then makes the second fail after the first has succeeded.
    const other = await begin(config);
    await complete(config, answer);
    await expect(complete(config, { ...other, iss: "https://evil.example/" })).rejects.toThrow();
    expect(await connection(config)).toMatchObject({ status: "connected", lastError: null });
  });

  test.each([
    ["a refused registration", { path: "/register", status: 400, body: { error: "invalid_request" } }],
    ["a provider in trouble", { path: "/mcp" }],
  ])("%s becomes one fixed error", async (_case, fault) => {
    const cloud = await startCloud();
    const config = serverHome();
    await add(config, { serverUrl: `${cloud.origin}/mcp` });
    cloud.control("fail", fault);
    // Keeping the error as a value lets two assertions look at the same failure without a second
    // start.
    const failure = await begin(config).catch((error: unknown) => error);
    expect(failure).toMatchObject(COULD_NOT_CONNECT);
    expect(failure).toHaveProperty("details", undefined);
    expect(await connection(config)).toMatchObject({
      ...{ status: "reconnect_required", hasCredential: false },
      lastError: expect.stringContaining("TideWell could not connect"),
    });
  });

  test("an outage takes nothing from a connection that works", async () => {
    const { cloud, config } = await signedIn();
    cloud.control("fail", { path: "/mcp", times: 0 });
    // The same error as for a new connection, but a different outcome: with a working credential
    // stored, the status stays connected and no lastError is kept.
    await expect(begin(config)).rejects.toMatchObject(COULD_NOT_CONNECT);
    expect(await connection(config)).toMatchObject({
      ...{ status: "connected", hasCredential: true, lastError: null },
    });
  });

  test("an account that the provider no longer admits can be replaced by another one", async () => {
    const { cloud, config } = await signedIn();
    cloud.control("fail", { path: "/mcp", status: 403 });
    await complete(config, await begin(config));
    expect(await connection(config)).toMatchObject({ status: "connected" });
    // One visit comes from signedIn and one from the new start, so the person was sent to the
    // provider again instead of being tied to the stored account.
    expect(cloud.calls.filter(({ path }) => path === "/authorize")).toHaveLength(2);
  });

  test("what a server was preparing when it ended is no longer under way at the next start", async () => {
    const { config } = await signedIn();
    await add(config, { name: "other" });
    // Sets both records to the state that a process leaves if it ends midway. One of them has a
    // credential and the other has none.
    await withVaultMutation(config, ({ connections }) => {
      for (const record of Object.values(connections)) record.status = "connecting";
    });
    await endCutOffStarts(config);
    const { connections } = await listLocalManagedMcpConnectionsSafe(config, WORKSPACE);
    // The status follows from what each record still holds: "notes" has its credential and is
    // connected, while "other" has to sign in first.
    expect(connections.map(({ status }) => status)).toEqual(["connected", "needs_auth"]);
  });

  test("a provider that can't be reached, or has a private address, is a failed connection", async () => {
    const config = serverHome();
    await add(config, { serverUrl: "http://127.0.0.1:1/mcp" });
    await expect(begin(config)).rejects.toMatchObject(COULD_NOT_CONNECT);
    vi.stubEnv("TIDEWELL_ALLOW_PRIVATE_MCP_URLS", undefined);
    await expect(begin(config)).rejects.toMatchObject(COULD_NOT_CONNECT);
  });

  test("a registration that makes no sense is reported as a fault of this server", async () => {
    const cloud = await startCloud();
    const config = serverHome();
    await add(config, { serverUrl: `${cloud.origin}/mcp` });
    // The status reports success, but client_id is a number where OAuth has a string. That is why
    // the expected code is not the one for an unreachable provider.
    cloud.control("fail", { path: "/register", status: 201, body: { client_id: 7 } });
    await expect(begin(config)).rejects.toMatchObject({ code: "MCP_CONNECTION_HANDSHAKE_FAILED" });
    expect(await connection(config)).toMatchObject({ lastError: "Connection failed" });
  });

  test.each([
    { path: "/mcp", rpc: "initialize" },
    { path: "/token", reset: true },
    { path: "/token", status: 200, type: "text/html", body: "<h1>Back soon</h1>" },
  ])("a failure after the consent leaves no credential: %o", async (fault) => {
    // The fault is set only after the consent. Set earlier, the one for /mcp could already stop
    // the start of the sign-in, and the completion would never be tested.
    const { cloud, config, answer } = await asked();
    cloud.control("fail", fault);
    await expect(complete(config, answer)).rejects.toMatchObject(COULD_NOT_CONNECT);
    expect(await connection(config)).toMatchObject({ status: "reconnect_required", hasCredential: false });
  });
});

describe("the state that comes back from the provider", () => {
  const invalid = { status: 400, code: "managed_mcp_oauth_state_invalid" };

  test("is taken only as it was signed, for ten minutes, for the same connection and address", async () => {
    const { config, answer } = await asked();
    const [payload = "", tag] = answer.state.split(".");
    // Changes the workspace inside the payload but keeps the old tag, so the signature no longer
    // covers the text.
    const forged = Buffer.from(payload, "base64url").toString().replace(WORKSPACE, "ws_2");
    // These lack the tag, have a part too many, or carry the payload in the tag's place.
    const texts = ["", "x", `${payload}.`, `${answer.state}.`, `${answer.state}.x`, `${payload}.${payload}`];
    for (const state of [...texts, `${Buffer.from(forged).toString("base64url")}.${tag}`]) {
      const refused = complete(config, { ...answer, state });
      await expect(refused).rejects.toMatchObject({ ...invalid, message: "OAuth state is invalid" });
    }
    // The key and the home stay the same, so the signature still holds. Only the server's port
    // differs, which is why the message speaks of a mismatch and not of an invalid state.
    const moved = { ...config, port: config.port + 1 };
    await expect(complete(moved, answer)).rejects.toMatchObject({
      ...invalid,
      message: "OAuth state does not match this connection",
    });
    // One millisecond past ten minutes. Only Date is faked, so timers and network work keep
    // running.
    vi.useFakeTimers({ toFake: ["Date"], now: Date.now() + 600_001 });
    const late = complete(config, answer);
    await expect(late).rejects.toMatchObject({ ...invalid, message: "OAuth state is invalid or expired" });
    vi.useRealTimers();
    // None of the refused answers may touch the record, or a stray callback could make a
    // connection look broken.
    expect(await connection(config)).toMatchObject({ status: "needs_auth", lastError: null });

    await deleteLocalManagedMcp(config, WORKSPACE, "notes");
    await expect(complete(config, answer)).rejects.toMatchObject({ code: "managed_mcp_not_found" });
    // The new connection has the old workspace and name. The earlier answer is still correctly
    // signed, yet a matching name must not be enough to accept it.
    await add(config, {});
    await expect(complete(config, answer)).rejects.toMatchObject(invalid);
  });
});

describe("the gateway", () => {
  test("asks for the connection's own bearer, of this run", async () => {
    const { config } = await signedIn();
    await add(config, { name: "other" });
    // Sends bare requests, as the tests need the exact status and body, which an MCP client would
    // turn into an error. The host header is right, so only the bearer or the method can cause a
    // refusal.
    const ask = (server: ServerConfig, authorization?: string, method = "POST") => {
      // Spreading undefined adds nothing, so the first wrong case sends no Authorization header at
      // all.
      const headers = { host: `127.0.0.1:${server.port}`, ...(authorization && { authorization }) };
      const request = new Request("http://127.0.0.1/", { method, headers });
      return handleLocalManagedMcpGateway(server, request, WORKSPACE, "notes");
    };
    const bearer = runtimeConfig(config, WORKSPACE, "notes", true).headers.Authorization;
    const ofOther = runtimeConfig(config, WORKSPACE, "other", true).headers.Authorization;
    // Two cases are near misses: a bearer that is valid for the other connection, and the right
    // token under the Basic scheme.
    for (const wrong of [undefined, "Bearer", "Bearer x", ofOther, bearer.replace("Bearer", "Basic")]) {
      const refused = await ask(config, wrong);
      expect([refused.status, await refused.json()]).toEqual([401, { error: "unauthorized" }]);
    }
    expect((await ask(config, bearer, "GET")).status).toBe(405);
    expect((await ask(config, bearer, "DELETE")).status).toBe(405);

    // A copy with the same home and vault key stands for the server after a restart. The sign-in
    // survives that, but the bearer from before does not, so the engine needs the rewritten entry.
    const restarted = { ...config };
    await reconcileLocalManagedMcpRuntimeEntries(restarted);
    expect((await ask(restarted, bearer)).status).toBe(401);
    expect((await (await engineClient(restarted)).callTool(CALL)).content).toMatchObject([{ text: "hi" }]);
  });

  test("refuses requests for another host", async () => {
    const { config } = await signedIn();
    // The bearer is the right one here, so the refusal rests on the host alone. It shows on
    // connecting, before any tool is used.
    await expect(engineClient(config, "notes", "evil.example")).rejects.toThrow("Invalid Host header");
  });

  test("eight requests after the access token's end refresh it once", async () => {
    const { cloud, config } = await signedIn();
    const engine = await engineClient(config);
    // Revokes just the access token, after the client has connected. The refresh token still
    // works, so the requests can recover without the user.
    cloud.control("revoke", { access: true });
    await Promise.all(Array.from({ length: 8 }, () => engine.listTools()));
    // The sign-in made one token request and the shared refresh the other. Where a provider
    // replaces the refresh token at each use, parallel refreshes could invalidate one another.
    expect(cloud.calls.filter(({ path }) => path === "/token")).toHaveLength(2);
    expect(await connection(config)).toMatchObject({ status: "connected" });
  });

  test("ends a call that the engine takes back, and no other", async () => {
    const { cloud, config } = await signedIn();
    const [engine, other] = [await engineClient(config), await engineClient(config)];
    cloud.control("hold", { path: "/mcp", rpc: "tools/call", times: 0 });
    const caller = new AbortController();
    const call = engine.callTool(CALL, undefined, { signal: caller.signal });
    const listed = other.listTools();
    // The call must have reached the provider before it is taken back, or there would be nothing
    // to cancel there.
    await expect.poll(() => cloud.calls.some(({ rpc }) => rpc === "tools/call")).toBe(true);
    // The other client's list has to end before the abort. Both clients count their request ids
    // from the same start, and RunningCalls cancels nothing while two running calls share a key.
    await listed;
    caller.abort();
    await expect(call).rejects.toThrow();
    // The client rejects its own call as soon as the signal fires. Only this request shows that
    // the cancellation went on to the provider.
    await expect.poll(() => cloud.calls.some(({ rpc }) => rpc === "notifications/cancelled")).toBe(true);
    cloud.control("release");
    expect((await other.callTool(CALL)).content).toMatchObject([{ text: "hi" }]);
  });

  test("passes on how far a tool is, and says of one without an answer that it may be done", async () => {
    const { cloud, config } = await signedIn();
    const engine = await engineClient(config);
    // The SDK uses a request's id as its progress token, so "$id" appears in both events. The
    // progress has to come first, as the result ends the call.
    const events = [
      { method: "notifications/progress", params: { progressToken: "$id", progress: 3 } },
      { id: "$id", result: { content: [] } },
    ].map((event) => `data: ${JSON.stringify({ jsonrpc: "2.0", ...event })}\n\n`);
    const headers = { "content-type": "text/event-stream" };
    cloud.control("fail", { path: "/mcp", rpc: "tools/call", status: 200, headers, body: events.join("") });
    const heard: number[] = [];
    await engine.callTool(CALL, undefined, { onprogress: ({ progress }) => heard.push(progress) });
    expect(heard).toEqual([3]);

    cloud.control("hold", { path: "/mcp", rpc: "tools/call", times: 0 });
    // The loop below waits for a tools/call on record. The one from the first half has to be gone
    // by then, or the loop would end before the new call arrives.
    cloud.control("forget");
    // setImmediate stays real, so the loop below can give way to network work while the clock
    // stands still.
    vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
    onTestFinished(() => void vi.useRealTimers());
    // The expectation is attached before the clock moves, so the rejection has a handler when it
    // comes.
    const late = expect(engine.callTool(CALL)).rejects.toThrow("It may have done its work all the same");
    while (!cloud.calls.some(({ rpc }) => rpc === "tools/call")) await new Promise(setImmediate);
    // The SDK's client gives up by itself after 60 seconds by default. Stopping at 59 makes sure
    // that the error comes from the gateway, with its warning that the work may be done.
    vi.advanceTimersByTime(59_000);
    await late;
  });

  test("answers also where the provider's result can't be passed on", async () => {
    const { cloud, config } = await signedIn();
    const engine = await engineClient(config);
    // Arrays nested 10,000 deep are valid JSON, but code that walks them recursively can run out
    // of stack. The engine must then get an error and not wait for an answer.
    const nested = `${"[".repeat(10_000)}${"]".repeat(10_000)}`;
    const body = `{"jsonrpc":"2.0","id":"$id","result":{"content":${nested}}}`;
    const headers = { "content-type": "application/json" };
    cloud.control("fail", { path: "/mcp", rpc: "tools/call", status: 200, headers, body });
    await expect(engine.callTool(CALL)).rejects.toThrow("Review the tool input or provider response");
  });

  test("tells the engine when the sign-in is lost, and the user keeps the reason", async () => {
    const { cloud, config } = await signedIn();
    const engine = await engineClient(config);
    // With the refresh token gone too, no recovery is possible. The credential is dropped and the
    // user has to sign in again.
    cloud.control("revoke", { access: true, refresh: true });
    await expect(engine.listTools()).rejects.toThrow("needs to be reconnected in TideWell.");
    expect(await connection(config)).toMatchObject({ status: "reconnect_required", hasCredential: false });

    // Puts a recognizable text in place of the reason, so that the next failed call would be seen
    // to overwrite it.
    await withVaultMutation(config, ({ connections }) => {
      for (const record of Object.values(connections)) record.lastError = "the reason";
    });
    await expect(engine.callTool(CALL)).rejects.toThrow("Reconnect it in TideWell and retry.");
    expect(await connection(config)).toMatchObject({ lastError: "the reason" });
  });

  test("the engine's first try does not make a new connection look broken", async () => {
    const config = serverHome();
    await add(config, {});
    // Connecting succeeds without a sign-in, and only the list is rejected. The record must stay
    // at needs_auth, since nothing that once worked has been lost.
    await expect((await engineClient(config)).listTools()).rejects.toThrow("needs to be reconnected");
    expect(await connection(config)).toMatchObject({ status: "needs_auth", lastError: null });
  });

  test("is closed while the connection is off or signed out, and open again after a new start", async () => {
    const { config } = await signedIn();
    await setLocalManagedMcpEnabled(config, WORKSPACE, "notes", false);
    // Unlike a missing sign-in, a disabled connection already refuses the client's handshake.
    await expect(engineClient(config)).rejects.toThrow("connection_disabled");
    await setLocalManagedMcpEnabled(config, WORKSPACE, "notes", true);
    await engineClient(config);

    expect(await disconnectLocalManagedMcp(config, WORKSPACE, "notes")).toBe(true);
    expect(await entryOf(config)).toMatchObject({ enabled: false, oauth: false });
    expect(await connection(config)).toMatchObject({
      status: "needs_auth",
      hasCredential: false,
      enabled: false,
    });
    // Signing out also switched the connection off. Completing a new sign-in switches it on again,
    // with no separate call to enable it.
    await complete(config, await begin(config));
    expect(await entryOf(config)).toMatchObject({ enabled: true });
    await engineClient(config);
  });
});

test("an App's launch is bound to the credential, and only the gateway address has one", async () => {
  const { cloud, config } = await signedIn();
  const { url } = runtimeConfig(config, WORKSPACE, "notes", true);
  const identity = () => localManagedMcpAppIdentity(config, WORKSPACE, "notes", url);
  // This source of revisions gives null each time, so a change of the fingerprint below must come
  // from the managed connection.
  const connections = { hostNamePrefix: "app-host-", credentialRevision: async () => null };
  const fingerprint = () =>
    launchFingerprint({ serverConfig: config, workspaceId: WORKSPACE, connections }, "notes", { url });
  const [before, bound] = [await identity(), await fingerprint()];
  expect(before).toMatchObject({ credentialRevision: expect.any(String), enabled: true });
  // A closing slash is enough to miss: the identity belongs to the exact gateway address.
  expect(await localManagedMcpAppIdentity(config, WORKSPACE, "notes", `${url}/`)).toBeNull();

  const engine = await engineClient(config);
  expect(await fingerprint()).toBe(bound);
  cloud.control("revoke", { access: true });
  // The revoked token forces a refresh during this list. That replaces the credential but keeps
  // the client registration, so only the first of the two revisions may change.
  await engine.listTools();
  const after = await identity();
  expect(after?.credentialRevision).not.toBe(before?.credentialRevision);
  expect(after?.registrationRevision).toBe(before?.registrationRevision);
  expect(await fingerprint()).not.toBe(bound);
});

interface Answer {
  state: string;
  code: string;
  iss: string;
}

function serverHome(): ServerConfig {
  // The key is made once, outside the callback, so each read gets the same one. A copy of the
  // config shares it too and can open the same vault.
  const key = randomBytes(32);
  const workspace = { id: WORKSPACE, name: "", path: "/", preset: "", workspaceType: "local" as const };
  return testHome({ port: 4711, localManagedMcpVaultKey: async () => key, workspaces: [workspace] }).config;
}

function add(config: ServerConfig, input: Partial<ManagedMcpConnectionInput>) {
  // Tests that never need a provider keep this address. Those that do pass the cloud's own.
  const defaults = { workspaceId: WORKSPACE, name: "notes", serverUrl: "http://127.0.0.1:1/mcp", oauth: {} };
  return createLocalManagedMcpConnection(config, { ...defaults, ...input });
}

/** Starts a sign-in, and returns what the provider's redirect brings back once the person has agreed. */
async function begin(config: ServerConfig, name = "notes"): Promise<Answer> {
  const started = await startLocalManagedMcpAuthorization(config, WORKSPACE, name);
  // A start can also end connected, without an address to visit. Throwing here keeps a test from
  // passing without the consent it is about, and narrows the type for authorizeUrl.
  if (started.status !== "needs_auth") throw new Error("connected without a sign-in");
  // Following the redirect would request the callback address, where no server of the test
  // listens. The answer is read from the Location header instead.
  const redirect = await fetch(started.authorizeUrl, { redirect: "manual" });
  const { searchParams } = new URL(redirect.headers.get("location") ?? "");
  const read = (key: string) => searchParams.get(key) ?? "";
  return { state: read("state"), code: read("code"), iss: read("iss") };
}

function complete(config: ServerConfig, { state, code, iss }: Answer) {
  return completeLocalManagedMcpAuthorization(config, state, code, iss);
}

async function asked(): Promise<{ cloud: DevCloud; config: ServerConfig; answer: Answer }> {
  const cloud = await startCloud();
  const config = serverHome();
  await add(config, { serverUrl: `${cloud.origin}/mcp` });
  return { cloud, config, answer: await begin(config) };
}

async function signedIn() {
  const { cloud, config, answer } = await asked();
  await complete(config, answer);
  return { cloud, config };
}

function connection(config: ServerConfig) {
  return getLocalManagedMcpConnection(config, WORKSPACE, "notes");
}

async function entryOf(config: ServerConfig, name = "notes"): Promise<unknown> {
  const { mcp = {} } = await readRuntimeOpencodeConfig(config, WORKSPACE);
  // Compares the entry's own keys, because mcp["constructor"] would return an inherited function
  // even after the entry was deleted.
  return Object.entries(mcp).find(([key]) => key === name)?.[1];
}

/** Makes an MCP client that only knows the engine's entry. Its requests go straight to the gateway. */
async function engineClient(config: ServerConfig, name = "notes", host = `127.0.0.1:${config.port}`) {
  // Builds the entry as enabled whatever the stored one says, so a client for a disabled
  // connection still reaches the gateway, which has to refuse it by itself.
  const { url, headers } = runtimeConfig(config, WORKSPACE, name, true);
  const client = new Client({ name: "engine", version: "1" });
  const transport = new StreamableHTTPClientTransport(new URL(url), {
    requestInit: { headers: { ...headers, host } },
    fetch: (input, init) => handleLocalManagedMcpGateway(config, new Request(input, init), WORKSPACE, name),
  });
  // Performs the MCP handshake, so a wrong host or a disabled connection makes this helper reject
  // before it returns a client.
  await client.connect(transport);
  return client;
}
