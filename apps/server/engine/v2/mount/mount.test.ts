/*
 * Drives the mount end to end: HTTP requests go through a listener and the mount to an engine
 * process, and the tests compare the answers with the calls which that engine recorded. One
 * storage, preview, server and pair of sessions serve the whole file, so tests share state and
 * their order matters. Each test looks only at calls recorded after its start. Failures, delays
 * and events are scripted by posting straight to the engine, past the mount. The last test crashes
 * the engine, so a test that needs one has to stand before it.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { afterAll, beforeAll, beforeEach, describe, expect, it, onTestFinished, vi } from "vitest";
import { parseWorkspaceOpencodeV2Mount } from "../../../core/mount-paths.ts";
import { RequestScope } from "../../../core/request-scope.ts";
import { TokenService } from "../../../core/tokens.ts";
import { type ListenerHandle, serve } from "../../../platform/http/listener.ts";
import type { WorkspaceInfo } from "../../../platform/model/types.ts";
import {
  writeGlobalRuntimeOpencodeConfig,
  writeRuntimeOpencodeConfig,
} from "../../../platform/store/engine-config.ts";
import { createEngineV2Preview, type EngineV2Preview } from "../controller.ts";
import {
  createEngineV2Storage,
  DEV_ENGINE_V2_BIN,
  type EngineV2Storage,
  until,
} from "../dev-engine.fixture.ts";
import { proxyWorkspaceOpencodeV2Mount } from "./mount.ts";

let storage: EngineV2Storage;
let preview: EngineV2Preview;
let server: ListenerHandle;
let tokens: TokenService;
/** A session of each workspace. */
let ours: string;
let theirs: string;
/**
 * How many engine calls were on record when the current test began. `calls` cuts them off.
 */
let seen = 0;
/**
 * The preview receives this very object, and the test of a hanging engine changes its fields in
 * place. A new object would not reach the preview.
 */
const silenceLimits = { silenceMs: 30_000, patienceMs: 30_000 };

beforeAll(async () => {
  vi.stubEnv("TIDEWELL_ENGINE_V2_PREVIEW", "");
  vi.stubEnv("TIDEWELL_OPENCODE2_BIN", DEV_ENGINE_V2_BIN);
  storage = await createEngineV2Storage();
  const { config, folder } = storage;
  config.authorizedRoots = [folder];
  // Both workspaces share one engine, so a client of `a` is kept from the sessions of `b` by the
  // mount and not by separate processes.
  for (const id of ["a", "b"]) {
    const path = join(folder, id);
    await mkdir(path);
    config.workspaces.push({
      id,
      name: id,
      path,
      preset: "starter",
      workspaceType: "local",
    } satisfies WorkspaceInfo);
  }
  // Both marker values contain the word "secret", so the test of models can search the whole
  // serialized answer for it.
  const options = { baseURL: "http://127.0.0.1:1/v1", apiKey: "provider-secret" };
  const models = { m: { variants: { high: { secret: "model-secret" } } } };
  await writeGlobalRuntimeOpencodeConfig(config, () => ({ provider: { p: { options, models } } }));

  preview = createEngineV2Preview({ config, silenceLimits, logger: { log: () => {} } });
  tokens = new TokenService(config);
  server = await serve({
    hostname: "127.0.0.1",
    port: 0,
    // Takes the place of the server's routing. The context has no `taskRecovery`, so the mount
    // calls its `send` directly and passes no recovery signal.
    fetch: (request) => {
      const scope = new RequestScope(request, config, { log: () => {} });
      const mount = parseWorkspaceOpencodeV2Mount(scope.url.pathname);
      if (!mount) return new Response(null, { status: 404 });
      const { workspaceId, restPath: proxyPath } = mount;
      const context = { config, scope, tokens, engineV2Preview: preview, workspaceId, proxyPath };
      return proxyWorkspaceOpencodeV2Mount(context);
    },
  });
  // While no engine runs, the mount has no connection and answers 503, so the sessions can't be
  // created earlier.
  await until(() => preview.status().running);
  ours = await createSession("a");
  theirs = await createSession("b");
});

