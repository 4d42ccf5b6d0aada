/*
 * Checks when an engine enters and leaves the registry. The first test polls the registry while a
 * start is still pending, reaches the engine with nothing but the recorded url and `authProbe`,
 * then aborts and expects both process and record to be gone. The second makes the spawn itself
 * throw and expects to find the record already written.
 */
import { processAlive } from "@tidewell/base/process-alive.ts";
import { expect, onTestFinished, test } from "vitest";
import { testHome } from "../../platform/store/store.fixture.ts";
import { until } from "../proxy/proxy.fixture.ts";
import { createDevEngineHome, DEV_ENGINE_BIN } from "./dev-engine.fixture.ts";
import { EngineProcess } from "./engine-process.ts";
import { EngineRecord } from "./engine-record.ts";
import { startRecordedEngine } from "./recorded-start.ts";
import { readEngineRegistry } from "./registry.ts";

test("an engine is on record before it is ready, with what it takes to recognise it, and not after a failed start", async () => {
  const home = await createDevEngineHome([{ print: [] }]);
  onTestFinished(home.remove);
  const { config } = testHome();
  const stop = new AbortController();
  const record = {
    role: "primary" as const,
    serverRunId: (pid: number) => `${pid}:run`,
    bin: DEV_ENGINE_BIN,
  };
  const options = { bin: DEV_ENGINE_BIN, env: home.env, signal: stop.signal };
  const starting = startRecordedEngine(config, options, record);
  // The rejection is awaited only at the end. Without this handler, an earlier failure would
  // surface as an unhandled rejection; `starting` itself still rejects for that later check.
  starting.catch(() => {});
  const entry = await until(async () => (await readEngineRegistry(config))[0]);
  expect(entry).toMatchObject({ role: "primary", serverRunId: `${entry.pid}:run`, ownerPid: process.pid });
  const health = () => fetch(`${entry.url}/global/health`, { headers: { authorization: entry.authProbe } });
  await until(() =>
    health().then(
      ({ ok }) => ok,
      () => false,
    ),
  );

  stop.abort(new Error("stopped"));
  await expect(starting).rejects.toThrow("stopped");
  // `startRecordedEngine` awaits the record's removal before it rethrows, so no polling is needed
  // here.
  expect([processAlive(entry.pid), await readEngineRegistry(config)]).toEqual([false, []]);
});

test("an engine is on record before its process exists", async () => {
  const { config } = testHome();
  const record = new EngineRecord(config, { role: "primary", serverRunId: String });
  const url = "http://127.0.0.1:4096";
  // No system accepts this name, so no process is ever started.
  const start = { command: "\0", args: [], env: {}, url, authProbe: "Basic dTpw", announcement: /./, record };
  expect(() => new EngineProcess(start)).toThrow();
  // With no engine yet, the pid is this process's own, and the port comes from the url.
  expect(await readEngineRegistry(config)).toMatchObject([
    { pid: process.pid, port: 4096, authProbe: "Basic dTpw", role: "starting" },
  ]);
});
