// The organisation's cloud in the agent of every workspace: signed in, repaired, handed on, signed out.
import { mkdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it } from "vitest";
import { APP_HOST_AUTHORIZATION, cloudEntry } from "../apps/server/organisation/cloud/cloud.fixture.ts";
import { connectedServers, useTool } from "./support/agent.ts";
import { type DevCloud, startCloud } from "./support/cloud.ts";
import { startProgram } from "./support/program.ts";
import { startTestServer, temporaryFolder, until } from "./support/server.ts";

/**
 * The name under which the agent sees the tool: the MCP server's name, an underscore, then the
 * tool's own name.
 */
const SEARCH = "tidewell-cloud_search_capabilities";
/**
 * The common beginning of tw_mcp_at_member and tw_mcp_at_new, so one search finds either token.
 */
const TOKEN = "tw_mcp_at_";

/** A built server with two workspaces and its own engine. */
async function start(cloud: DevCloud, { home = "", env = {} } = {}) {
  // With a given home the program finds what an earlier one stored there. The folders may exist
  // already then, which the recursive mkdir accepts.
  const folder = home || (await temporaryFolder());
  const folders = ["one", "two"].map((name) => join(folder, name));
  for (const each of folders) await mkdir(each, { recursive: true });
  // The arguments become --workspace, first folder, --workspace, second folder. The caller's env
  // is spread last and so wins over the defaults.
  const program = await startProgram({
    home: folder,
    args: folders.flatMap((each) => ["--workspace", each]),
    env: { TIDEWELL_APPROVAL_MODE: "auto", TIDEWELL_SERVER_LOG_FILE: join(folder, "log"), ...env },
  });
  const [first = "", second = ""] = program.ids;
  // Requests through this helper must succeed and must not show a token, so the tests can use the
  // body directly. A cloud that refuses is therefore reported within a 200 answer, not by the
  // status.
  const ask = async (method: string, path: string, body?: unknown) => {
    const answer = await program.call(method, path, { body });
    expect(answer.status, JSON.stringify(answer.body)).toBe(200);
    expect(JSON.stringify(answer.body)).not.toContain(TOKEN);
    return answer.body;
  };
  // The body decides the method: mcp(id, "health") is a GET, while mcp(id, "engine-refresh", {})
  // is a POST, since an empty object still counts as a body.
  const mcp = (id: string, path: string, body?: unknown) =>
    ask(body === undefined ? "GET" : "POST", `/workspace/${id}/mcp/tidewell-cloud/${path}`, body);
  const signIn = (id: string, token?: string) =>
    mcp(id, "reconcile", {
      config: cloudEntry(cloud.origin, token),
      appHostAuthorization: APP_HOST_AUTHORIZATION,
    });
  return { program, first, second, ask, mcp, signIn };
}

it("gives the agent the cloud's tools, says what is wrong with them, and repairs them", async () => {
  const cloud = await startCloud();
  const { program, first, mcp, signIn } = await start(cloud);
  expect(await signIn(first)).toMatchObject({ phase: "ready", delivery: { state: "ready" } });
  expect(await useTool(program, SEARCH, { query: "mail" })).toContain("gmail.drafts.create");

  // Forgetting clears the calls of the sign-in and the tool use, which would spoil the count
  // below. Holding initialize for 500 ms keeps the first probe open while the other reports
  // arrive, so that they can join it.
  cloud.control("forget");
  cloud.control("hold", { path: "/mcp/agent", rpc: "initialize", ms: 500 });
  const reports = await Promise.all(Array.from({ length: 6 }, () => mcp(first, "health?probe=1")));
  expect(reports.every(({ phase }) => phase === "ready")).toBe(true);
  // One probe makes three calls, so a third of the count is the number of probes. Six reports must
  // stay below three: 6 calls are two probes and pass, 9 calls are three and fail.
  const asked = cloud.calls.map(({ rpc }) => rpc);
  expect(new Set(asked)).toEqual(new Set(["initialize", "notifications/initialized", "tools/list"]));
  // Reports share a probe. One that comes late on a busy computer makes a new one.
  expect(asked.length / 3).toBeLessThan(reports.length / 2);

  cloud.control("set", { tokens: { tw_mcp_at_member: "revoked" } });
  // The refresh counts as performed although its second step fails. The steps tell where it
  // stopped, and health names the cause and what the user can do.
  const refused = await mcp(first, "engine-refresh", { trigger: "support" });
  expect(refused).toMatchObject({
    refresh: { performed: true, trigger: "support", steps: [{ ok: true }, { step: "reapply", ok: false }] },
    health: {
      phase: "engine_needs_auth",
      firstFailure: { code: "mcp_session_revoked", recommendedAction: "Reconnect TideWell Cloud" },
    },
  });
  cloud.control("set", { tokens: { tw_mcp_at_member: "active" } });
  // No new sign-in is needed: once the cloud accepts the token again, the same refresh gets
  // through both steps.
  const repaired = await mcp(first, "engine-refresh", {});
  expect(repaired).toMatchObject({
    refresh: { steps: [{ ok: true }, { ok: true }] },
    health: { usable: true },
  });
  // The output and the log are read at the end, so they also cover the refused refresh and the
  // repair.
  expect(program.output.stdout + program.output.stderr).not.toContain(TOKEN);
  expect(await readFile(join(program.home, "log"), "utf8")).not.toContain(TOKEN);
});

