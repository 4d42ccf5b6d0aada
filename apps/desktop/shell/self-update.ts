// Updates a program that is one file, from a folder of releases on the web: a manifest names the newest version with its
// file and digest. The running file is replaced in one step, when the program quits.
import { createHash } from "node:crypto";
import {
  closeSync,
  constants,
  createReadStream,
  createWriteStream,
  openSync,
  readSync,
  renameSync,
  rmSync,
  statSync,
} from "node:fs";
import { access, readdir, realpath, rm, stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import { pipeline } from "node:stream/promises";
import { readBoundedBody } from "@tidewell/base/bounded-body.ts";
import { deadlineSignal } from "@tidewell/base/deadline.ts";
import { exists } from "@tidewell/base/own-files.ts";
import { processAlive } from "@tidewell/base/process-alive.ts";
import type { Transport } from "@tidewell/base/transports.ts";
import type { App } from "./app.ts";
import { Emitter } from "./emitter.ts";
import type { Release } from "./release-manifest.ts";
import type { OneFileProgram, UpdateClient, UpdateClientEvents, UpdateInfo } from "./update-client.ts";
import { downloadVerified } from "./verified-download.ts";

export interface SelfUpdateOptions {
  app: Pick<App, "on" | "quit" | "relaunch">;
  programFile: string;
  /** Makes the checked download ready to run. If this throws, the program stays as it is. */
  prepare?(file: string): Promise<void>;
  fetch: Transport;
  /** Whether a version is older than the running one. */
  isOlder(version: string): boolean;
  arch?: string;
}

const CHECK_LIMIT_MS = 10_000;
const MAX_MANIFEST_BYTES = 1024 * 1024;
const PROGRESS_MS = 100;
const REPLACED = "The program was replaced meanwhile.";

export async function createSelfUpdate(options: SelfUpdateOptions): Promise<UpdateClient> {
  // Replace the link's target, so that a link to the program stays a link.
  const programFile = await realpath(options.programFile);
  await removeLeftUpdates(programFile);
  return new SelfUpdate({ ...options, programFile });
}

/**
 * Returns the path for the next version. It contains the process id: another profile's app may run from the same file,
 * and download as well.
 */
function stagedPathOf(programFile: string, pid: number): string {
  return join(dirname(programFile), `.${basename(programFile)}.${pid}.update`);
}

/** Removes downloads that killed runs have left. */
async function removeLeftUpdates(programFile: string): Promise<void> {
  for (const name of await readdir(dirname(programFile)).catch(() => [])) {
    const pid = Number(/\.(\d+)\.update$/.exec(name)?.[1]);
    const path = stagedPathOf(programFile, pid);
    if (basename(path) !== name || (pid !== process.pid && processAlive(pid))) continue;
    // If the folder can't be written to any more, the file stays.
    await rm(path, { force: true }).catch(() => {});
  }
}

class SelfUpdate extends Emitter<UpdateClientEvents> implements UpdateClient, OneFileProgram {
  allowPrerelease = false;
  allowDowngrade = false;
  installOnQuit = false;
  readonly packageKind = "AppImage";
  readonly oneFile = this;
  readonly #options: SelfUpdateOptions;
  readonly #stagedPath: string;
  /** Identity of the program's file when this run began. */
  readonly #program: string;
  #feed = { url: "", channel: "latest" };
  #release: Release | undefined;
  /** Digest of the version that is ready to be installed. */
  #staged: string | undefined;
  #restarts = false;

  constructor(options: SelfUpdateOptions) {
    super();
    this.#options = options;
    this.#stagedPath = stagedPathOf(options.programFile, process.pid);
    this.#program = identityOf(options.programFile);
    options.app.on("will-quit", () => this.#finish());
  }

  get found(): string | undefined {
    return this.#release?.version;
  }

  setFeed({ url, channel = "latest" }: { url: string; channel?: string }): void {
    this.#feed = { url, channel };
  }

  async check(): Promise<UpdateInfo | undefined> {
    this.#release = undefined;
    const { arch = process.arch, fetch } = this.#options;
    const { url, channel } = this.#feed;
    const address = `${url}/${channel}-linux${arch === "arm64" ? "-arm64" : ""}.yml`;
    const response = await fetch(address, { signal: deadlineSignal(CHECK_LIMIT_MS) });
    if (!response.ok) {
      response.body?.cancel().catch(() => {});
      throw new Error(`The releases can't be looked up (${address} answered ${response.status}).`);
    }
    const text = await readBoundedBody(response.body, MAX_MANIFEST_BYTES);
    if (!text) throw new Error(`${address} is too long`);
    // Loaded on demand, to keep the app's start short.
    const { readReleaseManifest } = await import("./release-manifest.ts");
    const { file, ...info } = readReleaseManifest(text.toString(), url, arch);
    this.#release = { file, ...info };
    return info;
  }

  async download(): Promise<void> {
    const release = this.#release;
    if (!release) throw new Error("No version was found to download.");
    const { version, file } = release;
    const isUnwanted =
      (!this.allowDowngrade && this.#options.isOlder(version)) ||
      (!this.allowPrerelease && version.includes("-"));
    if (isUnwanted) throw new Error(`Version ${version} is not meant for this copy.`);
    await this.#stage(file.sha512, (mode) =>
      downloadVerified({
        ...file,
        path: this.#stagedPath,
        mode,
        fetch: this.#options.fetch,
        maxBytes: file.size,
        onBytes: this.#followProgress(file.size ?? 0),
      }),
    );
  }

  async obstacle(): Promise<string | undefined> {
    const { programFile } = this.#options;
    const folder = dirname(programFile);
    if (!(await exists(programFile))) {
      return `${programFile} was moved or removed. Start the app again from where it lies now.`;
    }
    return access(folder, constants.W_OK).then(
      () => undefined,
      () =>
        `This copy can't be replaced, as nothing can be written to ${folder}. Move it to a folder of yours.`,
    );
  }

  async keep(path: string): Promise<string> {
    const { programFile } = this.#options;
    const digest = await copy(programFile, path, await modeOf(programFile));
    if (identityOf(programFile) !== this.#program) throw new Error(REPLACED);
    return digest;
  }

  takeBack(path: string, sha512: string): Promise<void> {
    return this.#stage(sha512, async (mode) => {
      if ((await copy(path, this.#stagedPath, mode)) !== sha512)
        throw new Error("The kept version has changed.");
    });
  }

  /** Makes the next version ready to run. `fill` writes its file. */
  async #stage(sha512: string, fill: (mode: number) => Promise<void>): Promise<void> {
    this.#staged = undefined;
    try {
      await fill(await modeOf(this.#options.programFile));
      await this.#options.prepare?.(this.#stagedPath);
    } catch (error) {
      await rm(this.#stagedPath, { force: true }).catch(() => {});
      throw error;
    }
    this.#staged = sha512;
    this.emit("update-downloaded", undefined);
  }

  quitAndInstall(): void {
    if (!this.#staged) throw new Error("No update is ready.");
    this.#restarts = true;
    this.#options.app.quit();
  }

  #followProgress(total: number): (count: number) => void {
    const start = performance.now();
    let transferred = 0;
    let told = { at: start, transferred: 0 };
    return (count) => {
      transferred += count;
      const now = performance.now();
      if (transferred !== total && now - told.at < PROGRESS_MS) return;
      const bytesPerSecond = Math.round((transferred / Math.max(1, now - start)) * 1000);
      const percent = total > 0 ? (transferred / total) * 100 : 0;
      const delta = transferred - told.transferred;
      told = { at: now, transferred };
      this.emit("download-progress", { bytesPerSecond, percent, transferred, total, delta });
    };
  }

  /** Puts the new file in place without any await: the process ends right after. */
  #finish(): void {
    const { programFile, app } = this.#options;
    if (this.#restarts) app.relaunch();
    if (this.#staged && (this.installOnQuit || this.#restarts)) {
      try {
        // The file may have been changed since it was downloaded, perhaps days ago.
        if (digestOf(this.#stagedPath) !== this.#staged)
          throw new Error("The downloaded update has changed.");
        // Another profile's app may have installed an even newer version.
        if (identityOf(programFile) !== this.#program) throw new Error(REPLACED);
        renameSync(this.#stagedPath, programFile);
      } catch (error) {
        this.emit("error", error);
      }
    }
    rmSync(this.#stagedPath, { force: true });
  }
}

async function modeOf(path: string): Promise<number> {
  return (await stat(path)).mode & 0o777;
}

/** Copies a file, and returns the digest of the copy. */
async function copy(from: string, to: string, mode: number): Promise<string> {
  const hash = createHash("sha512");
  await rm(to, { force: true });
  await pipeline(
    createReadStream(from, { highWaterMark: 1024 * 1024 }),
    async function* (chunks: AsyncIterable<Buffer>) {
      for await (const chunk of chunks) {
        hash.update(chunk);
        yield chunk;
      }
    },
    // Flushed to the disk: this file may replace a good one, and a power failure could otherwise leave it empty.
    createWriteStream(to, { flags: "wx", mode, flush: true }),
  );
  return hash.digest("base64");
}

function identityOf(path: string): string {
  const { size, mtimeMs } = statSync(path);
  return `${size} ${mtimeMs}`;
}

function digestOf(path: string): string {
  const hash = createHash("sha512");
  const piece = Buffer.alloc(1024 * 1024);
  const file = openSync(path, "r");
  try {
    for (let length = readSync(file, piece); length > 0; length = readSync(file, piece)) {
      hash.update(piece.subarray(0, length));
    }
    return hash.digest("base64");
  } finally {
    closeSync(file);
  }
}
