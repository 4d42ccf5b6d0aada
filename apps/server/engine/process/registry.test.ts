/*
 * Exercises the registry file through its public functions, in a fresh folder for each test. The
 * tests cover changes made together within one process, two processes that write the same file, a
 * write that must be finished before the call returns, and damaged content. `folder` and `config`
 * are shared and set anew before each test.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { readFileSync } from "node:fs";
import { mkdtemp, readFile, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { afterEach, beforeEach, expect, it } from "vitest";
import { testConfig } from "../../platform/model/config.fixture.ts";
import { buildProgram } from "../../platform/store/program.fixture.ts";
import { testRecord } from "./registry.fixture.ts";
import {
  engineRegistryFilePath,
  readEngineRegistry,
  registerEngineInstance,
  removeEngineInstance,
  updateEngineInstanceRole,
} from "./registry.ts";

let folder: string;
let config: ReturnType<typeof testConfig>;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "registry-"));
  config = testConfig({ configPath: join(folder, "state", "server.json") });
});
afterEach(() => rm(folder, { recursive: true, force: true }));

it("loses no change that is made at the same moment, and keeps the credentials private", async () => {
  const [first, second] = [testRecord({ id: "first" }), testRecord({ id: "second" })];
  // Each call reads, changes and writes the file before it returns its promise, so the four take
  // effect in the order listed: `second` is there when its role changes, and `first` when it is
  // removed.
  await Promise.all([
    registerEngineInstance(config, first),
    registerEngineInstance(config, second),
    updateEngineInstanceRole(config, "second", "draining"),
    removeEngineInstance(config, "first"),
  ]);
  const path = engineRegistryFilePath(config);
  const text = await readFile(path, "utf8");
  expect(text).toBe(
    `${JSON.stringify({ version: 1, entries: [{ ...second, role: "draining" }] }, null, 2)}\n`,
  );
  // The mask drops the file type bits from `mode`. Windows doesn't keep such permissions.
  if (process.platform !== "win32") expect((await stat(path)).mode & 0o777).toBe(0o600);
});

/** Another server that uses the same files, and starts engines one after the other. */
const OTHER_SERVER = `
  import { setTimeout as sleep } from "node:timers/promises";
  import { registerEngineInstance } from "./registry.ts";
  const [configPath, record] = process.argv.slice(2);
  for (let n = 0; n < 100; n++) {
    await registerEngineInstance({ configPath }, { ...JSON.parse(record), id: "theirs" + n });
    if (n === 0) process.stdout.write("begun");
    await sleep(1);
  }`;

it("loses no record that another server writes at the same time", async () => {
  const program = await buildProgram(OTHER_SERVER, import.meta.dirname, folder);
  const args = [program, config.configPath ?? "", JSON.stringify(testRecord({}))];
  const other = spawn(process.execPath, args, { stdio: ["ignore", "pipe", "inherit"] });
  // Listen before the loop, as the other process may close before ours is done, and `once` would
  // then wait for an event that has passed.
  const ended = once(other, "close");
  // Wait for the first record of the other process, so that its slow launch doesn't let our loop
  // finish alone.
  await once(other.stdout, "data");
  for (let n = 0; n < 100; n++) {
    await registerEngineInstance(config, testRecord({ id: `ours${n}` }));
    await sleep(1);
  }
  await ended;
  // All ids differ, so nothing is replaced: 100 of ours and 100 of theirs. If one side wrote back
  // a list it had read before the other's write, the count would be lower.
  expect(await readEngineRegistry(config)).toHaveLength(200);
});

it("has a new engine on disk at once: the server may be killed at the next moment", () => {
  // Deliberately not awaited: the next line must already find the record.
  void registerEngineInstance(config, testRecord({ id: "new" }));
  expect(readFileSync(engineRegistryFilePath(config), "utf8")).toContain('"id": "new"');
});

it("reads what is valid and ignores the rest", async () => {
  expect(await readEngineRegistry(config)).toEqual([]);
  const record = testRecord({ id: "valid" });
  await registerEngineInstance(config, record);
  const path = engineRegistryFilePath(config);
  // Has just the required fields. The pid given as text becomes 12, the id keeps its blanks, and
  // the unknown role falls back to `primary`.
  const bare = { id: " bare ", pid: "12", port: 80, url: "http://127.0.0.1", ownerPid: 13, role: "other" };
  // Each item spoils one field of an otherwise valid record. Port 65,536 is one above the highest
  // allowed.
  const invalid = [{ port: 0 }, { port: 65_536 }, { pid: -1 }, { ownerPid: 1.5 }, { id: " " }, { url: 1 }];
  const entries = [null, ...invalid.map((fault) => ({ ...record, ...fault })), bare, record];
  await writeFile(path, JSON.stringify({ entries }));
  expect(await readEngineRegistry(config)).toEqual([
    { ...bare, pid: 12, role: "primary", startedAt: 0, serverRunId: "", authProbe: "", bin: "" },
    record,
  ]);

  await writeFile(path, "{not json");
  expect(await readEngineRegistry(config)).toEqual([]);
  // Registering over broken JSON starts from an empty list and replaces the file.
  await registerEngineInstance(config, record);
  expect(await readEngineRegistry(config)).toEqual([record]);
});
