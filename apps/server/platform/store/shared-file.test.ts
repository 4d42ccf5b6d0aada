// On a file system whose clock ticks slowly, as many do.
import { type StatSyncOptions, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, it, vi } from "vitest";
import { SharedFile } from "./shared-file.ts";
import { testHome } from "./store.fixture.ts";

const TICK_NS = 50_000_000n;

vi.mock(import("node:fs"), async (original) => {
  const files = await original();
  const statSync = (path: string, options?: StatSyncOptions) => {
    const info = files.statSync(path, options);
    const ticks = (time: bigint) => time - (time % TICK_NS);
    if (!info || !("mtimeNs" in info)) return info;
    return Object.assign(info, { mtimeNs: ticks(info.mtimeNs), ctimeNs: ticks(info.ctimeNs) });
  };
  return { ...files, statSync: Object(statSync) };
});

it("sees also the second of two changes that look alike from outside", () => {
  const path = join(testHome().folder, "file");
  const file = new SharedFile({
    path,
    parse: String,
    render: String,
    unusable: (cause) => new Error(String(cause)),
  });
  for (let round = 100; round < 200; round++) {
    writeFileSync(path, String(round));
    expect(file.read()).toBe(String(round));
  }
});
