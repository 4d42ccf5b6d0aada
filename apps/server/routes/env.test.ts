/*
 * Runs the environment variable routes against an `EnvService` whose file lies in a temporary
 * folder, and checks answers, callbacks and the file itself. The tests get their server from
 * `start`, which reads the shared `path`, so `beforeEach` must have made the folder by then. The
 * two callbacks are mocks shared by the whole module, through which a test can make the engine's
 * side fail.
 */
import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { EnvService } from "../platform/store/env-store.ts";
import { registerEnvRoutes } from "./env.ts";
import { CLIENT, serveRoutes } from "./routes.fixture.ts";

let folder: string;
let path: string;
const onVariablesStored = vi.fn(async () => {});
const onVariableDeleted = vi.fn(async (_key: string) => {});

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "env-routes-"));
  path = join(folder, "env.json");
  // Forgets the recorded calls but keeps the implementation, so that call counts begin at zero in
  // each test.
  onVariablesStored.mockClear();
});
afterEach(() => rm(folder, { recursive: true, force: true, maxRetries: 20 }));

function start(readOnly = false) {
  const env = new EnvService({ path });
  return serveRoutes({ readOnly }, (routes) =>
    registerEnvRoutes(routes, { env, onVariablesStored, onVariableDeleted }),
  ).call;
}

test("variables are stored, listed with or without values, revealed and deleted", async () => {
  const call = start();
  // The stored names and values differ from these: " keys " is trimmed to "keys", and 5 becomes an
  // empty value because it isn't a string.
  const entries = [
    { key: " keys ", value: "v" },
    { key: "EMPTY", value: 5 },
  ];
  // The variables are stored before this callback runs, so its failure must not change the answer.
  onVariablesStored.mockRejectedValueOnce(new Error("the engine is away"));
  expect(await call("PUT", "/env", { body: { entries } })).toEqual({
    status: 200,
    body: { ok: true, count: 2 },
  });
  expect(onVariablesStored).toHaveBeenCalledTimes(1);

  const updatedAt = expect.any(Number);
  const items = [
    { key: "EMPTY", updatedAt, hasValue: false },
    { key: "keys", updatedAt, hasValue: true },
  ];
  // `toEqual` also fails on a surplus `value`, which proves that "off" leaves the values out.
  expect((await call("GET", "/env?includeValues=off")).body).toEqual({ items });
  expect((await call("GET", "/env")).body).toMatchObject({ items: [{ value: "" }, { value: "v" }] });
  // The path still gives the list of names, although a variable called "keys" exists.
  expect((await call("GET", "/env/keys")).body).toEqual({ keys: ["EMPTY", "keys"] });
  expect((await call("GET", "/env/EMPTY")).body).toMatchObject({ item: { key: "EMPTY", value: "" } });
  onVariableDeleted.mockRejectedValueOnce(new Error("the engine is away"));
  expect((await call("DELETE", "/env/EMPTY")).body).toEqual({ ok: true });
  expect(onVariableDeleted.mock.calls).toEqual([["EMPTY"]]);
  // The second deletion finds nothing and ends before the callback.
  expect(await call("DELETE", "/env/EMPTY")).toMatchObject({ status: 404, body: { code: "env_not_found" } });
  expect(onVariablesStored).toHaveBeenCalledTimes(1);
});

// A body of null counts as a single entry without a key, hence the code for an invalid name. In
// the row with A and null, the good entry must not be stored either.
test.each([
  ["PUT", "/env", { entries: [] }, 400, "no_entries"],
  ["PUT", "/env", { entries: [{ key: "A", value: "1" }, null] }, 400, "invalid_entry"],
  ["PUT", "/env", null, 400, "invalid_env_key"],
  ["PUT", "/env", { key: "bad-key" }, 400, "invalid_env_key"],
  ["PUT", "/env", { key: "TIDEWELL_TOKEN" }, 400, "reserved_env_key"],
  ["GET", "/env?includeValues=", undefined, 400, "invalid_query"],
  ["GET", "/env/bad-key", undefined, 400, "invalid_env_key"],
  ["GET", "/env/MISSING", undefined, 404, "env_not_found"],
])("%s %s with %j is refused", async (method, url, body, status, code) => {
  const answer = await start()(method, url, { body });
  expect(answer).toMatchObject({ status, body: { code } });
  expect(JSON.stringify(answer.body)).not.toMatch(/bad-key|TIDEWELL_TOKEN/);
  expect(onVariablesStored).not.toHaveBeenCalled();
});

test("no client token opens the routes", async () => {
  const call = start();
  // The other tests pass no headers and are let in, so the empty object replaces the default ones.
  for (const headers of [{}, CLIENT]) {
    const refusal = { status: 401, body: { code: "unauthorized", message: "Invalid host token" } };
    expect(await call("GET", "/env", { headers })).toEqual(refusal);
  }
});

test("an unusable store answers 409 and is left as it is", async () => {
  writeFileSync(path, "{ mine");
  const call = start();
  for (const [method, url] of [
    ["GET", "/env"],
    ["GET", "/env/A"],
    ["DELETE", "/env/A"],
    ["PUT", "/env"],
  ] as const) {
    // The entry is valid, so that the refusal can only come from the store.
    const body = method === "PUT" ? { key: "A", value: "1" } : undefined;
    expect(await call(method, url, { body })).toMatchObject({
      status: 409,
      body: { code: "invalid_env_store" },
    });
  }
  expect(readFileSync(path, "utf8")).toBe("{ mine");
});

test("a read-only server refuses changes but keeps the marks of pending ones, per runtime", async () => {
  const call = start(true);
  const refusal = { status: 403, body: { code: "read_only" } };
  // The body is broken JSON, so a 403 shows that the refusal comes before the body is read.
  expect(await call("PUT", "/env", { body: "{" })).toMatchObject(refusal);
  expect(await call("DELETE", "/env/A")).toMatchObject(refusal);

  await call("PUT", "/env/status", { body: { runtimeKey: " a ", pendingChanges: true } });
  const status = async (query: string) => (await call("GET", `/env/status${query}`)).body;
  expect(await status("?runtimeKey=a")).toEqual({ runtimeKey: "a", pendingChanges: true });
  expect(await status("")).toEqual({ runtimeKey: "default", pendingChanges: false });
  // Only `true` sets a mark. Any other value, such as "yes", removes it.
  await call("PUT", "/env/status", { body: { runtimeKey: "a", pendingChanges: "yes" } });
  expect(await status("?runtimeKey=a")).toEqual({ runtimeKey: "a", pendingChanges: false });
});