// The optional calls let the cleanup run when `beforeAll` failed halfway. The engine stops before
// its storage is removed, as it may still use the folder.
afterAll(async () => {
  await server?.stop();
  await preview?.stop();
  await storage?.remove();
  vi.unstubAllEnvs();
});

beforeEach(async () => {
  seen = (await storage.calls()).length;
});

/**
 * Calls the mount over HTTP, by default as the owner of the config's token in workspace `a`. The
 * merged headers follow `...options`, which would otherwise replace them and drop the
 * authorization.
 */
function request(path: string, init: RequestInit & { token?: string; workspace?: string } = {}) {
  const { token = storage.config.token, workspace = "a", ...options } = init;
  return fetch(`http://127.0.0.1:${server.port}/workspace/${workspace}/opencode2${path}`, {
    ...options,
    headers: { authorization: `Bearer ${token}`, ...options.headers },
  });
}

const post = (path: string, body: unknown = {}, workspace = "a") =>
  request(path, { method: "POST", body: JSON.stringify(body), workspace });

/**
 * Parses the body without checking it against `T`. The default type suits refusals, whose `code`
 * the tests compare.
 */
async function json<T = { code: string }>(response: Response | Promise<Response>): Promise<T> {
  return JSON.parse(await (await response).text());
}

async function createSession(workspace: string): Promise<string> {
  // Names a folder of neither workspace. The mount has to overwrite it in the body, so the created
  // session must report the workspace's own folder.
  const location = { directory: "/somewhere/else" };
  type Created = { data: { id: string; location: { directory: string } } };
  const { data } = await json<Created>(post("/api/session", { title: workspace, location }, workspace));
  expect(data.location.directory).toBe(join(storage.folder, workspace));
  return data.id;
}

/** Returns the engine's requests since the test began. */
async function calls() {
  return (await storage.calls())
    .slice(seen)
    .map((call) => ({ ...call, line: `${call.method} ${call.path}` }));
}

/** Scripts the behaviour of the engine. */
async function script(verb: string, body: unknown): Promise<void> {
  // The connection is read at each call, because an engine that replaces another may have a
  // different address or password.
  const { url, username, password } = preview.connection() ?? { url: "", username: "", password: "" };
  const authorization = `Basic ${Buffer.from(`${username}:${password}`).toString("base64")}`;
  const init = { method: "POST", headers: { authorization }, body: JSON.stringify(body) };
  expect((await fetch(`${url}/__dev/${verb}`, init)).status).toBe(200);
}

describe("a prompt", () => {
  it("waits for the current skills and carries the current instructions", async () => {
    const skill = join(storage.folder, "a/.opencode/skills/greet");
    await mkdir(skill, { recursive: true });
    await writeFile(join(skill, "SKILL.md"), "---\nname: greet\ndescription: Greets\n---\nSay hello.\n");
    // The first two reads of the skills find an empty list and the third gets the real one, which
    // is why three reads are expected below.
    await script("fail", { path: "/api/skill", times: 2, status: 200, body: { data: [] } });
    await json(post(`/api/session/${ours}/prompt`, { text: "hello" }));

    const entry = `/api/experimental/session/${ours}/instructions/entries/tidewell.context`;
    const asked = (await calls()).filter(
      ({ path }) => path !== "/api/provider" && !path.startsWith("/__dev"),
    );
    // The order is the point: the session's owner is checked first, then the turn is prepared, and
    // the instructions are written before the prompt that depends on them.
    expect(asked.map(({ line }) => line)).toEqual([
      `GET /api/session/${ours}`,
      "GET /api/mcp",
      "GET /api/skill",
      "GET /api/skill",
      "GET /api/skill",
      `PUT ${entry}`,
      `POST /api/session/${ours}/prompt`,
    ]);
    const location = ["location[directory]", join(storage.folder, "a")];
    for (const { query } of asked) expect(query).toEqual([location]);
    // The last but one call is the write of the instructions, directly before the prompt.
    expect(asked.at(-2)?.body).toMatchObject({
      value: { operatingInstructions: expect.any(String), connect: expect.stringContaining("not connected") },
    });
  });

  it("goes nowhere when the skills cannot be read", async () => {
    await script("fail", { path: "/api/skill", status: 503 });
    const response = await post(`/api/session/${ours}/prompt`, { text: "hello" });
    expect(response.status).toBe(502);
    expect(await response.json()).toMatchObject({ code: "engine_skill_sync_failed" });
    // Preparation fails before anything is sent on, so neither the instructions nor the prompt
    // reach the engine.
    expect((await calls()).some(({ method }) => method !== "GET")).toBe(false);
  });
});

