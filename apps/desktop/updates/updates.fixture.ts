// A fake update client and a fake release host, for tests.
import { createHash } from "node:crypto";
import { mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { onTestFinished, vi } from "vitest";
import {
  type BridgeHandler,
  Emitter,
  type NativeUpdater,
  type OneFileProgram,
  type UpdateClientEvents,
  type UpdateInfo,
} from "../shell/index.ts";
import type { UpdatedApp } from "./channels.ts";
import { createUpdates, type UpdatesOptions } from "./index.ts";

/**
 * Plays the updater of macOS. `check` announces the current feed at once, within the call, so a
 * listener must be attached beforehand. The feed number in the address tells one download from
 * another.
 */
class Native extends Emitter<{ "update-downloaded": unknown; error: unknown }> implements NativeUpdater {
  readonly directWriteOption = "WriteInPlace";
  feed = 0;
  feedUrl = () => `http://127.0.0.1:1/${this.feed}`;
  check = vi.fn(() => this.ready());
  ready(feed = this.feed) {
    this.emit("update-downloaded", `http://127.0.0.1:1/${feed}/app.zip`);
  }
}

/** A one-file program on Linux, whose text is its version. */
class OneFile implements OneFileProgram {
  version = "";
  reason: string | undefined;
  readonly takenBack: string[] = [];
  obstacle = async () => this.reason;
  async keep(path: string) {
    await writeFile(path, this.version);
    return createHash("sha512").update(this.version).digest("base64");
  }
  async takeBack(path: string) {
    this.takenBack.push(await readFile(path, "utf8"));
  }
}

/**
 * An update client that records what it is told. `offer` decides the next check: a version is
 * found, an Error is thrown. The flags begin as false, so a true one was set from outside.
 */
export class FakeClient extends Emitter<UpdateClientEvents> {
  allowPrerelease = false;
  allowDowngrade = false;
  installOnQuit = false;
  found: string | undefined;
  offer: UpdateInfo | Error = { version: "1.0.1" };
  readonly native = new Native();
  oneFile: OneFile | undefined;
  readonly feeds: { url: string; channel?: string }[] = [];
  readonly downloads: (string | undefined)[] = [];
  readonly quitAndInstall = vi.fn();
  downloadFailure: Error | undefined;

  setFeed(feed: { url: string; channel?: string }) {
    this.feeds.push(feed);
  }

  async check() {
    if (this.offer instanceof Error) throw this.offer;
    // Stays as it was when a check throws. `Updater.download` compares it with its choice to tell
    // whether it must search again.
    this.found = this.offer.version;
    return this.offer;
  }

  async download() {
    if (this.downloadFailure) throw this.downloadFailure;
    // Takes the version found last, not the current offer, which a test may have changed since.
    // The new feed number makes an event of an earlier download recognisable as old.
    this.downloads.push(this.found);
    this.native.feed += 1;
  }
}

export async function createTestUpdates(
  app: Partial<UpdatedApp> = {},
  options: Partial<Pick<UpdatesOptions, "fetch" | "env" | "mayEnd" | "nativeStagingTimeoutMs">> = {},
) {
  const userData = await mkdtemp(join(tmpdir(), "tidewell-updates-"));
  onTestFinished(() => rm(userData, { recursive: true, force: true }));
  const client = new FakeClient();
  const opened: string[] = [];
  const problem = { text: "" };
  const writeDefaults = vi.fn(async (_args: string[]) => {});
  const oneFile = new OneFile();
  // Starts the updates anew on the same folder, client and one-file program, much as a restart of
  // the app does. `open({ version: "1.0.1" })` is thus the app after an update. The handlers
  // belong to one start, so an earlier `ask` keeps its own.
  const open = (changes: Partial<UpdatedApp> = {}) => {
    const handlers = new Map<string, BridgeHandler>();
    // These two defaults must match those handed to `createUpdates` below, or the one-file program
    // would have another version than the app.
    const { version = "1.0.0", platform = "linux" } = { ...app, ...changes };
    oneFile.version = version;
    client.oneFile = platform === "linux" ? oneFile : undefined;
    createUpdates({
      app: {
        userData,
        home: userData,
        version: "1.0.0",
        isPackaged: true,
        platform: "linux",
        arch: "x64",
        distribution: "public",
        recoveryFeed: "https://releases.tidewell.example/win/stable/",
        ...app,
        ...changes,
      },
      loadUpdateClient: async () => client,
      mayEnd: async () => true,
      // A 503 makes `fetchText` throw, so a test that needs a manifest has to pass its own
      // `fetch`.
      fetch: async () => new Response(null, { status: 503 }),
      async openFile(path) {
        opened.push(path);
        return problem.text;
      },
      tellProgress: () => {},
      writeDefaults,
      env: {},
      ...options,
    }).requests({ handle: (name, handler) => void handlers.set(name, handler) });
    // biome-ignore lint/suspicious/noExplicitAny: tests read whatever the commands answer
    return async (name: string, ...args: unknown[]): Promise<any> =>
      // The handlers don't use their first argument, the asking window.
      Reflect.apply(handlers.get(`tidewell:${name}`) ?? (() => {}), undefined, [undefined, ...args]);
  };
  return { userData, client, oneFile, opened, problem, writeDefaults, open, ask: open() };
}
