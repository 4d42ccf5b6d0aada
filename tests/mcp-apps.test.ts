// Apps of MCP servers: who may open them, and what their pages may call. The development cloud is the provider.
import { writeFile } from "node:fs/promises";
import { join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { APP_HOST_AUTHORIZATION, cloudEntry } from "../apps/server/organisation/cloud/cloud.fixture.ts";
import { writeRuntimeOpencodeConfig } from "../apps/server/platform/store/engine-config.ts";
import { type DevCloud, startCloud } from "./support/cloud.ts";
import { startProgram } from "./support/program.ts";
import { type Answer, type CallOptions, startTestServer, temporaryFolder, until } from "./support/server.ts";

const SHOW = "ui://dev/show";
/**
 * The context of a page outside any conversation, as opposed to one with a session's ID.
 */
const DASHBOARD = { sessionId: null, readOnly: false };
const HTML = "text/html;profile=mcp-app";

beforeEach(() => {
  vi.stubEnv("TIDEWELL_DEV_MODE", "1");
  return () => vi.unstubAllEnvs();
});

/**
 * Just what `pageOf` needs. A test can thus spread a server and replace its `id` to act in another
 * workspace.
 */
interface Server {
  id: string;
  call(method: string, path: string, options?: CallOptions): Promise<Answer>;
}

/** What the app's page does with Apps. */
function pageOf({ call, id }: Server) {
  const base = `/workspace/${id}`;
  // Takes the path first and the body later, so each endpoint becomes a function of its own. `as`
  // chooses whose credential is sent.
  const post = (path: string) => (body: unknown, as?: string) =>
    call("POST", `${base}/mcp-apps/${path}`, { body, as });
  const resolve = post("resolve");
  const use = post("call");
  return {
    resolve,
    use,
    release: post("release"),
    list: async () => (await call("GET", `${base}/mcp-apps/list`)).body.servers,
    addServer: (name: string, url: string) =>
      call("POST", `${base}/mcp`, { body: { name, config: { type: "remote", url } } }),
    /** Opens an App, and gives what its page needs to call tools. */
    async open(fields: object = { projectedToolName: "apps_show" }, context: object = DASHBOARD) {
      const { status, body } = await resolve({ ...fields, context });
      // Status and body are compared together, so that a failure shows the server's answer. A
      // read-only context fails here, because it gets no launch ID.
      expect([status, body]).toMatchObject([200, { app: { launchId: expect.any(String) } }]);
      const { launchId, serverName, resourceUri, refresh } = body.app;
      // The context is sent again with each call, beside the launch ID. The server compares them,
      // so a call with another session or engine than at the opening is stale.
      const launch = { ...context, launchId, serverName, resourceUri };
      return {
        launchId,
        refresh,
        launch,
        // `more` comes last and can therefore override any field of the launch.
        act: (name: string, more = {}) => use({ ...launch, name, ...more }),
      };
    },
  };
}

/**
 * The cloud starts first because its origin is part of the address under which it is added as the
 * server "apps".
 */
async function setUp(options: Parameters<typeof startTestServer>[0] = {}) {
  const cloud = await startCloud();
  const server = await startTestServer(options);
  const page = pageOf(server);
  await page.addServer("apps", `${cloud.origin}/apps/mcp`);
  return { cloud, server, page };
}

/**
 * Reads the provider's own record, in order of arrival. A call that the server refused by itself
 * leaves no trace here, which is how the tests prove that nothing got through.
 */
function calledTools({ calls }: DevCloud): string[] {
  return calls.filter(({ rpc }) => rpc === "tools/call").map(({ body }) => body.params.name);
}

/**
 * A successful answer has no code, so its second element is undefined.
 */
const outcome = ({ status, body }: Answer) => [status, body.code];

test("a page calls only what its server shows to Apps, and writes only with the user's consent", async () => {
  const workspaces = [await temporaryFolder(), await temporaryFolder()];
  const { cloud, server, page } = await setUp({ workspaces });
  const { launch, launchId, act } = await page.open();
  const other = pageOf({ ...server, id: server.config.workspaces[1]?.id ?? "" });
  const viewer = (await server.call("POST", "/tokens", { as: "host", body: { scope: "viewer" } })).body.token;

  // Each row gives the tool, the changes to a valid launch, the expected status and code, and
  // perhaps another credential. Consent must be the boolean `true`; the string "true" is none.
  // Consent doesn't open a tool meant for the model alone either. A field set to undefined is
  // missing from the request, and a missing `sessionId` differs from null. The row with both a bad
  // digest and a bad engine pins down that the digest is reported.
  const refused: [string, object, number, string, string?][] = [
    ["write", {}, 422, "tool_requires_approval"],
    ["write", { approved: "true" }, 422, "tool_requires_approval"],
    ["write", { approved: true }, 403, "forbidden", viewer],
    ["model_only", { approved: true }, 422, "tool_not_visible"],
    ["missing", {}, 404, "tool_not_found"],
    ["plain", { launchId: undefined }, 422, "missing_launch_context"],
    ["plain", { sessionId: "s" }, 422, "stale_launch_context"],
    ["plain", { sessionId: undefined }, 422, "stale_launch_context"],
    ["plain", { engine: "v2" }, 422, "stale_launch_context"],
    ["plain", { resourceUri: "ui://dev/other" }, 422, "stale_launch_context"],
    ["plain", { engine: null, serverName: "" }, 400, "invalid_launch_context"],
    ["plain", { expectedResourceDigest: null, engine: null }, 400, "invalid_resource_digest"],
    ["", {}, 400, "invalid_payload"],
  ];
  for (const [name, more, status, code, as] of refused) {
    // The row's own name and changes are part of the comparison, so a failure tells which row it
    // was.
    expect([name, more, ...outcome(await page.use({ ...launch, name, ...more }, as))]).toEqual([
      name,
      more,
      status,
      code,
    ]);
  }
  // The same valid launch, used from the second workspace. Neither calling nor releasing works
  // there, and the launch stays usable in its own workspace below.
  expect(outcome(await other.use({ ...launch, name: "plain" }))).toEqual([422, "stale_launch_context"]);
  expect((await other.release({ launchId })).body).toEqual({ released: false });
  // Must stand before the first permitted call, since it covers all refusals above at once.
  expect(calledTools(cloud)).toEqual([]);

  const answer = await act("app_only", { arguments: { text: "hello", odd: null } });
  expect(answer.body).toEqual({
    content: [{ type: "text", text: "The tool app_only was called" }],
    structuredContent: { text: "hello", odd: null },
  });
  expect((await act("write", { approved: true })).status).toBe(200);
  expect(calledTools(cloud)).toEqual(["app_only", "write"]);

  // Releasing twice is no error; the second answer just says that there was nothing left to
  // release.
  expect((await page.release({ launchId })).body).toEqual({ released: true });
  expect((await page.release({ launchId })).body).toEqual({ released: false });
  expect(outcome(await act("plain"))).toEqual([422, "stale_launch_context"]);
  // A body of null is refused where a page wants something, but tolerated when it gives something
  // up.
  for (const path of ["resolve", "call", "release"] as const) {
    const { status } = await server.call("POST", `/workspace/${server.id}/mcp-apps/${path}`, {
      body: "null",
    });
    expect([path, status]).toEqual([path, path === "release" ? 200 : 400]);
  }
});

test("a page that may only be looked at gets nothing with which it could act", async () => {
  const { page } = await setUp();
  // A missing context counts as read-only. The spaces around the tool's name are there to be
  // trimmed.
  for (const context of [undefined, { sessionId: "archived", readOnly: true }]) {
    const { body } = await page.resolve({ projectedToolName: " apps_show ", context });
    const none = { connectDomains: [], resourceDomains: [], frameDomains: [], baseUriDomains: [] };
    // `toEqual` rejects additional fields, so a launch ID or refresh data in this answer would
    // fail the test.
    expect(body.app).toEqual({
      ...{ serverName: "apps", toolName: "show", resourceUri: SHOW, csp: none, prefersBorder: true },
      html: expect.stringContaining("example App"),
    });
  }
  // A context that is given must be complete. Null, a list, a blank session ID and a missing
  // `readOnly` are errors, and don't fall back to the read-only view.
  for (const context of [null, [], { sessionId: " ", readOnly: false }, { sessionId: null }]) {
    const answer = await page.resolve({ projectedToolName: "apps_show", context });
    expect(outcome(answer)).toEqual([400, "invalid_launch_context"]);
  }
  // A tool without an App is an ordinary answer, whereas a malformed name is an error.
  expect((await page.resolve({ projectedToolName: "apps_plain" })).body).toEqual({ app: null });
  expect(outcome(await page.resolve({ projectedToolName: "apps.show" }))).toEqual([400, "invalid_tool_name"]);
});

test("a tool may name an App beside it on the same server, as the server has it now", async () => {
  const { cloud, page } = await setUp();
  const launch = { toolName: "app_only", resourceUri: SHOW };
  // The projected name says which tool was called, and `launch` says which App to open on that
  // tool's server.
  const beside = (more: object, projectedToolName = "apps_model_only") =>
    page.resolve({ projectedToolName, launch: { ...launch, ...more } });
  // The number isn't a usable connection ID, yet it doesn't stop the launch.
  expect((await beside({ connectionId: 7 })).body.app).toMatchObject({ serverName: "apps", ...launch });
  expect(outcome(await beside({ toolName: "model_only" }))).toEqual([422, "tool_not_visible"]);
  expect(outcome(await beside({ toolName: "a b" }))).toEqual([422, "invalid_launch_reference"]);
  expect(outcome(await beside({ resourceUri: "ui://dev/x" }))).toEqual([422, "tool_resource_mismatch"]);
  expect(outcome(await beside({ resourceUri: "https://x" }))).toEqual([400, "invalid_resource_uri"]);
  // The called tool must itself be one that the model can see; "app_only" is shown to Apps alone,
  // so no server is found for it.
  expect(outcome(await beside({}, "apps_app_only"))).toEqual([404, "server_unavailable"]);

  await page.addServer("apps_model", `${cloud.origin}/apps/mcp`);
  // Both servers use the same address, so both now offer "only". The server "apps_model" with
  // "only" and the server "apps" with "model_only" give the same joined name, "apps_model_only",
  // and the server can't tell which was called.
  cloud.state.apps.tools.push({ ...cloud.state.apps.tools[0], name: "only" });
  expect(outcome(await beside({}))).toEqual([422, "ambiguous_tool"]);
});

test("an App opens for no tool of another server that the engine calls the same", async () => {
  const { cloud, page } = await setUp();
  const { tools } = cloud.state.apps;
  cloud.control("set", { apps: { tools: [...tools, { ...tools[0], name: "more_plain" }] } });
  const opened = async () => (await page.resolve({ projectedToolName: "apps_more_plain" })).body.app;
  // So far "apps_more_plain" can only be "more_plain" of "apps".
  expect(await opened()).toMatchObject({ serverName: "apps" });
  await page.addServer("apps_more", `${cloud.origin}/apps/mcp`);
  // Now it may also be "plain" of "apps_more". Without an explicit launch reference, this doubt
  // gives no App instead of an error.
  expect(await opened()).toBeNull();
});

test("a refresh calls the tool again only while the page is the one that was opened", async () => {
  const { cloud, page } = await setUp();
  const page1 = await page.open();
  // A digest is compared without regard to upper and lower case.
  const guard = { expectedResourceDigest: page1.refresh.resourceDigest.toUpperCase() };
  expect((await page1.act("show", guard)).status).toBe(200);
  // A refresh runs without the user, so it can't be combined with the user's consent. The next
  // check shows that it can't be turned to another tool either.
  expect(outcome(await page1.act("show", { ...guard, approved: true }))).toEqual([
    422,
    "mcp_app_refresh_denied",
  ]);
  expect(outcome(await page1.act("plain", guard))).toEqual([422, "mcp_app_refresh_denied"]);

  // A valid digest, but of another document.
  const other = await page.open();
  const wrong = { expectedResourceDigest: "0".repeat(64) };
  // This uses a page of its own because a digest that doesn't match ends the launch, as the last
  // line of this test shows for `page1`, which is still needed until then.
  expect(outcome(await other.act("show", wrong))).toEqual([422, "mcp_app_resource_changed"]);

  // The tool no longer says that it only reads.
  const [show, ...tools] = structuredClone(cloud.state.apps.tools);
  // The tools were cloned above so that the original annotations can be put back. This refusal,
  // unlike a wrong digest, leaves the launch alive: `page1` refreshes again below.
  cloud.control("set", { apps: { tools: [{ ...show, annotations: {} }, ...tools] } });
  expect(outcome(await page1.act("show", guard))).toEqual([422, "mcp_app_refresh_denied"]);
  cloud.control("set", { apps: { tools: [show, ...tools] } });

  // The same document as Base64.
  const html = cloud.state.apps.resources[SHOW].text;
  const blob = Buffer.from(html).toString("base64");
  // The text is set to null because a resource with both text and blob is invalid. The digest
  // depends on the decoded document, so the way it was transported makes no difference.
  cloud.control("set", { apps: { resources: { [SHOW]: { text: null, blob } } } });
  expect((await page1.act("show", guard)).status).toBe(200);

  cloud.control("set", { apps: { resources: { [SHOW]: { text: `${html}!`, blob: null } } } });
  // An ordinary call carries no digest and goes through although the document has grown by one
  // character.
  expect((await page1.act("plain")).status).toBe(200);
  cloud.control("forget");
  expect(outcome(await page1.act("show", guard))).toEqual([422, "mcp_app_resource_changed"]);
  // Earlier calls in this test did reach the provider. The list is empty because `forget` also
  // clears the provider's record, so this speaks for the refused refresh after it.
  expect(calledTools(cloud)).toEqual([]);
  expect((await page.release({ launchId: page1.launchId })).body).toEqual({ released: false });
});

test("whatever changes behind a page ends what it may do", async () => {
  const { cloud, server, page } = await setUp();
  const { config, id } = server;
  // Writes the stored configuration directly. Other servers in the row are kept, `Object` turns a
  // missing `mcp` into an empty object, and without a key no `headers` field is written.
  const setHeader = (key?: string) =>
    writeRuntimeOpencodeConfig(config, id, (row) => {
      const apps = { type: "remote", url: `${cloud.origin}/apps/mcp`, ...(key && { headers: { key } }) };
      return { ...row, mcp: { ...Object(row.mcp), apps } };
    });
  const first = await page.open();
  await page.addServer("other", "https://mcp.example");
  // Adding an unrelated server leaves the page alone.
  expect((await first.act("plain")).status).toBe(200);
  await setHeader("other");
  // The configuration is back to what it was at the opening, and still the page is stale.
  // Comparing the present state with the old one would therefore not be enough.
  await setHeader();
  expect(outcome(await first.act("plain"))).toEqual([422, "stale_launch_context"]);

  const closed = await page.open();
  cloud.control("forget");
  // Stops the call in the middle, while the server reads the document again. `forget` makes that
  // reading necessary.
  cloud.control("hold", { path: "/apps/mcp", rpc: "resources/read" });
  // Not awaited yet, because the call can't end before the hold is released below.
  const waiting = closed.act("plain");
  // Makes sure that the call has passed its first checks before the page is released. The launch
  // has to be checked once more after the reading, or the tool would still be called.
  await until(() => cloud.calls.some(({ rpc }) => rpc === "resources/read"));
  await page.release({ launchId: closed.launchId });
  cloud.control("release");
  expect(outcome(await waiting)).toEqual([422, "stale_launch_context"]);
  expect(calledTools(cloud)).toEqual([]);

  const second = await page.open();
  const tools = structuredClone(cloud.state.apps.tools);
  // The page calls "plain", which is unchanged. What has gone is "show", the tool that opened the
  // page, and its launch depends on that one too.
  cloud.control("set", { apps: { tools: tools.filter(({ name }: { name: string }) => name !== "show") } });
  expect(outcome(await second.act("plain"))).toEqual([422, "stale_launch_context"]);
  const [show, ...others] = tools;
  // Two other ways to lose the opening tool: it's no longer shown to Apps, or it names another
  // document.
  for (const ui of [{ resourceUri: SHOW, visibility: ["model"] }, { resourceUri: "ui://dev/other" }]) {
    cloud.control("set", { apps: { tools: [{ ...show, _meta: { ui } }, ...others] } });
    expect([ui, ...outcome(await second.act("plain"))]).toEqual([ui, 422, "stale_launch_context"]);
  }
  cloud.control("set", { apps: { tools } });
  // Each write replaces the whole file, so denying one tool lifts the denial of the one before.
  const deny = (tool: string) =>
    writeFile(join(server.folder, "opencode.jsonc"), JSON.stringify({ tools: { [tool]: false } }));
  await deny("apps_show");
  // Denying the tool that opened the page stops its calls to other tools as well.
  expect(outcome(await second.act("plain"))).toEqual([422, "tool_denied"]);
  await deny("apps_plain");
  expect(outcome(await second.act("plain"))).toEqual([422, "tool_denied"]);
  // The same page works again, so none of the refusals above has ended its launch.
  expect((await second.act("app_only")).status).toBe(200);
  expect((await server.call("DELETE", `/workspace/${id}/mcp/apps`)).status).toBe(200);
  expect(outcome(await second.act("app_only"))).toEqual([404, "server_unavailable"]);
});

/** The built server, with an engine. */
async function setUpProgram() {
  const cloud = await startCloud();
  const env = { TIDEWELL_APPROVAL_MODE: "auto", TIDEWELL_DEV_MODE: "1" };
  const program = await startProgram({ env });
  const [id = ""] = program.ids;
  // The program lists its workspaces and has no `id` of its own, so the first one is added here.
  const page = pageOf({ ...program, id });
  await page.addServer("apps", `${cloud.origin}/apps/mcp`);
  return { cloud, program, id, page };
}

test("a page of a conversation acts only while the conversation is active", async () => {
  const { cloud, program, id, page } = await setUpProgram();
  const sessions = `/workspace/${id}/opencode/session`;
  const { body: session } = await program.call("POST", sessions, { body: {} });
  const open = (context: object) =>
    page.open({ projectedToolName: "apps_show" }, { readOnly: false, ...context });
  const own = await open({ sessionId: session.id });
  // A page in a conversation gets no refresh data, unlike the dashboard page in the refresh test.
  expect(own.refresh).toBeUndefined();
  expect((await own.act("plain")).status).toBe(200);
  await program.call("PATCH", `${sessions}/${session.id}`, { body: { time: { archived: 1 } } });
  expect(outcome(await own.act("plain"))).toEqual([422, "inactive_session"]);
  // Opening doesn't look the session up. That happens when a tool is called, so an unknown session
  // is noticed only then.
  const unknown = await open({ sessionId: "ses_unknown" });
  expect(outcome(await unknown.act("plain"))).toEqual([404, "session_not_found"]);
  const preview = await open({ sessionId: session.id, engine: "v2" });
  expect(outcome(await preview.act("plain", { engine: "v2" }))).toEqual([422, "inactive_session"]);
  // One call, made before the conversation was archived, has reached the provider.
  expect(calledTools(cloud)).toEqual(["plain"]);
});

test("the organisation's connections show Apps until the sign-out", async () => {
  const { cloud, program, id, page } = await setUpProgram();
  const entry = `/workspace/${id}/mcp/tidewell-cloud`;
  const body = { config: cloudEntry(cloud.origin), appHostAuthorization: APP_HOST_AUTHORIZATION };
  await program.call("POST", `${entry}/reconcile`, { body });
  const [connectionId = ""] = Object.keys(cloud.state.connections);
  // The plain server "apps" is in the list too, but carries no `connectionId`.
  const listed = (await page.list()).find((each: { connectionId?: string }) => each.connectionId);
  expect(listed).toMatchObject({ connectionId, reachable: true });
  expect(listed.apps.map(({ toolName }: { toolName: string }) => toolName)).toContain("app_only");

  // An App of a connection is opened by this reference alone, without a projected tool name.
  const reference = { launch: { connectionId, toolName: "app_only", resourceUri: SHOW } };
  const ofOldCredential = await page.open(reference);
  expect((await ofOldCredential.act("app_only")).status).toBe(200);
  // The provider must know the second credential before the server is told to use it.
  cloud.control("set", { tokens: { tw_mcp_at_apphost2: "active" } });
  const renewed = { ...body, appHostAuthorization: "Bearer tw_mcp_at_apphost2" };
  // The old credential's page stays invalid, even when that credential returns.
  for (const each of [renewed, body]) await program.call("POST", `${entry}/reconcile`, { body: each });
  expect(outcome(await ofOldCredential.act("app_only"))).toEqual([422, "stale_launch_context"]);
  // Opened with the returned credential and kept, to be tried once more after the sign-out.
  const { act } = await page.open(reference);
  expect((await program.call("DELETE", entry)).status).toBe(200);
  // Clears the provider's record, so that the last check of this test sees just what is sent after
  // the sign-out.
  cloud.control("forget");
  expect((await page.list()).map(({ serverName }: { serverName: string }) => serverName)).toEqual(["apps"]);
  const code = "connect_catalog_discovery_unavailable";
  expect(outcome(await page.resolve({ ...reference, context: DASHBOARD }))).toEqual([422, code]);
  expect(outcome(await act("app_only"))).toEqual([422, code]);
  expect(cloud.calls.filter(({ path }) => path.startsWith("/mcp/"))).toEqual([]);
});

test("a server that fails, hangs or says too much costs the others nothing but a wait", async () => {
  const { cloud, page } = await setUp();
  const [show] = cloud.state.apps.tools;
  // Offers copies of "show" under the names t0, t1 and so on. The default page size puts up to
  // 2048 of them into one answer.
  const offer = (count: number, pageSize = 2048) =>
    cloud.control("set", {
      apps: { pageSize, tools: Array.from({ length: count }, (_, i) => ({ ...show, name: `t${i}` })) },
    });
  // Looks at the first server and gives its error or, if there is none, the number of its Apps.
  const shown = async () => {
    const [{ apps, error }] = await page.list();
    return error ?? apps.length;
  };
  cloud.control("set", {
    apps: { tools: [{ ...show, title: "t".repeat(9999), description: "d".repeat(9999) }] },
  });
  const [long] = (await page.list())[0].apps;
  // Both texts were 9999 characters long and are cut to the same length.
  expect([long.title.length, long.description.length]).toEqual([501, 501]);
  // 2048 tools are still allowed, and one more turns the whole catalog into an error instead of a
  // shortened list.
  offer(2048);
  expect(await shown()).toBe(2048);
  offer(2049);
  expect(await shown()).toBe("The MCP tool catalog exceeds the host limit.");
  // 33 tools at one per page make 33 pages, which is too many although the tools themselves are
  // few.
  offer(33, 1);
  expect(await shown()).toBe("MCP tool pagination exceeded the host limit.");
  // A small catalog in one page again, so that the next error can come only from the failing
  // request.
  offer(3);
  cloud.control("fail", { path: "/apps/mcp", rpc: "tools/list", status: 500 });
  expect(await shown()).toBe("HTTP 500");

  await page.addServer("refuses", `${cloud.origin}/mcp`);
  await page.addServer("missing", `${cloud.origin}/nothing`);
  await page.addServer("old", `${cloud.origin}/legacy/mcp`);
  // The servers keep the order in which they were added. For "missing" both transports were tried
  // and both failures are told; "old" is reachable and has no Apps.
  expect(await page.list()).toMatchObject([
    { serverName: "apps", reachable: true },
    { serverName: "refuses", reachable: false, error: expect.stringContaining("needs authentication") },
    { error: "Streamable HTTP POST: HTTP 404; Legacy SSE fallback: HTTP 404" },
    { serverName: "old", reachable: true, apps: [] },
  ]);

  await page.addServer("hangs", `${cloud.origin}/open/mcp`);
  cloud.control("hold", { path: "/open/mcp", times: 0 });
  // Only these two functions are faked, so requests still run in real time while the test decides
  // when the wait is over.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout"] });
  try {
    const listing = page.list();
    // The request must be on its way before the clock moves, or the jump could come before the
    // timeout is set.
    await until(() => cloud.calls.some(({ path }) => path === "/open/mcp"));
    // The other servers have answered when this call has ended.
    await page.resolve({ projectedToolName: "apps_t0" });
    vi.advanceTimersByTime(10_000);
    const servers = await listing;
    expect(servers[0]).toMatchObject({ reachable: true });
    const error = "The MCP server did not respond in time.";
    // The silent server was added last and gets an error of its own, while the others have their
    // results.
    expect(servers.at(-1)).toEqual({ serverName: "hangs", reachable: false, error, apps: [] });
  } finally {
    // Runs after a failure too. Otherwise the fake clock and the held requests would stay behind.
    vi.useRealTimers();
    cloud.control("release");
  }
});

test("an App's document is taken only in the one form that the host can show", async () => {
  const { cloud, page } = await setUp();
  // Base64 turns three bytes into four characters, so 768 KiB of document are exactly 1024 * 1024
  // characters of blob. One character more than that is refused below.
  const limit = 768 * 1024;
  const html = (text: string) => ({ text });
  const csp = (connectDomains: unknown) => ({ text: "", _meta: { ui: { csp: { connectDomains } } } });
  // Each row gives the changes to a resource, and either the length of the accepted document or
  // the error. A blob must have its padding, and text and blob exclude each other. An origin may
  // use http for localhost but not for another host, and may have no path. Seventeen origins are
  // too many even if they are all the same.
  const cases: [object, string | number][] = [
    [html("x".repeat(limit)), limit],
    [html("x".repeat(limit + 1)), "resource_too_large"],
    [{ blob: "PGI+" }, 3],
    [{ blob: "/w==" }, "invalid_resource"],
    [{ blob: "PGI" }, "invalid_resource"],
    [{ blob: "A".repeat(1024 * 1024 + 1) }, "resource_too_large"],
    [{ text: "", blob: "" }, "invalid_resource"],
    [{ text: "", mimeType: "text/html" }, "invalid_resource_mime"],
    [csp(["https://A.example:443/", "https://a.example", "http://localhost:1"]), 0],
    [csp(["http://a.example"]), "invalid_resource_csp"],
    [csp(["https://a.example/path"]), "invalid_resource_csp"],
    [csp(Array(17).fill("https://a.example")), "invalid_resource_csp"],
    [{ text: "", _meta: { ui: { permissions: { camera: {} } } } }, "unsupported_resource_permissions"],
  ];
  for (const [content, expected] of cases) {
    // Replaces the resource completely, so nothing of the case before remains. The valid type
    // comes first, which lets a case override it.
    cloud.state.apps.resources[SHOW] = { mimeType: HTML, ...content };
    const { body } = await page.resolve({ projectedToolName: "apps_show" });
    // The content is cut to 80 characters, because some cases are about a megabyte long and would
    // flood the report of a failure.
    expect([JSON.stringify(content).slice(0, 80), body.code ?? body.app.html.length]).toEqual([
      JSON.stringify(content).slice(0, 80),
      expected,
    ]);
    // Picks the ninth case by identity, so its index must be adjusted when a case is added before
    // it. Its first origin loses the capital letter, the default port and the slash, becomes equal
    // to the second, and three origins become two.
    if (content === cases[8]?.[0]) {
      expect(body.app.csp.connectDomains).toEqual(["https://a.example", "http://localhost:1"]);
    }
  }
});

test("the engine learns which tools belong to Apps, whatever a silent server does, and each is asked once", async () => {
  const { cloud, server, page } = await setUp();
  // This endpoint is asked by the workspace's folder, not by its ID.
  const directory = encodeURIComponent(server.config.workspaces[0]?.path ?? "");
  const read = async () =>
    (await server.call("GET", `/experimental/mcp-apps/tools?directory=${directory}`)).body;
  // A tool without an App whose input schema has alternatives at its top level. It ends up among
  // the hidden ones too.
  const either = { name: "either", inputSchema: { type: "object", anyOf: [{ required: ["a"] }] } };
  // Must come before the first reading, because the catalog is fetched once and a later change
  // would be missed.
  cloud.control("set", { apps: { tools: [...cloud.state.apps.tools, either] } });
  cloud.control("hold", { path: "/open/mcp" });
  await page.addServer("silent", `${cloud.origin}/open/mcp`);
  // An answer may come before the catalogs are known, so the test asks until something is hidden.
  // The held request of "silent" must not keep that from happening.
  await until(async () => (await read()).hidden.length > 0);
  const { showing, hidden } = await read();
  expect(hidden).toEqual(["apps_app_only", "apps_either"]);
  expect(showing).toContain("apps_show");
  expect(showing).not.toContain("apps_plain");
  // The endpoint was read at least twice by now, yet "apps" got a single request for its tools.
  expect(cloud.calls.filter(({ path, rpc }) => path === "/apps/mcp" && rpc === "tools/list")).toHaveLength(1);
});