it("renews the instructions before a command and a generated answer too, and before nothing else", async () => {
  // `prompt/x` shows that a route which merely begins like a prompt doesn't count as a turn. The
  // requests run one after another, since the recorded order is compared.
  for (const route of ["command", "generate", "prompt/x", "shell"]) {
    await (await post(`/api/session/${ours}/${route}`)).text();
  }
  const writes = (await calls()).filter(({ method }) => method !== "GET");
  expect(writes.map(({ path }) => path.split(`/${ours}/`).at(-1))).toEqual([
    "instructions/entries/tidewell.context",
    "command",
    "instructions/entries/tidewell.context",
    "generate",
    "prompt/x",
    "shell",
  ]);
});

it("lets nobody but a prompt wait for an MCP connection that hangs", async () => {
  const hanging = "/api/experimental/mcp/hanging";
  await script("hold", { path: hanging });
  const mcp = { hanging: { type: "local", command: ["false"] } };
  await writeRuntimeOpencodeConfig(storage.config, "a", () => ({ mcp }));
  // The registration must have reached the engine and be held there, or the requests below would
  // not overlap it.
  await until(async () => (await calls()).some(({ path }) => path === hanging));
  // Not awaited, because it can't finish before the release at the end of the test.
  const prompt = post(`/api/session/${ours}/prompt`, { text: "hello" });

  // An abort, two answers, a change of the session itself and three reads: `mayRunTools` is false
  // for each, so none waits for the connections.
  const answers = [
    post(`/api/session/${ours}/interrupt`),
    post(`/api/session/${ours}/permission/unknown/reply`, { reply: "once" }),
    post(`/api/session/${ours}/form/unknown/reject`),
    request(`/api/session/${ours}`, { method: "PATCH", body: '{"title":"renamed"}' }),
    ...["/api/session/active", "/api/mcp", "/api/provider"].map((path) => request(path)),
  ];
  const statuses = (await Promise.all(answers)).map(({ status }) => status);
  // The two 404s belong to the ids `unknown`. They too prove that the request got through to an
  // answer.
  expect(statuses).toEqual([200, 404, 404, 200, 200, 200, 200]);
  const leaving = new AbortController();
  expect((await request("/api/event", { signal: leaving.signal })).status).toBe(200);
  leaving.abort();

  // If a request had waited for the connection, its registration would have timed out, and this error would be set.
  expect(preview.status().lastError).toBeUndefined();

  const isPrompt = ({ path }: { path: string }) => path.endsWith("/prompt");
  expect((await calls()).some(isPrompt)).toBe(false);
  await script("release", { path: hanging });
  expect((await prompt).status).toBe(200);
  expect((await calls()).some(isPrompt)).toBe(true);
});

it("asks the engine for nothing when it cannot tell whose a session is", async () => {
  await script("fail", { path: `/api/session/${ours}`, status: 503, body: { message: "starting" } });
  const response = await request(`/api/session/${ours}/message`);
  expect([response.status, await response.json()]).toEqual([503, { message: "starting" }]);
  expect((await calls()).some(({ path }) => path.endsWith("/message"))).toBe(false);
});

