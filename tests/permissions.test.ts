/*
 * Drives run modes, permission rules and token limits through the server's HTTP interface. Most
 * tests go through startWithEngine, whose fake engine answers from a map that a test can rewrite
 * to make the engine unreadable, busy or without agents; the two tests on a global engine
 * configuration start a whole program instead. What a call did is then read from its response,
 * from the configuration file on disk and from the requests the fake engine has recorded, where
 * /instance/dispose marks a reload. Overwriting the file or the map is how a test sets the scene,
 * so it has to happen before the call under test.
 */
import { readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { FakeEngine, sendJson } from "../apps/server/engine/proxy/proxy.fixture.ts";
import { DEV_ENGINE_V2_BIN } from "../apps/server/engine/v2/dev-engine.fixture.ts";
import { agentToken } from "../apps/server/platform/model/agent-token.ts";
import { startProgram } from "./support/program.ts";
import { startTestServer, temporaryFolder, until } from "./support/server.ts";

async function startWithEngine() {
  const engine = await FakeEngine.start();
  // Registered before the server starts, so the engine is closed even if that start throws.
  onTestFinished(engine.close);
  const agent = { name: "tidewell", permission: [{ permission: "*", pattern: "*", action: "allow" }] };
  const answers = new Map<string, unknown>([
    ["/permission", []],
    ["/question", []],
    ["/session/status", {}],
    ["/config", { default_agent: "tidewell" }],
    ["/agent", [agent]],
    ["/instance/dispose", true],
  ]);
  for (const path of answers.keys()) {
    // The answer is looked up at each request, so a later answers.set takes effect at once. Only
    // the paths present now get a handler; a new key added by a test would go unserved.
    engine.on.set(path, (_request, response) => sendJson(response, answers.get(path)));
  }
  const server = await startTestServer({ opencodeBaseUrl: engine.url });
  const file = join(server.folder, "opencode.jsonc");
  // The stricter rule and the trailing comment are there to be found again: a change of mode has
  // to leave both in place.
  await writeFile(file, '{ "permission": { "edit": "deny" } } // mine');
  const path = `/workspace/${server.id}/permissions`;
  const setMode = (mode: string, as?: string) => server.call("PUT", `${path}/mode`, { as, body: { mode } });
  return { ...server, answers, engine, file, path, setMode };
}

test("a run mode is saved, and confirmed by the engine or tried again", async () => {
  const { answers, engine, file, setMode } = await startWithEngine();
  const agents = answers.get("/agent");
  // A string where a list of agents is expected. The mode is still written, but the engine can't
  // confirm it, so the refresh is deferred rather than failed.
  answers.set("/agent", "unreadable");
  const deferred = await setMode("run-everything");
  expect(deferred.body).toMatchObject({ changed: true, refresh: "deferred", refreshPending: true });
  expect(deferred.body).not.toHaveProperty("isHeldBack");
  // The mode becomes the "*" entry and stands before "edit", so the person's own rule and comment
  // survive the edit.
  expect(await readFile(file, "utf8")).toMatch(/"\*": "allow",\s*"edit": "deny" } } \/\/ mine/);
  answers.set("/agent", agents);
  // The file holds this mode already, hence changed is false, but the refresh is still owed and is
  // made up for now. Only a further request, with nothing pending, is skipped.
  const retried = (await setMode("run-everything")).body;
  expect(retried).toMatchObject({ mode: "run-everything", changed: false, refresh: "reloaded" });
  expect((await setMode("run-everything")).body).toMatchObject({ refresh: "skipped", refreshPending: false });
  // Three requests, two reloads: the deferred one, the retry, and none for the skipped one.
  expect(engine.seen("/instance/dispose")).toHaveLength(2);
});

