/*
 * Calls the engine preview routes with a real controller behind them and checks that a choice is
 * taken and shown, that bad bodies are refused, and that a read-only server refuses a change. Each
 * test has its own temporary folder for the server's config path, and the controller is created
 * with a deferred start.
 */
import { mkdtempSync } from "node:fs";
import { rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test } from "vitest";
import { createEngineV2Preview } from "../engine/v2/controller.ts";
import { testConfig } from "../platform/model/config.fixture.ts";
import { registerEngineV2Routes } from "./engine-v2.ts";
import { CLIENT, serveRoutes } from "./routes.fixture.ts";

const CHOICE = "/experimental/engine-v2-preview";

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "engine-v2-routes-"));
});
// The retries help where a file is still in use for a moment, which mainly happens on Windows.
afterEach(() => rm(folder, { recursive: true, force: true, maxRetries: 20 }));

function start(readOnly = false) {
  // The config path lies in the temporary folder, so tests don't share a config file.
  const config = testConfig({ configPath: join(folder, "server.json") });
  const engineV2Preview = createEngineV2Preview({ config, deferStart: true });
  const { call } = serveRoutes({ readOnly }, (routes) => registerEngineV2Routes(routes, { engineV2Preview }));
  return (method: string, path: string, body?: unknown) => call(method, path, { body, headers: CLIENT });
}

test("the choice is taken, stored and shown", async () => {
  const call = start();
  // The two switches are independent: chat routing can be on while the engine is off.
  const chosen = { enabled: false, chatRouting: true, running: false };
  // The unknown key "other" is dropped, not refused.
  const answer = await call("PUT", CHOICE, { enabled: false, chatRouting: true, other: 1 });
  expect(answer).toMatchObject({ status: 200, body: chosen });
  expect((await call("GET", `${CHOICE}/status`)).body).toEqual(answer.body);
});

// Null isn't the same as leaving a key out: an optional field accepts undefined only, so null gets
// the message about the type.
test.each([
  [{}, "enabled or chatRouting must be provided"],
  [[], "enabled or chatRouting must be provided"],
  [{ enabled: null }, "enabled must be a boolean"],
  [{ enabled: true, chatRouting: "yes" }, "chatRouting must be a boolean"],
])("%j is refused: %s", async (body, message) => {
  const refusal = { status: 400, body: { code: "invalid_payload", message } };
  expect(await start()("PUT", CHOICE, body)).toMatchObject(refusal);
});

test("a read-only server keeps its choice", async () => {
  // The body is a valid one, so the 403 can only come from the server being read-only.
  expect(await start(true)("PUT", CHOICE, { enabled: false })).toMatchObject({ status: 403 });
});