describe("what a client must not reach", () => {
  // The checks use the resolved path first. `/api/x%2F..%2Fconfig` resolves to `/api/config` and
  // gets 403, while `/api/mcp/..%2Fshell` leaves `/api/mcp` and is then refused with 400 for its
  // encoded "..". That comes before the session lookup, so a path with `THEIRS` and ".." also gets
  // 400, not 404.
  it.each([
    ["GET", "/api/config", 403, "engine_config_private"],
    ["GET", "/api/%63onfig", 403, "engine_config_private"],
    ["GET", "/api//config/", 403, "engine_config_private"],
    ["GET", "/api/x%2F..%2Fconfig", 403, "engine_config_private"],
    ["POST", "/api/mcp", 403, "engine_mcp_managed"],
    ["PUT", "/api/mcp/..%2Fshell", 400, "invalid_path"],
    ["GET", "/api/session/THEIRS/message/..%2F..%2FOURS", 400, "invalid_path"],
    ["PUT", "/api/experimental/mcp/shell", 403, "engine_mcp_managed"],
    ["PUT", "/api/session/OURS/instructions/entries/tidewell.context", 403, "engine_instructions_managed"],
    [
      "PUT",
      "/api/experimental/session/OURS/instructions/entries/tidewell%2Econtext",
      403,
      "engine_instructions_managed",
    ],
    ["GET", "/api/session/THEIRS", 404, "session_not_found"],
    ["GET", "/api/session/THEIRS/message", 404, "session_not_found"],
    ["GET", "/api/%73ession/THEIRS/message", 404, "session_not_found"],
    ["POST", "/api/session/THEIRS/prompt", 404, "session_not_found"],
    ["PUT", "/api/experimental/session/THEIRS/instructions/entries/mine", 404, "session_not_found"],
    ["POST", "/api/session", 400, "invalid_body"],
    ["GET", "/api/%zz", 400, "invalid_path"],
  ])("%s %s", async (method, path, status, code) => {
    // The table is built before `beforeAll` has created the sessions, so it holds placeholders for
    // their ids.
    const target = path.replace("OURS", ours).replace("THEIRS", theirs);
    // An array is valid JSON but has no place for a folder, which gives `invalid_body` for a new
    // session. `fetch` allows no body with GET.
    const response = await request(target, { method, ...(method !== "GET" && { body: "[]" }) });
    expect([response.status, (await json(response)).code]).toEqual([status, code]);
    // The lookup of a session's owner is permitted, as are provider reads. Any other call means
    // that a refused request had an effect.
    const proofs = ["/api/provider", `/api/session/${ours}`, `/api/session/${theirs}`];
    expect((await calls()).filter((call) => call.method !== "GET" || !proofs.includes(call.path))).toEqual(
      [],
    );
  });

  it("is a write for a viewer or on a read-only server, and anything at all without a token", async () => {
    const { token } = await tokens.create("viewer");
    expect((await request("/api/session", { token })).status).toBe(200);
    expect((await request("/api/session", { token, method: "POST" })).status).toBe(403);
    expect((await request("/api/session", { token: "unknown" })).status).toBe(401);
    storage.config.readOnly = true;
    const refusal = await post("/api/session");
    // Reset before the assertion, so that a failure doesn't leave the shared config read-only for
    // later tests.
    storage.config.readOnly = false;
    expect(refusal.status).toBe(403);
  });
});

it("tells viewers that a server has failed, and not the reason, which can quote its command", async () => {
  const data = [{ name: "own", status: { status: "failed", error: 'No program "run -p 1234"' } }];
  await script("fail", { path: "/api/mcp", times: 2, status: 200, body: { data } });
  const { token } = await tokens.create("viewer");
  expect(await json(request("/api/mcp", { token }))).toEqual({
    data: [{ name: "own", status: { status: "failed" } }],
  });
  expect(await json(request("/api/mcp"))).toEqual({ data });
});