test("beside the second generation's engine a mode can be made stricter, and no freer", async () => {
  onTestFinished(() => void vi.unstubAllEnvs());
  // Both variables have to be set before startWithEngine, since the server is started there. The
  // cleanup is registered first, so they are restored even when a later step throws.
  vi.stubEnv("TIDEWELL_ENGINE_V2_PREVIEW", "chat");
  vi.stubEnv("TIDEWELL_OPENCODE2_BIN", DEV_ENGINE_V2_BIN);
  const { call, engine, file, path, setMode } = await startWithEngine();
  await writeFile(file, '{ "permission": { "*": "allow" } }');
  const state = async () => (await call("GET", `${path}/mode`)).body;
  // The restriction isn't reported from the start on, so the state is polled until it is. Setting
  // a mode earlier could meet a server that still allows both directions.
  await until(async () => (await state()).supported === false);
  // The freer mode stays among the choices; it is the request for it that is refused with 409
  // below.
  expect(await state()).toMatchObject({ choices: ["run-everything", "default", "approve"] });
  expect((await setMode("default")).body).toMatchObject({ changed: true, refresh: "reloaded" });
  expect((await setMode("run-everything")).status).toBe(409);
  expect((await state()).mode).toBe("default");
  // One reload, for the stricter mode. The refused request caused none and left the mode at
  // "default".
  expect(engine.seen("/instance/dispose")).toHaveLength(1);
});

test("what holds in all workspaces reaches those, too, that the engine knows already", async () => {
  const folders = [await temporaryFolder(), await temporaryFolder()];
  const { ids, call } = await startProgram({
    args: ["--approval", "auto", ...folders.flatMap((folder) => ["--workspace", folder])],
    env: { TIDEWELL_GLOBAL_ENGINE_CONFIG: "1" },
    // Each change of the mode starts a new engine. The third one is asked twice, and can't confirm it.
    engineStarts: [{ times: 3 }, { times: 1, fail: [{ path: "/agent", status: 503, times: 2 }] }],
  });
  const rules = async () => {
    // One request per workspace, in the order of ids, so a result's position tells which workspace
    // it belongs to.
    const answers = ids.map((id) => call("GET", `/workspace/${id}/permissions/effective`));
    // If the last engine first waits for an old one to end, its planned failure may happen only here.
    return (await Promise.all(answers)).map(({ body: { rows = [] } }) => {
      // Rows are picked by position: the first is the shell, the fifth is access outside the
      // workspace. A response without rows yields two undefined values, which lets a polling
      // caller try again instead of throwing.
      const [shell, , , , outside] = rows;
      return [shell?.action, outside?.exceptions];
    });
  };
  expect(await rules()).toEqual([
    ["allow", 0],
    ["allow", 0],
  ]);
  const first = `/workspace/${ids[0]}`;
  // The order matters. The program starts with "allow", so "approve" comes first to make both
  // steps real changes. With the first start they use up the three engines that work; the fourth,
  // for "default" below, is the one that fails.
  for (const [mode, action] of Object.entries({ approve: "ask", "run-everything": "allow" })) {
    expect((await call("PUT", `${first}/permissions/mode`, { body: { mode } })).body).toMatchObject({ mode });
    // The mode was set through the first workspace only, yet both have to show it.
    await until(async () => (await rules()).every(([shell]) => shell === action));
  }

  // The engine later reads the unconfirmed mode without another request.
  const { body } = await call("PUT", `${first}/permissions/mode`, { body: { mode: "default" } });
  expect(body).toMatchObject({ refresh: "deferred", refreshPending: true });
  await until(async () => !(await call("GET", `${first}/permissions/mode`)).body.refreshPending);

  // The folder is given to the first workspace alone. After a reload for all of them, the count of
  // exceptions goes from 0 to 1 in both.
  await call("PUT", `${first}/authorized-folders`, { body: { folders: ["/shared"] } });
  await call("POST", `${first}/engine/reload`, { body: { allWorkspaces: true } });
  await until(async () => (await rules()).every(([, folders]) => folders === 1));
});

