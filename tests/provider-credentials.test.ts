// A stored key reaches every engine that the server launches before it serves, and lies in no other file.
import { execFileSync } from "node:child_process";
import { existsSync } from "node:fs";
import { mkdir, stat, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { afterEach, expect, it, onTestFinished, vi } from "vitest";
import { FakeEngine, sendJson } from "../apps/server/engine/proxy/proxy.fixture.ts";
import { startProgram } from "./support/program.ts";
import { startTestServer } from "./support/server.ts";
import { until } from "./support/until.ts";

const KEY = "sk-stored-key";

// Only the reload test stubs a variable, but the hook runs after each test, so that test's short
// retry time can't reach the next one.
afterEach(() => vi.unstubAllEnvs());

// The first run only stores a provider and its key in a home folder. The second run starts from
// that folder, so what its engine receives must come from storage and not from the requests made
// here.
it("gives a new engine the keys of the managed providers", async () => {
  const first = await startProgram({ env: { TIDEWELL_APPROVAL_MODE: "auto" } });
  const provider = { own: { name: "Own", env: ["OWN_API_KEY"] } };
  await first.call("PATCH", `/workspace/${first.ids[0]}/config`, { body: { opencode: { provider } } });
  await first.call("PUT", "/env", { as: "host", body: { key: "OWN_API_KEY", value: KEY } });
  first.kill("SIGTERM");
  // The first program must have ended before the second one starts on the same home.
  await first.exit;

  const { home, engineCalls, call, ids } = await startProgram({ home: first.home });
  expect((await call("GET", `/workspace/${ids[0]}/opencode/session`)).status).toBe(200);
  const paths = (await engineCalls()).map(({ method, path }) => `${method} ${path}`);
  // The last delivery counts. If there is none, `lastIndexOf` gives -1 and the next check fails.
  const delivered = paths.lastIndexOf("PUT /auth/own");
  expect(delivered).toBeGreaterThan(0);
  // Searches from the delivery onwards, so an earlier session request can't satisfy the check.
  // Without a later one, `indexOf` gives -1, which is less than `delivered`.
  expect(paths.indexOf("GET /experimental/session", delivered)).toBeGreaterThan(delivered);

  // `grep` ends with an error when nothing matches, so `execFileSync` throws if the key was not
  // stored at all. The engine's own folder is left out of the search.
  const found = execFileSync("grep", ["-rlF", KEY, home, "--exclude-dir=engine"], { encoding: "utf8" });
  const [file = "", ...others] = found.trim().split("\n");
  expect(file).toMatch(/env\.json$/);
  expect(others).toEqual([]);
  // The mask drops the file type from the mode and keeps the nine permission bits: only the owner
  // may read and write.
  expect((await stat(file)).mode & 0o777).toBe(0o600);
});

// Two providers have keys, but only one key is deleted. The exact list of changes therefore also
// shows that the other provider's key stays in the engine.
it("takes a deleted key from the engine, and out of what an engine of a killed server was told", async () => {
  const engine = await FakeEngine.start();
  onTestFinished(engine.close);
  engine.on.set("/session/status", (_request, response) => sendJson(response, {}));
  engine.on.set("/instance/dispose", (_request, response) => sendJson(response, true));
  const { call, home } = await startTestServer({ opencodeBaseUrl: engine.url });
  const left = join(home, "opencode-v2/state/config/opencode.json");
  await mkdir(dirname(left), { recursive: true });
  const host = { as: "host" } as const;
  const provider = { own: { env: ["OWN_API_KEY"] }, other: { env: ["OTHER_API_KEY"] } };
  for (const key of ["OWN_API_KEY", "OTHER_API_KEY"]) {
    await call("PUT", "/env", { ...host, body: { key, value: KEY } });
  }
  await call("PATCH", "/runtime-config/providers", { ...host, body: { provider } });
  // Plays the file that a killed server would leave behind, with the key in it.
  await writeFile(left, KEY);
  // Forgets the requests of the setup, which delivered keys as well.
  engine.requests.length = 0;
  expect((await call("DELETE", "/env/OWN_API_KEY", host)).status).toBe(200);
  const changes = engine.requests.filter(({ method }) => method !== "GET");
  expect(changes.map(({ method, path }) => `${method} ${path}`)).toEqual([
    "DELETE /auth/own",
    "POST /instance/dispose",
  ]);
  // The file may disappear after the DELETE has been answered, so its absence is awaited.
  await until(() => !existsSync(left));
});

// The fake engine's handlers read `sessions` and `disposeStatus` at each request, so assigning to
// them changes its next answer.
it("tells the host whether the engine has read its providers, and does not forget a reload that has failed", async () => {
  // Must be set before the server starts; otherwise the wait for a repeated reload could outlast
  // the test.
  vi.stubEnv("TIDEWELL_ENGINE_RELOAD_RETRY_MS", "20");
  const engine = await FakeEngine.start();
  onTestFinished(engine.close);
  let sessions: Record<string, unknown> = {};
  let disposeStatus = 200;
  engine.on.set("/session/status", (_request, response) => sendJson(response, sessions));
  engine.on.set("/instance/dispose", (_request, response) => sendJson(response, true, disposeStatus));
  const { call } = await startTestServer({ opencodeBaseUrl: engine.url });
  const patch = (provider: unknown) =>
    call("PATCH", "/runtime-config/providers", { as: "host", body: { provider } });
  const reloads = () => engine.seen("/instance/dispose").length;
  const entry = { name: "Own", env: ["OWN_API_KEY"] };

  expect((await patch({ own: entry })).body).toMatchObject({ changed: true, reload: "reloaded" });
  // The same entry again changes nothing, so the engine is left alone and the count stays at one.
  expect((await patch({ own: entry })).body).toMatchObject({ changed: false, reload: "skipped" });
  expect(reloads()).toBe(1);

  // A reload would interrupt a busy session. The change is saved at once, but the reload waits
  // until the status is empty again.
  sessions = { s: { type: "busy" } };
  expect((await patch({ own: null })).body).toMatchObject({
    changed: true,
    provider: {},
    reload: "deferred",
  });
  expect(reloads()).toBe(1);
  sessions = {};
  await until(() => reloads() === 2);

  disposeStatus = 500;
  const failed = { status: 502, body: { code: "opencode_reload_failed" } };
  expect(await patch({ own: entry })).toMatchObject(failed);
  // The repeated patch must report the failure too. An answer of "skipped" would hide that the
  // engine still lacks the change.
  expect(await patch({ own: entry })).toMatchObject(failed);
  disposeStatus = 200;
  const isOwed = async () => (await call("GET", "/cloud-provider-sync/status")).body.reloadPending;
  // No further patch is sent here, so the server itself has to repeat the reload once the engine
  // accepts it.
  await until(async () => !(await isOwed()));
  expect((await patch({ own: entry })).body).toMatchObject({ changed: false, reload: "skipped" });
});

// Each row breaks the form at a different depth: the body, the provider map, a key made of blanks,
// and a value that is neither object nor null.
it.each([
  [null, "provider must be an object"],
  [{ provider: [] }, "provider must be an object"],
  [{ provider: { " ": {} } }, "provider keys must be non-empty strings"],
  [{ provider: { own: 1 } }, "provider values must be objects or null"],
])("refuses %j as a change of the providers", async (body, message) => {
  const { call } = await startTestServer();
  const path = "/runtime-config/providers";
  const refused = { status: 400, body: { code: "invalid_payload", message } };
  expect(await call("PATCH", path, { as: "host", body })).toMatchObject(refused);
  // The same body without the host's token gets 401 and not 400, so the caller is checked before
  // the payload.
  expect((await call("PATCH", path, { body })).status).toBe(401);
  // A refused change must leave nothing behind, not even in part.
  expect((await call("GET", path, { as: "host" })).body).toEqual({ provider: {} });
});
