/*
 * Runs the updater on a real file in a temporary folder, with release answers from memory or, in
 * one test, from a local cloud server. Tests go through check, download and quit, then look at
 * what the program file holds and what else lies in the folder. The app is a stub whose quit does
 * nothing, so each test emits "will-quit" itself, and that is the moment when a staged file
 * replaces the program or is deleted.
 */
import { createHash } from "node:crypto";
import { chmod, mkdtemp, readdir, readFile, rm, stat, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import type { Transport } from "@tidewell/base/transports.ts";
import { expect, it, onTestFinished, vi } from "vitest";
import { startCloud } from "../../../tests/support/cloud.ts";
import { type AppEvents, createSelfUpdate, Emitter, type UpdateProgress } from "./index.ts";

const FEED = "https://releases.test/win/stable";
/**
 * The repeated text is 12 bytes long, and the first 11 of them, "new program", are what `program`
 * reads back.
 */
const NEW = Buffer.alloc(300_000, "new program\n");

const digest = (bytes: Buffer) => createHash("sha512").update(bytes).digest("base64");
/**
 * JSON is also valid YAML, so the manifest reader takes it. Fields in `file` come last and
 * override the usual ones.
 */
const manifest = (file: object = {}) =>
  JSON.stringify({
    version: "1.0.1",
    files: [{ url: "app-1.0.1.AppImage", sha512: digest(NEW), size: NEW.length, ...file }],
  });

/**
 * Makes a program file in a folder of its own, with a fake release host. `answers` are its answers by the end of the
 * address.
 */
async function start(
  answers: Record<string, string | Buffer<ArrayBuffer> | (() => ReadableStream)> = {},
  network?: Transport,
) {
  const folder = await mkdtemp(join(tmpdir(), "tidewell-update-"));
  onTestFinished(() => rm(folder, { recursive: true, force: true }));
  const programFile = join(folder, "app.AppImage");
  await writeFile(programFile, "old program");
  await chmod(programFile, 0o755);
  const usual = { ".yml": manifest(), "app-1.0.1.AppImage": NEW };
  // A test's own answers come first, so they win over the usual ones for the same ending. An empty
  // answer counts as not found and gives 404.
  const known = [...Object.entries(answers), ...Object.entries(usual)];
  const asked: string[] = [];
  const app = Object.assign(new Emitter<AppEvents>(), { quit: vi.fn(), relaunch: vi.fn() });
  const answer: Transport = async (input) => {
    asked.push(String(input));
    const found = known.find(([end]) => String(input).endsWith(end))?.[1];
    return new Response(typeof found === "function" ? found() : found, { status: found ? 200 : 404 });
  };
  const prepare = vi.fn(async () => {});
  const open = () =>
    createSelfUpdate({
      app,
      prepare,
      programFile,
      arch: "x64",
      isOlder: (version) => version < "1.0.0",
      fetch: network ?? answer,
    });
  const client = await open();
  client.setFeed({ url: FEED, channel: "cloud" });
  const program = async () => String((await readFile(programFile)).subarray(0, 11));
  return { folder, client, app, asked, program, open, programFile, prepare };
}

it("puts a checked download in the place of the program when that quits, and starts it again", async () => {
  const { folder, client, app, asked, program, programFile } = await start();
  const progress: Partial<UpdateProgress>[] = [];
  client.on("download-progress", (told) => progress.push(told));
  expect(await client.check()).toMatchObject({ version: "1.0.1" });
  await client.download();
  expect(asked).toEqual([`${FEED}/cloud-linux.yml`, `${FEED}/app-1.0.1.AppImage`]);
  expect(progress.at(-1)).toMatchObject({ percent: 100, transferred: NEW.length });
  expect(await program()).toBe("old program");
  client.quitAndInstall();
  expect(app.quit).toHaveBeenCalledOnce();
  app.emit("will-quit", undefined);
  expect(await program()).toBe("new program");
  // The download is created with the mode of the old file, so the program can still be started
  // after the swap.
  expect((await stat(programFile)).mode & 0o777).toBe(0o755);
  expect(app.relaunch).toHaveBeenCalledOnce();
  expect(await readdir(folder)).toEqual(["app.AppImage"]);
});

it("puts back a kept version as it was, and no other", async () => {
  const { folder, client, app, program, programFile } = await start();
  const kept = join(folder, "kept");
  expect(await client.oneFile?.keep(kept)).toBe(digest(Buffer.from("old program")));
  await writeFile(kept, "odd program");
  await client.check();
  await client.download();
  // A failed take-back also discards the download that was ready before, because staging forgets
  // the old digest first. That is why quitting to install is refused next.
  await expect(client.oneFile?.takeBack(kept, digest(NEW))).rejects.toThrow("has changed");
  expect(() => client.quitAndInstall()).toThrow("No update is ready");
  await client.oneFile?.takeBack(kept, digest(Buffer.from("odd program")));
  client.quitAndInstall();
  app.emit("will-quit", undefined);
  expect(await program()).toBe("odd program");
  await writeFile(programFile, "newer program");
  // Identity is size and modification time, taken when the client was created. The copy is made
  // first and compared afterwards, so `keep` rejects only once it has read the file.
  await expect(client.oneFile?.keep(kept)).rejects.toThrow("replaced meanwhile");
  expect(await client.oneFile?.obstacle()).toBeUndefined();
  await rm(programFile);
  expect(await client.oneFile?.obstacle()).toContain("was moved or removed");
});

it("keeps the program when the update can't run, has changed since, isn't wanted, and after a kill", async () => {
  const full = await start();
  full.client.installOnQuit = true;
  // The download itself succeeds here. The failing preparation removes the staged file, so even
  // `installOnQuit` finds nothing to install.
  full.prepare.mockRejectedValue(new Error("The disk is full"));
  await full.client.check();
  await expect(full.client.download()).rejects.toThrow("The disk is full");
  full.app.emit("will-quit", undefined);
  expect(await full.program()).toBe("old program");
  expect(await readdir(full.folder)).toEqual(["app.AppImage"]);

  const changed = await start();
  changed.client.installOnQuit = true;
  await changed.client.check();
  await changed.client.download();
  // The staged file is hashed again on quitting, so a change after the download keeps the old
  // program in place.
  await writeFile(join(changed.folder, `.app.AppImage.${process.pid}.update`), "something else");
  changed.app.emit("will-quit", undefined);
  expect(await changed.program()).toBe("old program");

  const unwanted = await start();
  await unwanted.client.check();
  await unwanted.client.download();
  // Neither `installOnQuit` nor `quitAndInstall` was used, so the finished download is just
  // deleted.
  unwanted.app.emit("will-quit", undefined);
  expect(await unwanted.program()).toBe("old program");
  expect(await readdir(unwanted.folder)).toEqual(["app.AppImage"]);

  // A file with this process's own id counts as left over when a client is created, since an
  // earlier run may have had the same id.
  await writeFile(join(unwanted.folder, `.app.AppImage.${process.pid}.update`), "half");
  await unwanted.open();
  expect(await readdir(unwanted.folder)).toEqual(["app.AppImage"]);
});

it("leaves alone what another running copy has downloaded or installed", async () => {
  const { client, app, open, program, programFile, folder } = await start();
  // The parent process is surely alive, so its id stands for another running copy whose download
  // must stay.
  const others = join(folder, `.app.AppImage.${process.ppid}.update`);
  await writeFile(others, "theirs");
  await open();
  client.installOnQuit = true;
  await client.check();
  await client.download();
  // The new text has 13 bytes instead of 11, so the identity differs even if the clock has barely
  // moved. `program` cuts it to "newer progr".
  await writeFile(programFile, "newer program");
  const problems: unknown[] = [];
  client.on("error", (error) => problems.push(String(error)));
  app.emit("will-quit", undefined);
  expect(await program()).toBe("newer progr");
  expect(problems).toEqual(["Error: The program was replaced meanwhile."]);
  expect((await readdir(folder)).sort()).toEqual([basename(others), "app.AppImage"]);
});

it("understands the manifests of a release host", async () => {
  const cloud = await startCloud();
  const { client, app, program } = await start({}, fetch);
  // Without a channel the feed falls back to "latest", so this asks for latest-linux.yml.
  client.setFeed({ url: `${cloud.origin}/win/stable` });
  expect(await client.check()).toMatchObject({ version: "1.0.4", releaseDate: expect.any(String) });
  await client.download();
  client.quitAndInstall();
  app.emit("will-quit", undefined);
  expect(await program()).toBe("tidewell-li");
});

/**
 * Each pull adds 100,000 bytes, so the fourth chunk passes the announced 300,000 bytes, and the
 * eleventh passes the manifest limit of 1,048,576.
 */
const endless = () =>
  new ReadableStream({ pull: (controller) => controller.enqueue(new Uint8Array(100_000)) });
const flipped = Buffer.from(NEW);
// The length stays the same, so only the digest can reveal the change.
flipped[1000] = 0;

// Answers are matched by the end of the address, so "1.AppImage" catches app-1.0.1.AppImage. In
// the older version only the first "1.0.1" is replaced, which leaves the file name valid and lets
// the version check in `download` refuse it.
it.each([
  ["a flipped byte", { "1.AppImage": flipped }, "not what its publisher has announced"],
  ["a body without an end", { "1.AppImage": endless }, "longer than 300000 bytes"],
  ["a missing file", { "1.AppImage": "" }, "refused (404)"],
  ["an older version", { ".yml": manifest().replace("1.0.1", "0.9.0") }, "not meant for this copy"],
  ["a name with a path", { ".yml": manifest({ url: "../app.AppImage" }) }, "no usable file"],
  ["a file elsewhere", { ".yml": manifest({ url: "https://x.test/app.AppImage" }) }, "no usable file"],
  [
    "a file for another processor",
    { ".yml": manifest({ url: "app-arm64-1.0.1.AppImage" }) },
    "no usable file",
  ],
  ["2 GB", { ".yml": manifest({ size: 2e9 }) }, "impossible size"],
  ["a manifest without an end", { ".yml": endless }, "too long"],
])("refuses %s and leaves nothing behind", async (_, answers, reason) => {
  const { folder, client, app, program } = await start(answers);
  client.installOnQuit = true;
  // Some cases fail in `check` and others in `download`. The chain accepts either, and
  // `installOnQuit` makes sure that quitting would install anything wrongly staged.
  await expect(client.check().then(() => client.download())).rejects.toThrow(reason);
  app.emit("will-quit", undefined);
  expect(await program()).toBe("old program");
  expect(await readdir(folder)).toEqual(["app.AppImage"]);
});
