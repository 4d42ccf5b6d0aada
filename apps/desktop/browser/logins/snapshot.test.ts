import { spawnSync } from "node:child_process";
import { mkdirSync, readdirSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, expect, test, vi } from "vitest";
import { temporaryHome } from "./logins.fixture.ts";
import { copyStableSource, removeLeftSnapshots } from "./snapshot.ts";

let folder: string;

beforeEach(() => {
  vi.unstubAllEnvs();
  folder = temporaryHome();
  vi.stubEnv("TMPDIR", folder);
});

test("a database that changes all the time is given up, and no copy is left", async () => {
  const source = join(folder, "cookies.sqlite");
  writeFileSync(source, "");
  let isOver = false;
  const copied = copyStableSource(source).finally(() => {
    isOver = true;
  });
  copied.catch(() => {});
  for (let time = 1; !isOver; time++) {
    utimesSync(source, time, time);
    await new Promise((resolve) => setImmediate(resolve));
  }
  await expect(copied).rejects.toThrow("source-changing");
  expect(readdirSync(folder)).toEqual(["cookies.sqlite"]);
});

test("copies of a process that was killed are removed, those of a running one are not", async () => {
  const { pid: ended } = spawnSync("true");
  const names = [ended, process.pid, process.ppid].map((pid) => `tidewell-login-sync-${pid}-abc123`);
  for (const name of [...names, "tidewell-login-sync-other"]) mkdirSync(join(folder, name));
  await removeLeftSnapshots();
  expect(readdirSync(folder).sort()).toEqual([names[2], "tidewell-login-sync-other"].sort());
});
