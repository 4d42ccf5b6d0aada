/*
 * Reads files, links, a pipe and a device below a temporary folder, and expects either their
 * content or the code of the refusal. All tests share one tree that is made before them and
 * removed after them, so none may change its files.
 */
import { execFileSync, spawn } from "node:child_process";
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { readTextAtOnce } from "./own-files.ts";
import { readBoundedRegularTextFile, readFileEnd } from "./read-file.ts";

let base: string;
let folder: string;
beforeAll(() => {
  base = realpathSync(mkdtempSync(join(tmpdir(), "tidewell-read-")));
  folder = join(base, "folder");
  mkdirSync(join(folder, "inner"), { recursive: true });
  // With the limit of 64 bytes used below, this file just fits, and the next one is a single byte
  // too long.
  writeFileSync(join(folder, "64"), "x".repeat(64));
  writeFileSync(join(folder, "65"), "x".repeat(65));
  writeFileSync(join(base, "secret"), "secret");
  symlinkSync("64", join(folder, "linked"));
  // Through this link, "out/secret" names a regular file whose real path lies outside the folder.
  // The type "junction" only matters on Windows, where such links need no special rights.
  symlinkSync(base, join(folder, "out"), "junction");
  symlinkSync("../secret", join(folder, "out-file"));
  symlinkSync(folder, join(base, "other-name"), "junction");
  if (process.platform === "win32") return;
  execFileSync("mkfifo", [join(folder, "pipe")]);
  symlinkSync("/dev/zero", join(folder, "device"));
});
afterAll(() => rmSync(base, { recursive: true, force: true }));

it.each(["64", "linked"])("reads %s, by any name of its folder", async (name) => {
  // The folder's own links are resolved too, so "other-name" is accepted although the path doesn't
  // begin with it.
  for (const within of [undefined, folder, join(base, "other-name")]) {
    const path = join(folder, name);
    expect(await readBoundedRegularTextFile(path, { maxBytes: 64, within })).toHaveLength(64);
  }
});

// The device fails with "path_escape", not as an irregular file, because the real path /dev/zero
// is compared with the folder before the kind of file is checked.
it.each([
  ["65", "FILE_TOO_LARGE"],
  ["inner", "NOT_REGULAR_FILE"],
  ["none", "ENOENT"],
  ["out/secret", "path_escape"],
  ["out-file", "path_escape"],
  ...(process.platform === "win32" ? [] : [["pipe", "NOT_REGULAR_FILE"] as const]),
  ...(process.platform === "win32" ? [] : [["device", "path_escape"] as const]),
] as const)("refuses %s at once: %s", async (name, code) => {
  const read = readBoundedRegularTextFile(join(folder, name), { maxBytes: 64, within: folder });
  await expect(read).rejects.toMatchObject({ code });
});

it("fails with the reason of a deadline that has passed", async () => {
  const reason = new Error("diagnostics deadline exceeded");
  const options = { maxBytes: 64, signal: AbortSignal.abort(reason) };
  await expect(readBoundedRegularTextFile(join(folder, "64"), options)).rejects.toBe(reason);
});

it("reads the end of a file", async () => {
  // The file holds 6 bytes, so the read starts at 6 - 3 = 3.
  expect((await readFileEnd(join(base, "secret"), { maxBytes: 3 })).toString()).toBe("ret");
  expect(await readFileEnd(join(base, "none"), { maxBytes: 3 })).toHaveLength(0);
});

it.skipIf(process.platform === "win32")("a pipe counts as an empty file where nothing else can go on", () => {
  // Without this, a failure would hold up the test for good.
  const writer = spawn("sh", ["-c", 'echo text > "$0"', join(folder, "pipe")]);
  expect(readTextAtOnce(join(folder, "pipe"))).toBe("");
  // The shell may still be waiting for a reader of the pipe, and would outlive the test.
  writer.kill();
});