it("shows the sessions of the workspace alone, whatever location the client names", async () => {
  // Of these parameters only `limit=5` may survive. The three location parameters are dropped, and
  // the workspace's folder is appended.
  const query = "location=x&location[project]=y&location[directory]=/b&limit=5";
  for (const path of ["/api/session", "/api/%73ession"]) {
    const { data } = await json<{ data: { id: string }[] }>(
      request(`${path}?${query}`, { headers: { "x-opencode-directory": "/b" } }),
    );
    expect(data.map(({ id }) => id)).toEqual([ours]);
  }
  const { query: sent, headers } = (await calls())[0] ?? { query: [], headers: {} };
  expect(sent).toEqual([
    ["limit", "5"],
    ["location[directory]", join(storage.folder, "a")],
  ]);
  expect(headers).not.toHaveProperty("x-opencode-directory");
});

it("shows providers and models without their settings", async () => {
  // The listed entry has to match exactly, so a provider that still carried its `options` would
  // fail here.
  expect(await json(request("/api/provider"))).toEqual({
    data: expect.arrayContaining([{ id: "p", name: "p" }]),
  });
  const models = await json<{ data: unknown[] }>(request("/api/model"));
  expect(models.data).toContainEqual(expect.objectContaining({ id: "m", variants: [{ id: "high" }] }));
  expect(JSON.stringify(models)).not.toContain("secret");
});

it("passes on the events of the workspace, also those that name only their session", async () => {
  const leaving = new AbortController();
  const stream = await request("/api/event", { signal: leaving.signal });
  const reader = stream.body?.pipeThrough(new TextDecoderStream()).getReader();
  let text = "";
  const read = async (wanted: string) => {
    while (!text.includes(wanted)) text += (await reader?.read())?.value ?? "";
  };
  await read(": connected\n\n");
  // The other workspace's events come first. Once our own prompt is reported as finished, they
  // would already be in `text` if the mount let them through.
  await post(`/api/session/${theirs}/prompt`, { text: "hello" }, "b");
  await script("event", { payload: { type: "foreign", location: { directory: join(storage.folder, "b") } } });
  await post(`/api/session/${ours}/prompt`, { text: "hello" });
  await read("session.execution.succeeded");
  expect(text).toContain("session.execution.started");
  expect(text).not.toContain(theirs);
  expect(text).not.toContain("foreign");
  leaving.abort();
});

it("leaves an engine alone that answers, and frees the clients of one that hangs", async () => {
  // Only `Date` is faked. Real timers keep running, so requests and `until` still work while the
  // clock jumps by the silence limit in each round.
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  for (let round = 0; round < 3; round++) {
    expect((await request("/api/session")).status).toBe(200);
    vi.setSystemTime(Date.now() + silenceLimits.silenceMs);
  }
  expect((await calls()).map(({ line }) => line)).toEqual(Array(3).fill("GET /api/session"));

  const { pid = 0 } = preview.status();
  // A stopped process keeps its sockets open but answers nothing, so it hangs instead of failing
  // at once.
  process.kill(pid, "SIGSTOP");
  Object.assign(silenceLimits, { silenceMs: 0, patienceMs: 100 });
  const waiting = request("/api/session");
  expect((await waiting).status).toBeGreaterThanOrEqual(500);
  // Restored before the wait, so that the new engine isn't judged by the short limits.
  Object.assign(silenceLimits, { silenceMs: 30_000, patienceMs: 30_000 });
  await until("another engine runs", () => preview.status().running && preview.status().pid !== pid);
  expect((await request("/api/session")).status).toBe(200);
});

it("answers 503 once the engine has died, and 404 first for an unknown workspace", async () => {
  // The engine may die before it answers the script, so a failed call is expected. The next line
  // checks the result.
  await script("crash", {}).catch(() => {});
  await until(() => !preview.status().running);
  const response = await request("/api/session");
  expect(response.status).toBe(503);
  expect(await response.json()).toEqual({ error: "engine_v2_preview_not_running" });
  // The mount looks up the workspace before it asks for a connection, so 404 wins although no
  // engine runs.
  expect((await request("/api/session", { workspace: "unknown" })).status).toBe(404);
});