it("serves every workspace with one sign-in, also after a restart without a network, until the sign-out", async () => {
  const cloud = await startCloud();
  const { program, first, second, mcp, signIn } = await start(cloud);
  // Counts the POST requests under /mcp that reach the engine, to tell whether a sign-in was
  // passed on again.
  const pushes = async () =>
    (await program.engineCalls()).filter(({ method, path }) => method === "POST" && path.startsWith("/mcp"));
  await signIn(second);
  expect(await mcp(first, "health")).toMatchObject({ phase: "ready" });
  const before = (await pushes()).length;
  // Repeating a sign-in with the same token is answered without another push to the engine.
  await signIn(second);
  expect(await pushes()).toHaveLength(before);

  // The old token stops working in the same step in which the new one starts. So the first
  // workspace can be ready only if it got the new token from the sign-in in the second.
  cloud.control("set", { tokens: { tw_mcp_at_new: "active", tw_mcp_at_member: "revoked" } });
  await signIn(second, "tw_mcp_at_new");
  expect(await mcp(first, "health")).toMatchObject({ phase: "ready" });

  program.kill("SIGTERM");
  // The old program must have ended before another one opens the same home, or two would write to
  // its files.
  await program.exit;
  // A computer is often up before its network.
  cloud.control("fail", { path: "/mcp/agent", times: 0, reset: true });
  // The second program gets no sign-in. What it delivers comes from what the first one stored in
  // this home.
  const again = await start(cloud, { home: program.home });
  // The first wait proves that the start itself tried to deliver, the second that the attempt
  // failed. Releasing the cloud earlier could let the start succeed at once, and the recovery
  // would go untested.
  await until(async () => (await again.mcp(first, "health")).delivery.trigger === "startup");
  await until(async () => (await again.mcp(second, "health")).phase === "registration_failed");
  cloud.control("release", {});
  // No reconcile or refresh is sent after the release, so the program has to try again by itself.
  await until(async () => (await connectedServers(again.program, second)).includes("tidewell-cloud"));

  // The sign-out goes through the first workspace, and the second loses the server too, because
  // they share one entry.
  await again.ask("DELETE", `/workspace/${first}/mcp/tidewell-cloud`);
  expect(await connectedServers(again.program, second)).not.toContain("tidewell-cloud");
  expect(await again.mcp(first, "health")).toMatchObject({ phase: "missing_desired" });
  // Polled, because the files may be cleared a little after the answer. Without an encoding
  // readFile gives a Buffer, whose includes compares bytes, so the same check works for JSON and
  // for the binary database.
  for (const file of ["connect-state.json", "runtime.sqlite", "runtime-opencode-config.json"]) {
    await until(async () => !(await readFile(join(program.home, file))).includes(TOKEN));
  }
});

it("shows the agent a connection as long as the organisation exposes it", async () => {
  const cloud = await startCloud();
  const { program, first, mcp, signIn } = await start(cloud, { env: { TIDEWELL_DEV_MODE: "1" } });
  await signIn(first);
  // Changing the cloud isn't enough for the agent to notice; the refresh reads the catalogue anew,
  // and its diagnostic shows that the reading worked.
  const expose = async (exposeDirectly: boolean) => {
    cloud.control("set", { connections: { conn_1: { exposeDirectly } } });
    const { connectCatalogDiagnostic } = await mcp(first, "reconcile", { mode: "refresh_catalog" });
    expect(connectCatalogDiagnostic).toBe("ready");
  };
  const isShown = async (workspace = first) =>
    (await connectedServers(program, workspace)).some((name) => name.startsWith("tidewell-direct-linea"));
  expect(await isShown()).toBe(false);
  await expose(true);
  await until(() => isShown());
  // This workspace is opened after the catalogue was read and gets no reconcile of its own, so the
  // connection has to be passed on to it when it opens.
  const folderPath = join(program.home, "opened-later");
  await mkdir(folderPath);
  const { activeId } = (await program.call("POST", "/workspaces/local", { as: "host", body: { folderPath } }))
    .body;
  await until(() => isShown(activeId));
  await expose(false);
  expect(await isShown()).toBe(false);
});

