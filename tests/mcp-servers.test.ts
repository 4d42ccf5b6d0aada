// MCP servers of a workspace as people add them and the engine uses them, with the development cloud as provider.
import { mkdir, readdir, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { connectedServers, useTool } from "./support/agent.ts";
import { type DevCloud, startCloud } from "./support/cloud.ts";
import { type RunningProgram, startProgram } from "./support/program.ts";
import { startTestServer, until } from "./support/server.ts";

/**
 * With automatic approval a write goes through at once. The test of refusals uses manual approval
 * instead, where a write that nobody approves ends as write_denied.
 */
const AUTO = { TIDEWELL_APPROVAL_MODE: "auto" };
/**
 * The cloud's own address counts as private, so a managed server there is refused without the
 * second variable. Restarts pass the same encryption key again, because the stored sign-in has to
 * outlive the process.
 */
const MANAGED = { ...AUTO, TIDEWELL_ALLOW_PRIVATE_MCP_URLS: "1", TIDEWELL_ENCRYPTION_KEY: "any text" };

/**
 * Binds the calls to the first workspace of the program as it is now. After a restart a new client
 * is needed, since this one keeps the old program. A caller can also pass other ids to reach
 * another workspace.
 */
function clientOf(program: RunningProgram) {
  const { call, ids } = program;
  const base = `/workspace/${ids[0]}`;
  const mcp = (method: string, path = "", body?: unknown) => call(method, `${base}/mcp${path}`, { body });
  // Reads the list anew on each call, so it can be polled. It gives undefined when no entry has
  // the name, and callers that go on to read a field then throw.
  const find = async (name: string) =>
    (await mcp("GET")).body.items.find((item: { name: string }) => item.name === name);
  return { mcp, useTool: (tool: string, input: object) => useTool(program, tool, input), find };
}

// Takes one plain remote entry through adding, use, disabling, sign-out and removal. No step
// reloads the engine or waits, so each change must have reached the engine by the time its request
// is answered.
test("the engine follows the entries of a workspace at once", async () => {
  const cloud = await startCloud();
  const program = await startProgram({ env: AUTO });
  const { mcp, useTool, find } = clientOf(program);
  const config = {
    type: "remote",
    url: `${cloud.origin}/open/mcp`,
    headers: { "X-Key": "secret-of-the-user" },
  };

  const added = await mcp("POST", "", { name: "open", config });
  expect(added).toMatchObject({ status: 200, body: { items: [{ name: "open", source: "config.remote" }] } });
  // The header's value must not come back in the answer, yet the provider must receive it, as the
  // check of cloud.calls shows. Node gives incoming header names in lower case, hence "x-key"
  // there.
  expect(JSON.stringify(added.body)).not.toContain("secret-of-the-user");
  expect(await useTool("open_echo", { text: "hello there" })).toContain("hello there");
  expect(cloud.calls.some(({ headers }) => headers["x-key"] === "secret-of-the-user")).toBe(true);

  expect((await mcp("POST", "/open/enabled", { enabled: false })).status).toBe(200);
  expect(await useTool("open_echo", { text: "again" })).toContain("unavailable tool");
  expect((await find("open")).config.enabled).toBe(false);

  // The sign-out is answered with ok even though the entry is disabled and never had a sign-in.
  expect((await mcp("DELETE", "/open/auth")).body).toEqual({ ok: true });
  expect((await mcp("DELETE", "/open")).body).toEqual({ items: [] });
  // Reads of the engine are left out because they may follow the last write. What remains must end
  // with the disconnect: removing the entry from the list alone would leave the engine connected.
  const writes = (await program.engineCalls()).filter(({ method }) => method !== "GET");
  expect(writes.at(-1)).toMatchObject({ method: "POST", path: "/mcp/open/disconnect" });
  // Entries added through the server are kept elsewhere, so the person's own folder stays empty.
  expect(await readdir(join(program.home, "work"))).toEqual([]);
});

// Here the entry comes from opencode.json in the folder and not from a request. Signing out must
// not take the server away from the engine.
test("a server of the folder's own file goes on after its sign-out", async () => {
  const cloud = await startCloud();
  const program = await startProgram({ env: AUTO });
  const mcp = { open: { type: "remote", url: `${cloud.origin}/open/mcp` } };
  await writeFile(join(program.home, "work/opencode.json"), JSON.stringify({ mcp }));
  // The file was written after the program had started, so the engine has to be reloaded before it
  // knows the entry.
  await program.call("POST", `/workspace/${program.ids[0]}/engine/reload`);
  await until(async () => (await connectedServers(program)).includes("open"));
  expect((await clientOf(program).mcp("DELETE", "/open/auth")).body).toEqual({ ok: true });
  expect(await connectedServers(program)).toEqual(["open"]);
});

// Nobody answers the approvals, so a write that gets as far as asking ends after 50 ms with
// write_denied. The codes therefore also show which check comes first: a bad name gives 400, and a
// viewer gets forbidden, without an approval being asked for.
test("what is refused changes nothing", async () => {
  const { call, id, stop, home } = await startTestServer({ approvalMode: "manual", approvalTimeoutMs: 50 });
  const base = `/workspace/${id}/mcp`;
  const config = { type: "local", command: ["tool"] };
  const viewer = (await call("POST", "/tokens", { as: "host", body: { scope: "viewer" } })).body.token;
  // Each case holds method, path, body, expected status, expected code and, optionally, the token
  // to call with. The body given as text has a name whose toString is null, so converting it to a
  // string would throw; it must still end as a plain 400. "TideWell-Cloud" shows that reserved
  // names are compared without regard to case.
  const cases: [string, string, unknown, number, string, string?][] = [
    ["POST", "", { name: "own", config }, 403, "write_denied"],
    ["POST", "", { name: "own", config }, 403, "forbidden", viewer],
    ["POST", "", { name: " own", config }, 400, "invalid_mcp_name"],
    ["POST", "", '{"name":{"toString":null}}', 400, "invalid_mcp_name"],
    ["POST", "", { name: "TideWell-Cloud", config }, 409, "reserved_mcp_name"],
    ["POST", "", { name: "own" }, 400, "invalid_payload"],
    ["POST", "/managed", { name: " own ", url: " " }, 400, "invalid_payload"],
    ["POST", "/managed", { name: "own", url: "https://a.example" }, 403, "write_denied"],
    ["POST", "/own/managed/connect", undefined, 403, "forbidden", viewer],
    ["POST", "/own/managed/connect", undefined, 404, "managed_mcp_not_found"],
    ["GET", "/own/managed", undefined, 404, "managed_mcp_not_found", viewer],
    ["POST", "/own/enabled", { enabled: "false" }, 400, "invalid_payload"],
    ["POST", "/own/enabled", { enabled: true }, 403, "write_denied"],
    ["DELETE", "/own", undefined, 403, "write_denied"],
    ["DELETE", "/own/auth", undefined, 403, "write_denied"],
  ];
  for (const [method, path, body, status, code, as] of cases) {
    const answer = await call(method, base + path, { body, as });
    // Method and path are compared along with the answer only so that a failure tells which case
    // it was.
    expect([method, path, answer.status, answer.body.code]).toEqual([method, path, status, code]);
  }
  // After all the refusals the list is still empty. A viewer may read it, though the same token
  // was refused for writing.
  expect((await call("GET", base, { as: viewer })).body).toEqual({
    items: [],
    engineSync: null,
    managedOAuthState: { available: true, recovery: null },
  });
  // The first server has to end before another one uses its configuration file. The workspace
  // keeps its id through that file, which is why base still fits.
  await stop();
  const readOnly = await startTestServer({ configPath: join(home, "server.json"), readOnly: true });
  expect((await readOnly.call("DELETE", `${base}/own`)).body.code).toBe("read_only");
  expect((await readOnly.call("GET", base)).status).toBe(200);
});

// Follows one sign-in through use, a clash of names, a restart and the sign-out. The engine is
// given an address of the server itself and a token for it, while the provider's address stays
// with the server.
test("a person signs in to a managed server once, and the engine never sees the provider", async () => {
  const cloud = await startCloud();
  const program = await startProgram({ env: MANAGED });
  const { mcp, useTool } = clientOf(program);
  await signIn(program, cloud);
  expect(await useTool("dev_echo", { text: "hello there" })).toContain("hello there");

  // The name of a managed server is taken for plain entries too, whether they come as a single
  // entry or, as below, in a patch of the whole configuration.
  const { status, body } = await mcp("POST", "", { name: "dev", config: { type: "local", command: ["x"] } });
  expect([status, body.code]).toEqual([409, "mcp_exists"]);
  const other = { type: "local", command: ["x"], enabled: false };
  const patch = async (servers: object) => {
    const options = { body: { opencode: { mcp: servers } } };
    return (await program.call("PATCH", `/workspace/${program.ids[0]}/config`, options)).status;
  };
  // The two patches run one after the other, since the array's elements are awaited in order. The
  // first is refused for its name, the second is accepted.
  expect([await patch({ dev: other }), await patch({ other })]).toEqual([409, 200]);
  // For arrays, toMatchObject also compares the length, so there are exactly these two entries,
  // and the refused patch has not replaced "dev".
  expect((await mcp("GET")).body.items).toMatchObject([
    { name: "other" },
    { name: "dev", managedOAuth: { status: "connected" } },
  ]);
  const pushed = await pushedEntries(program);
  expect(JSON.stringify(pushed)).not.toContain(cloud.origin);
  // The last pushed entry is the one that the engine uses now. Its address and headers are kept
  // for the check after the restart.
  const { url, headers } = pushed.at(-1) ?? {};
  // 32 bytes are 256 bits, and base64url puts 6 bits in a character: 256 / 6 is 42.7, so 43
  // characters without padding.
  expect(headers.Authorization).toMatch(/^Bearer [\w-]{43}$/);

  // The process must be gone before the next one starts on the same home. The check for /authorize
  // further down is about the provider's calls from here on: the stored sign-in has to be enough,
  // without another visit of the person.
  program.kill("SIGTERM");
  await program.exit;
  cloud.control("forget");
  const again = await startProgram({ env: MANAGED, home: program.home });
  // The new program may listen on another port, so only the path of the old address is kept. The
  // token from before the restart must be refused there, while the engine, which got a new entry,
  // goes on working.
  const address = new URL(new URL(url).pathname, again.url).href;
  expect((await fetch(address, { method: "POST", headers })).status).toBe(401);
  expect(await clientOf(again).useTool("dev_echo", { text: "still here" })).toContain("still here");
  expect(cloud.calls.some(({ path }) => path === "/authorize")).toBe(false);

  // Signing out takes the tools from the engine but keeps the entry. Only the DELETE of the entry
  // itself makes the managed server unknown.
  expect((await clientOf(again).mcp("DELETE", "/dev/auth")).body).toEqual({ ok: true });
  expect(await clientOf(again).useTool("dev_echo", { text: "gone" })).toContain("unavailable tool");
  await clientOf(again).mcp("DELETE", "/dev");
  expect((await clientOf(again).mcp("GET", "/dev/managed")).status).toBe(404);
});

// The entry is stored while the provider answers, then the program starts again while it doesn't.
// The engine's first attempt thus fails, and the test waits for that status before it lets the
// provider answer again.
test("a server that was away at the engine's start is used as soon as it is back", async () => {
  const cloud = await startCloud();
  const first = await startProgram({ env: AUTO });
  const config = { type: "remote", url: `${cloud.origin}/open/mcp` };
  await clientOf(first).mcp("POST", "", { name: "open", config });
  first.kill("SIGTERM");
  await first.exit;

  // This has to come before the second start, or the engine could connect at once. The failure
  // lasts until the release below.
  cloud.control("fail", { path: "/open/mcp", times: 0 });
  const { find, useTool } = clientOf(await startProgram({ env: AUTO, home: first.home }));
  await until(async () => (await find("open")).engine?.status === "failed");
  cloud.control("release");
  // Slow answers are answers, too.
  cloud.control("hold", { method: "HEAD", path: "/open/mcp", times: 0, ms: 6000 });
  // Between the release and this point nothing but the list is read: no reload, no use of the
  // tool. The status has to become connected by the server's own doing, even with answers to HEAD
  // that take 6000 ms.
  await until(async () => (await find("open")).engine?.status === "connected");
  expect(await useTool("open_echo", { text: "back again" })).toContain("back again");
});

// The folder's managed server was stored by the first program, but the second one starts without
// knowing the folder. Opening the folder again must bring back the server and its sign-in.
test("a folder that was closed during a restart gets its managed servers back with it", async () => {
  const cloud = await startCloud();
  const first = await startProgram({ env: MANAGED });
  await signIn(first, cloud);
  first.kill("SIGTERM");
  await first.exit;

  const other = join(first.home, "other");
  await mkdir(other);
  // Without its configuration file the new program knows just the folder named on its command
  // line. The option force lets this pass when there is no such file.
  await rm(join(first.home, "server.json"), { force: true });
  const again = await startProgram({ env: MANAGED, home: first.home, args: ["--workspace", other] });
  const added = await again.call("POST", "/workspaces/local", {
    as: "host",
    body: { folderPath: join(first.home, "work"), name: "work" },
  });
  expect(added.status, JSON.stringify(added.body)).toBe(201);
  // The program's own ids name the other folder. Those of the first program still fit, as a folder
  // that is opened again has the same id as before.
  const client = clientOf({ ...again, ids: first.ids });
  await until(async () => (await client.find("dev")).engine?.status === "connected");
  expect(await client.useTool("dev_echo", { text: "still here" })).toContain("still here");
});

// Both programs run at the same time on one home, so they share the stored sign-ins and each
// refresh token. First they renew at the same moment, then they add servers at the same moment,
// and at last one is killed.
test("two servers on the same files lose no sign-in, and one goes on when the other is gone", async () => {
  const cloud = await startCloud();
  const one = await startProgram({ env: MANAGED });
  await signIn(one, cloud);
  const two = await startProgram({ env: MANAGED, home: one.home });
  const servers = [one, two].map(clientOf);
  // The sign-in has already made one call to /token, which is taken off. After round 1 there are
  // two calls, which gives 1. This holds only until the further sign-ins below, which call /token
  // as well.
  const renewals = () => cloud.calls.filter(({ path }) => path === "/token").length - 1;
  for (let round = 1; round <= 4; round++) {
    cloud.control("revoke", { access: true });
    // Both tools are called before either answer is awaited, so both servers find the access token
    // revoked together. The count may still grow by just one in each round: one server renews, and
    // the other has to use the result.
    const said = servers.map(({ useTool }) => useTool("dev_echo", { text: "hello there" }));
    for (const answer of await Promise.all(said)) expect(answer).toContain("hello there");
    expect(renewals()).toBe(round);
  }

  // The names dev0 to dev9 are added all at once, even numbers at the first server and odd ones at
  // the second. If a server wrote back files that it had read before the other's change, some of
  // them would be lost.
  const names = Array.from({ length: 10 }, (_, index) => `dev${index}`);
  const signIns = names.map(async (name, index) => {
    const body = { name, url: `${cloud.origin}/mcp` };
    const added = await servers[index % 2]?.mcp("POST", "/managed", body);
    return (await fetch(added?.body.authorizeUrl)).status;
  });
  // A set of ten equal statuses has one member, so this holds only if each sign-in ended with 200.
  expect(new Set(await Promise.all(signIns))).toEqual(new Set([200]));
  const { find, useTool } = clientOf(one);
  for (const name of names) expect((await find(name)).managedOAuth?.status).toBe("connected");

  // dev1 was added at the second server. The reload lets the first server's engine take it up
  // before the second one is killed, which gets no chance to hand anything over.
  expect((await one.call("POST", `/workspace/${one.ids[0]}/engine/reload`)).status).toBe(200);
  await until(async () => (await find("dev1")).engine?.status === "connected");
  two.kill("SIGKILL");
  await two.exit;
  for (const name of ["dev0", "dev1"]) {
    expect(await useTool(`${name}_echo`, { text: "still here" })).toContain("still here");
  }
});

test("the engine follows what another server on the same files adds, changes and removes", async () => {
  const cloud = await startCloud();
  const program = await startProgram({ env: MANAGED });
  await signIn(program, cloud);
  const other = await startProgram({ env: MANAGED, home: program.home });
  const [one, two] = [clientOf(program), clientOf(other)];
  // Uses the tool again and again until the answer has the given words. It serves both directions:
  // the echoed text shows that the engine has the entry, "unavailable tool" that it has lost it.
  const hears = ({ useTool }: typeof one, answer: string) =>
    until(async () => (await useTool("open_echo", { text: "hello there" })).includes(answer));

  const open = { type: "remote", url: `${cloud.origin}/open/mcp` };
  await one.mcp("POST", "", { name: "open", config: open });
  await hears(two, "hello there");
  // This entry needs no server that answers. Its address occurs nowhere else, so it marks the
  // calls about this entry among all that the engines were told.
  const away = { type: "remote", url: "http://127.0.0.1:1/mcp" };
  await two.mcp("POST", "", { name: "away", config: away });
  await one.mcp("POST", "/open/enabled", { enabled: false });
  await hears(two, "unavailable tool");
  await two.mcp("POST", "/open/enabled", { enabled: true });
  await hears(one, "hello there");
  await one.mcp("DELETE", "/open");
  await hears(two, "unavailable tool");
  // Each engine gets the entry once, including that of the server that has made the change.
  const told = (await program.engineCalls()).filter((call) => JSON.stringify(call).includes(away.url));
  // Both programs share a home, and the recorded calls cover both engines. Two calls therefore
  // mean one for each; a third would mean that a server had repeated its own change.
  expect(told.map(({ method, path }) => `${method} ${path}`)).toEqual(["POST /mcp", "POST /mcp"]);

  // The other server has put its own address into the stored entry of the managed server.
  other.kill("SIGKILL");
  await other.exit;
  expect(await one.useTool("dev_echo", { text: "still here" })).toContain("still here");
});

test("a server at another address of this computer still hears browsers and the engine", async () => {
  const cloud = await startCloud();
  const program = await startProgram({ env: { ...MANAGED, TIDEWELL_HOST: "127.0.0.2" } });
  await signIn(program, cloud);
  expect(await clientOf(program).useTool("dev_echo", { text: "hello there" })).toContain("hello there");
  const { port } = new URL(program.url);
  expect((await fetch(`http://127.0.0.1:${port}/workspaces`)).status).toBe(404);
});

test("without the developer's switch no private address is asked", async () => {
  const cloud = await startCloud();
  vi.stubEnv("TIDEWELL_ENCRYPTION_KEY", "any text");
  // The variables are set in this process, where later tests would see them too, so they are put
  // back when the test ends.
  onTestFinished(() => void vi.unstubAllEnvs());
  const { call, id } = await startTestServer();
  const hosts = ["2130706433", "[::ffff:10.0.0.1]", "localhost"].map((host) => `https://${host}/`);
  for (const url of [...hosts, `${cloud.origin}/mcp`]) {
    const { status, body } = await call("POST", `/workspace/${id}/mcp/managed`, {
      body: { name: "dev", url },
    });
    expect([url, status, body.code]).toEqual([url, 400, "managed_mcp_url_not_allowed"]);
  }
  expect((await call("GET", `/workspace/${id}/mcp/dev/managed`)).status).toBe(404);
  // The address is judged before any request goes out, so the cloud has heard nothing, not even
  // for its own address.
  expect(cloud.calls).toEqual([]);
});

// The provider refuses to register the client, which is the first half of adding. The provider's
// 400 becomes a 502 for the caller, and neither the list nor the managed server's own route may
// know the name afterwards.
test("a server that can't be signed in to is not kept", async () => {
  const cloud = await startCloud();
  const program = await startProgram({ env: MANAGED });
  const { mcp } = clientOf(program);
  cloud.control("fail", {
    path: "/register",
    status: 400,
    body: { error: "invalid_client_metadata", error_description: "no" },
  });
  const { status, body } = await mcp("POST", "/managed", { name: "dev", url: `${cloud.origin}/mcp` });
  expect([status, body.code]).toEqual([502, "managed_mcp_connection_failed"]);
  expect((await mcp("GET")).body.items).toEqual([]);
  expect((await mcp("GET", "/dev/managed")).status).toBe(404);
});

test("a person whose sign-in came to nothing reads why, and a program gets the code", async () => {
  const cloud = await startCloud({ state: { oauth: { ask: true } } });
  vi.stubEnv("TIDEWELL_ENCRYPTION_KEY", "any text");
  vi.stubEnv("TIDEWELL_ALLOW_PRIVATE_MCP_URLS", "1");
  onTestFinished(() => void vi.unstubAllEnvs());
  const { call, id, url } = await startTestServer();
  const mcp = `/workspace/${id}/mcp`;
  const added = await call("POST", `${mcp}/managed`, { body: { name: "dev", url: `${cloud.origin}/mcp` } });
  // Answers the provider's question as a person would. Redirects are not followed, so the address
  // of the callback can be read, and changed, before anyone visits it.
  const consent = (answer: string) =>
    fetch(`${added.body.authorizeUrl}&consent=${answer}`, { redirect: "manual" });
  const refused = (await consent("refuse")).headers.get("location") ?? "";
  const agreed = new URL((await consent("allow")).headers.get("location") ?? "");
  const foreign = new URL(agreed);
  foreign.searchParams.set("iss", "https://evil.example/");
  // Each visit has an address, words for the person and a code for programs. The second address is
  // made by text: replace changes just the first "state=", so "?state=s&iss=i" becomes
  // "?old=s&iss=ix&state=x.y", and only the unknown state is left.
  const visits: [string, string, string][] = [
    [`${url}/mcp/oauth/callback`, "did not come from the provider", "managed_mcp_oauth_callback_invalid"],
    [
      `${agreed}x&state=x.y`.replace("state=", "old="),
      "belongs to another start",
      "managed_mcp_oauth_state_invalid",
    ],
    [foreign.href, "did not come from the provider", "managed_mcp_oauth_callback_invalid"],
    [refused, "Access was refused at the provider", "managed_mcp_oauth_callback_invalid"],
  ];
  // Each address is visited twice, first as a browser that accepts HTML and then without that
  // header. Both must give the same reason, so the first visit may not use up what the second is
  // judged by.
  for (const [address, words, code] of visits) {
    const page = await fetch(address, { headers: { accept: "text/html,*/*" } });
    expect([page.status, page.headers.get("content-type")]).toEqual([400, "text/html; charset=utf-8"]);
    expect(await page.text()).toContain(words);
    expect(await (await fetch(address)).json()).toMatchObject({ code });
  }
  // The failed visits leave the connection as it was: still waiting for a sign-in, with no error
  // stored.
  expect((await call("GET", `${mcp}/dev/managed`)).body).toMatchObject({
    status: "needs_auth",
    lastError: null,
  });
  // The provider has redirected the refusal here, so it still knows the client, which need not register again.
  await call("POST", `${mcp}/dev/managed/connect`);
  expect(cloud.calls.filter(({ path }) => path === "/register")).toHaveLength(1);
});

test("an attempt that ends late takes nothing from the connection that has its name by then", async () => {
  const cloud = await startCloud();
  vi.stubEnv("TIDEWELL_ENCRYPTION_KEY", "any text");
  vi.stubEnv("TIDEWELL_ALLOW_PRIVATE_MCP_URLS", "1");
  onTestFinished(() => void vi.unstubAllEnvs());
  const { call, id } = await startTestServer();
  const mcp = `/workspace/${id}/mcp`;
  const add = () => call("POST", `${mcp}/managed`, { body: { name: "dev", url: `${cloud.origin}/mcp` } });
  // The first attempt is held at the registration, while the second one, made later under the same
  // name, has to get through before the release.
  cloud.control("hold", { path: "/register" });
  const first = add();
  // The removal must come while the first attempt is under way at the provider. Without this wait
  // it could come before the attempt has begun.
  await until(() => cloud.calls.some(({ path }) => path === "/register"));
  await call("DELETE", `${mcp}/dev`);
  expect((await add()).status).toBe(201);
  cloud.control("release");
  // The late attempt finds that its own connection is gone and says so. It must neither remove the
  // newer one nor leave its error there.
  expect((await first).body.code).toBe("managed_mcp_not_found");
  expect((await call("GET", `${mcp}/dev/managed`)).body).toMatchObject({
    status: "needs_auth",
    lastError: null,
  });
});

/** Adds the cloud's server as "dev", and signs in like the person's browser. */
async function signIn(program: RunningProgram, cloud: DevCloud): Promise<void> {
  const { mcp, find } = clientOf(program);
  const added = await mcp("POST", "/managed", { name: "dev", url: `${cloud.origin}/mcp` });
  expect(added).toMatchObject({ status: 201, body: { status: "needs_auth" } });
  expect((await find("dev")).managedOAuth).toMatchObject({ status: "needs_auth", hasCredential: false });
  // Like a browser, fetch follows the redirects, so page.url is the address of the callback at the
  // end. Loading it a second time, as a reload would, still has to give 200.
  const page = await fetch(added.body.authorizeUrl);
  expect(await page.text()).toContain("dev is ready in TideWell");
  expect((await fetch(page.url)).status).toBe(200);
  await until(async () => (await find("dev")).managedOAuth.status === "connected");
}

/**
 * Gives the entries in the order in which the engine got them, so the last is the newest. The
 * empty array makes flatMap drop all other calls.
 */
async function pushedEntries(program: RunningProgram) {
  const calls = await program.engineCalls();
  // biome-ignore lint/suspicious/noExplicitAny: entries as they reached the engine
  return calls.flatMap((call: any) =>
    call.path === "/mcp" && call.method === "POST" ? call.body.config : [],
  );
}