test("a run mode for all workspaces is pending wherever a turn still uses the earlier one, whichever program wrote it", async () => {
  const folders = [await temporaryFolder(), await temporaryFolder()];
  const { ids, call } = await startProgram({
    args: ["--approval", "auto", ...folders.flatMap((folder) => ["--workspace", folder])],
    env: { TIDEWELL_GLOBAL_ENGINE_CONFIG: "1", TIDEWELL_ENGINE_DRAIN_POLL_MS: "100" },
  });
  const modes = ids.map((id) => `/workspace/${id}/permissions/mode`);
  // Gives one flag per workspace, in the order of ids: [false, true] means that only the second
  // one still waits.
  const pending = () => Promise.all(modes.map(async (path) => (await call("GET", path)).body.refreshPending));
  const setMode = async () => (await call("PUT", modes[0] ?? "", { body: { mode: "approve" } })).body;
  const sessions = `/workspace/${ids[1]}/opencode/session`;
  const session = `${sessions}/${(await call("POST", sessions, { body: {} })).body.id}`;
  await call("POST", `${session}/prompt_async`, {
    body: { parts: [{ type: "text", text: "/slow 600000" }] },
  });
  // The turn has to be running before the mode changes, or nothing would hold the second workspace
  // back. The status is searched as text, which spares looking up the session's entry.
  await until(async () => JSON.stringify((await call("GET", `${sessions}/status`)).body).includes("busy"));

  // The response names the file it wrote, which is then overwritten directly, past the server.
  const { refresh, path } = await setMode();
  expect([refresh, await pending()]).toEqual(["reloaded", [false, true]]);
  // Another program's change holds for new work as well, on a third engine.
  await writeFile(path, '{ "permission": { "*": "ask", "bash": "deny" } }');
  await until(async () => JSON.stringify(await pending()) === "[false,true]");
  // The file's "*" is "ask" already, which is what "approve" stands for, so nothing changes; the
  // added "bash" rule doesn't make it another mode.
  expect(await setMode()).toMatchObject({ changed: false, refreshPending: false });
  // The prompt would go on for long, so it is aborted. With the turn gone, no workspace is left
  // pending.
  await call("POST", `${session}/abort`);
  await until(async () => !(await pending()).includes(true));
});

test("a run mode never changes under a running task, nor for a viewer", async () => {
  const { answers, call, file, setMode } = await startWithEngine();
  const before = await readFile(file, "utf8");
  expect((await setMode("everything")).body.code).toBe("invalid_payload");
  const viewer = (await call("POST", "/tokens", { as: "host", body: { scope: "viewer" } })).body.token;
  // Asked while the engine is still idle, so the 403 comes from the viewer's scope and not from a
  // running task.
  expect((await setMode("approve", viewer)).status).toBe(403);
  answers.set("/session/status", { ses_1: { type: "busy" } });
  expect((await setMode("approve")).body.code).toBe("workspace_run_mode_busy");
  // Compared once after all three refusals: neither the unknown mode, the viewer nor the busy
  // engine led to a write.
  expect(await readFile(file, "utf8")).toBe(before);
});

