/*
 * Checks both ways in which `watchFile` learns of a change. `node:fs` is mocked so that a switch
 * can stretch the polling interval to an hour. With it on, whatever arrives in time must come from
 * the folder's notices. With it off, a missing folder leaves polling as the one source.
 */
import { mkdirSync, renameSync, unwatchFile, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, onTestFinished, vi } from "vitest";
import { testHome } from "./store.fixture.ts";
import { watchFile } from "./watch-file.ts";

const INTERVAL_MS = 20;
/**
 * Hoisted along with the mock, whose factory runs before the ordinary declarations of this module.
 */
const looks = vi.hoisted(() => ({ comeTooLate: false }));

vi.mock(import("node:fs"), async (original) => {
  const files = await original();
  const watchByLooks = (path: string, options: object, listener: () => void) =>
    files.watchFile(path, { ...options, ...(looks.comeTooLate && { interval: 3_600_000 }) }, listener);
  return { ...files, watchFile: Object(watchByLooks) };
});

it("tells every listener of each change without a look, also when another file has taken the place", async () => {
  looks.comeTooLate = true;
  const { folder } = testHome();
  const path = join(folder, "file");
  const listeners = [vi.fn(), vi.fn()];
  // Both listeners share one Node watcher, and the second call closes its own notices, so the
  // first call's notices must reach both.
  for (const listener of listeners) watchFile(path, { interval: INTERVAL_MS, persistent: false }, listener);
  onTestFinished(() => unwatchFile(path));
  const isTold = async () => {
    for (const listener of listeners) await expect.poll(() => listener).toHaveBeenCalled();
    for (const listener of listeners) listener.mockClear();
  };
  // Node calls a listener once for a file that is missing at the start. Clearing that call keeps
  // it from passing for the write below.
  await isTold();
  writeFileSync(path, "one");
  await isTold();
  writeFileSync(`${path}.new`, "two");
  renameSync(`${path}.new`, path);
  await isTold();
});

it("looks by itself while the folder is missing", async () => {
  looks.comeTooLate = false;
  const folder = join(testHome().folder, "later");
  const path = join(folder, "file");
  const listener = vi.fn();
  watchFile(path, { interval: INTERVAL_MS, persistent: false }, listener);
  onTestFinished(() => unwatchFile(path));
  await expect.poll(() => listener).toHaveBeenCalledOnce();
  mkdirSync(folder);
  writeFileSync(path, "one");
  await expect.poll(() => listener).toHaveBeenCalledTimes(2);
});
