// Runs on a fake file system whose clock ticks slowly, as the clocks of many do.
import { type StatSyncOptions, unwatchFile, watchFile, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { withFileLock } from "./file-lock.ts";
import { SharedFile } from "./shared-file.ts";
import { testHome } from "./store.fixture.ts";

/**
 * 50 ms, which is less than the 100 ms for which `SharedFile` distrusts a time stamp.
 */
const TICK_NS = 50_000_000n;

vi.mock(import("node:fs"), async (original) => {
  const files = await original();
  const statSync = (path: string, options?: StatSyncOptions) => {
    const info = files.statSync(path, options);
    // Rounds down to the last tick: 123_456_789n becomes 100_000_000n.
    const ticks = (time: bigint) => time - (time % TICK_NS);
    // Only a bigint `stat` has times in nanoseconds. Other results, and undefined for a missing
    // file, pass unchanged.
    if (!info || !("mtimeNs" in info)) return info;
    return Object.assign(info, { mtimeNs: ticks(info.mtimeNs), ctimeNs: ticks(info.ctimeNs) });
  };
  return { ...files, statSync: Object(statSync) };
});

function sharedFile() {
  const path = join(testHome().folder, "file");
  const unusable = (cause: unknown) => new Error(String(cause));
  return { path, file: new SharedFile({ path, parse: String, render: String, unusable }) };
}

it("sees also the second of two changes that look alike from outside", () => {
  const { path, file } = sharedFile();
  // All numbers from 100 to 199 have three digits, and each write reuses the same file. So size
  // and inode stay equal, and many rounds fall within one tick.
  for (let round = 100; round < 200; round++) {
    writeFileSync(path, String(round));
    expect(file.read()).toBe(String(round));
  }
});

it("never takes a change of its own for another program's, whenever it looks", async () => {
  const { path, file } = sharedFile();
  const told: boolean[] = [];
  const unsubscribe = file.onChange((isOwn) => told.push(isOwn));
  // Node shares one watcher among all `watchFile` calls for a path, so an event emitted here
  // reaches every listener on it.
  const watcher = watchFile(path, { persistent: false }, () => {});
  // Without a delay the timer fires about every millisecond, so looks also fall between the steps
  // of a change.
  const looking = setInterval(() => watcher.emit("change"));
  for (let round = 0; round < 20; round++) await file.change(() => String(round));
  clearInterval(looking);
  unsubscribe();
  unwatchFile(path);
  // Exactly one call for each round: a look stays silent while it finds the text being written or
  // the one already told.
  expect(told).toEqual(Array(20).fill(true));
});

it("is not kept from its work by a damaged lock", async () => {
  const { path } = sharedFile();
  writeFileSync(`${path}.lock`, "no database");
  expect(await withFileLock(path, async () => "done")).toBe("done");
});