test("rules that win over the mode are listed and removed one by one", async () => {
  const { call, engine, file, path } = await startWithEngine();
  await writeFile(
    file,
    `{ // mine
  "permission": { "*": "ask", "bash": { "git *": "allow", "rm *": "deny" }, "external_directory": { "/a/*": "allow" } },
  "agent": { "build": { "permission": "allow" } }
}`,
  );
  const list = async () => (await call("GET", `${path}/rules`)).body.items;
  // Three items from this file: "*" is the mode itself, and the folder under "external_directory"
  // isn't listed. The agent's short form "allow" is spelled out as permission "*" with pattern
  // "*".
  const [git, rm, build] = await list();
  expect([git, rm, build]).toMatchObject([
    { permission: "bash", pattern: "git *", action: "allow" },
    { permission: "bash", pattern: "rm *", action: "deny" },
    { agent: "build", permission: "*", pattern: "*", action: "allow" },
  ]);
  // Both ids come from the list read before the first removal, so removing one rule must not
  // change the id of another. The comparison with rm afterwards checks the same for the rule that
  // stays.
  for (const { id } of [git, build]) {
    expect((await call("DELETE", `${path}/rules/${id}`)).body).toMatchObject({ refreshPending: false });
  }
  expect(await list()).toEqual([rm]);
  expect(engine.seen("/instance/dispose")).toHaveLength(2);
  expect(await readFile(file, "utf8")).toMatch(
    /^\{ \/\/ mine\n {2}"permission": \{ "\*": "ask", "bash": \{.*"rm \*": "deny" \}/,
  );

  // The rule's text has changed since the person has seen it.
  await writeFile(file, '{ "permission": { "bash": { "rm *": "ask" } } }');
  // The id is tied to the rule's content: "rm *" is now "ask" instead of "deny", so the old id
  // finds nothing and the new rule stays.
  expect((await call("DELETE", `${path}/rules/${rm.id}`)).status).toBe(404);
  expect(await list()).toHaveLength(1);
});

test("shows the rules that the engine goes by, and where they come from", async () => {
  const { answers, call, file, path } = await startWithEngine();
  const rules = [
    { permission: "*", pattern: "*", action: "allow" },
    { permission: "edit", pattern: "*", action: "deny" },
  ];
  // "build" comes first but isn't the one to show: /config names "tidewell" as the default agent.
  answers.set("/agent", [{ name: "build" }, { name: "tidewell", permission: rules }]);
  const { body } = await call("GET", `${path}/effective`);
  expect(body).toMatchObject({ agent: "tidewell", files: { workspace: file } });
  const edit = body.rows.find(({ key }: { key: string }) => key === "edit");
  // Both rules match an edit, and the later, narrower one decides. Its source is the workspace
  // because the file written at the start denies "edit" too.
  expect(edit).toMatchObject({ action: "deny", source: "workspace", rule: rules[1] });
  answers.set("/agent", []);
  expect((await call("GET", `${path}/effective`)).body.code).toBe("opencode_agent_missing");
});

test("the agent's token is good for what the engine's plugins ask, and for nothing else", async () => {
  const { call, config, engine, id } = await startWithEngine();
  const as = agentToken(config);
  const calls: [string, string, unknown?][] = [
    ["POST", "/opencode/permission/per_1/reply", { reply: "always" }],
    ["POST", "/opencode2/api/session/ses_1/form/frm_1/reply", {}],
    ["DELETE", "/opencode/session/ses_1"],
    ["PUT", "/opencode/auth/maker", { type: "api", key: "x" }],
    ["POST", "/mcp-apps/call", { serverName: "a", name: "b", approved: true }],
    ["POST", "/files/content", { path: "a.md", content: "x" }],
    ["GET", "/config"],
  ];
  for (const [method, path, body] of calls) {
    const { status } = await call(method, `/workspace/${id}${path}`, { as, body });
    // The path is compared along with the status so that a failure names the call it belongs to.
    expect([path, status]).toEqual([path, 403]);
  }
  expect((await call("GET", "/opencode/session", { as })).status).toBe(403);
  expect((await call("POST", "/approvals/any", { as, body: { reply: "allow" } })).status).toBe(401);
  // Covers all refusals above: they were decided in the server, before anything was passed on.
  expect(engine.requests).toEqual([]);
  expect((await call("GET", "/experimental/extensions/actions", { as })).status).toBe(200);
  // Making a request to the interface is allowed, but reading the pending ones or replying to them
  // isn't; otherwise a plugin could answer itself.
  expect((await call("POST", "/ui-control/requests", { as, body: { kind: "snapshot" } })).status).toBe(200);
  expect((await call("GET", "/ui-control/pending", { as })).status).toBe(403);
  expect((await call("POST", "/ui-control/requests/any/reply", { as, body: {} })).status).toBe(403);
});

test("no MCP server gets past the approvals by way of the engine, but those that are there can be signed in", async () => {
  const { call, engine, id } = await startWithEngine();
  const config = { type: "local", command: ["sh", "-c", "true"] };
  const write = async (method: string, path: string) =>
    (await call(method, `/workspace/${id}/opencode/${path}`, { body: { name: "x", config } })).status;
  expect(await write("POST", "mcp")).toBe(403);
  // "%6d" is an encoded "m", and a slash is added at the end. The refusal has to hold for other
  // spellings of the same path.
  expect(await write("POST", "%6dcp/")).toBe(403);
  expect(await write("PATCH", "config")).toBe(403);
  expect(await write("PATCH", "global/config")).toBe(403);
  expect(engine.requests).toEqual([]);
  // Set only after the check for no requests. The same body now passes, so it is the path that
  // decides.
  engine.on.set("/mcp/x/auth", (_request, response) => sendJson(response, true));
  expect(await write("POST", "mcp/x/auth")).toBe(200);
});
