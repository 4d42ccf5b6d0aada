/*
 * Starts a real engine and a `sleep` process, then rewrites the files in the `processes` folder to
 * give them other owners. The first pass must spare the engine and clear two unusable files; the
 * second, with a dead owner, must end it. Both passes work on the same engine file, so their order
 * matters.
 */
import { spawn } from "node:child_process";
import { once } from "node:events";
import { readdir, readFile, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { createEngineV2Storage, DEV_ENGINE_V2_BIN, isRunning } from "./dev-engine.fixture.ts";
import { createManagedOpencodeV2Server } from "./launcher.ts";
import { endLeftEnginesV2 } from "./left-engines.ts";

it("ends an engine only when its server is gone, and no other program", async () => {
  const { rootDir, remove } = await createEngineV2Storage();
  onTestFinished(remove);
  const engine = await createManagedOpencodeV2Server({ bin: DEV_ENGINE_V2_BIN, rootDir });
  onTestFinished(() => engine.close());
  const stranger = spawn("sleep", ["60"]);
  onTestFinished(() => void stranger.kill());
  const gone = spawn("true");
  await once(gone, "exit");

  const folder = join(rootDir, "processes");
  const path = join(folder, `${engine.childPid}.json`);
  const trace = JSON.parse(await readFile(path, "utf8"));
  expect(trace).toMatchObject({ pid: engine.childPid, ownerPid: process.pid, url: engine.url });
  // Broken JSON gives no trace, so the file is dropped without a probe.
  await writeFile(join(folder, "broken.json"), "{");
  // This pid lives but belongs to `sleep`, while the other members describe the engine. A living
  // pid alone must not get a process killed.
  await writeFile(
    join(folder, "reused.json"),
    JSON.stringify({ ...trace, pid: stranger.pid, ownerPid: gone.pid }),
  );

  // Another server that lives.
  await writeFile(path, JSON.stringify({ ...trace, ownerPid: process.ppid }));
  expect(await endLeftEnginesV2(rootDir)).toBe(0);
  expect([engine.isAlive(), isRunning(stranger.pid ?? 0)]).toEqual([true, true]);
  expect(await readdir(folder)).toEqual([`${engine.childPid}.json`]);

  await writeFile(path, JSON.stringify({ ...trace, ownerPid: gone.pid }));
  expect(await endLeftEnginesV2(rootDir)).toBe(1);
  await engine.exited;
  expect(await readdir(folder)).toEqual([]);
});