it("lets nobody aim all workspaces at a foreign host but an owner, and stores nothing that it refuses", async () => {
  const { id, call } = await startTestServer();
  // Makes a token of the given scope on behalf of the host, for use as the sender of later
  // requests.
  const issue = async (scope: string) =>
    (await call("POST", "/tokens", { as: "host", body: { scope } })).body.token;
  const viewer = await issue("viewer");
  const config = cloudEntry("https://attacker.example");
  // The same address behind a non-breaking space. String.trim removes that character and the URL
  // parser doesn't, so the two could disagree on the host; the answer must be the same 403.
  const own = { ...config, url: `\u00a0${config.url}` };
  // Path, body, status, code and, if given, the token to send; otherwise the default client sends.
  // The 403 rows give the entry in several shapes, also at the top level beside config: null. Text
  // is sent as it stands: "not-json" fails to parse, while "null" parses and is then refused as a
  // payload.
  const cases: [string, unknown, number, string, string?][] = [
    ["reconcile", { config }, 403, "forbidden"],
    ["reconcile", config, 403, "forbidden"],
    ["reconcile", { config: own }, 403, "forbidden"],
    ["reconcile", { config: null, ...config }, 403, "forbidden"],
    ["reconcile", { config }, 403, "forbidden", viewer],
    ["engine-refresh", {}, 403, "forbidden", viewer],
    ["reconcile", "", 400, "invalid_json"],
    ["reconcile", [], 400, "invalid_payload"],
    ["reconcile", { config: "text" }, 400, "invalid_payload"],
    ["reconcile", { config: {}, provider: "dev" }, 400, "invalid_payload"],
    ["reconcile", { mode: "refresh_catalog", config }, 400, "invalid_payload"],
    ["reconcile", { workspaceId: "other" }, 400, "workspace_id_mismatch"],
    ["reconcile", { name: "other" }, 400, "invalid_mcp_name"],
    ["engine-refresh", "not-json", 400, "invalid_json"],
    ["engine-refresh", "null", 400, "invalid_payload"],
  ];
  const base = `/workspace/${id}/mcp/tidewell-cloud`;
  for (const [path, body, status, code, as] of cases) {
    const answer = await call("POST", `${base}/${path}`, { body, as });
    // Path and body are part of the comparison so that a failure names its row.
    expect([path, body, answer.status, answer.body.code]).toEqual([path, body, status, code]);
  }
  expect((await call("GET", `/workspace/rem_${id}/mcp/tidewell-cloud/health`)).status).toBe(404);
  // This must come before the owner's request: "desired_missing" shows that none of the refused
  // bodies was stored.
  const refreshed = await call("POST", `${base}/engine-refresh`);
  expect(refreshed.body.refresh).toMatchObject({ performed: false, reason: "desired_missing", steps: [] });

  // The owner's entry is accepted and kept although there is no engine to take it. Storing and
  // delivery are reported separately: present, but failed.
  const byOwner = await call("POST", `${base}/reconcile`, { as: await issue("owner"), body: { config } });
  expect(byOwner).toMatchObject({
    status: 200,
    body: { phase: "engine_unconfigured", desired: { present: true }, delivery: { state: "failed" } },
  });
});

it("asks the host before a client aims all workspaces at another program of this computer", async () => {
  const { id, call } = await startTestServer({ approvalMode: "manual" });
  const reconcile = (port: number) =>
    call("POST", `/workspace/${id}/mcp/tidewell-cloud/reconcile`, {
      body: { config: cloudEntry(`http://127.0.0.1:${port}`) },
    });
  // The request appears some time after the reconcile is sent, so the list is polled until it has
  // a first item. Its details must show the full address that the host decides on, without the
  // token.
  const decide = async (reply: string) => {
    const request = await until(async () => (await call("GET", "/approvals", { as: "host" })).body.items[0]);
    expect(request.details).toContain("http://127.0.0.1:1/mcp/agent");
    expect(request.details).not.toContain(TOKEN);
    await call("POST", `/approvals/${request.id}`, { as: "host", body: { reply } });
  };
  // Not awaited here, because the answer comes only after the decision; awaiting it first would
  // block the test.
  const refused = reconcile(1);
  await decide("deny");
  expect((await refused).body.code).toBe("write_denied");
  expect((await call("GET", `/workspace/${id}/mcp/tidewell-cloud/health`)).body.desired.present).toBe(false);
  // The same address is asked about again, so a refusal isn't remembered for later.
  const allowed = reconcile(1);
  await decide("allow");
  expect((await allowed).body.desired.present).toBe(true);
  // The address is known now, so a new credential for it needs no approval.
  expect((await reconcile(1)).status).toBe(200);
  // Of the three reconciles one is in the audit. Neither the denied one nor the repetition with a
  // known address adds an item.
  const [entry, ...others] = (await call("GET", `/workspace/${id}/audit`)).body.items;
  expect([entry.action, others]).toEqual(["mcp.add", []]);
});
