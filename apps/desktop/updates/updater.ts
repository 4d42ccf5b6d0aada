// Finds, downloads and installs newer versions. Nothing is downloaded unless the page asks for it.
import { ensurePlainObject } from "@tidewell/base/values.ts";
import type { UpdateClient, UpdateInfo, UpdateProgress } from "../shell/index.ts";
import {
  applyUpdaterFeed,
  type ChannelState,
  cleanStaleUpdaterState,
  normalizeUpdaterChannel,
  type ReleaseChannel,
  readUpdaterChannel,
  type UpdatedApp,
  updaterChannelState,
  writeUpdaterChannel,
} from "./channels.ts";
import { enableDirectContentsWrite } from "./direct-write.ts";
import { updateFailureText } from "./failure-words.ts";
import { stageNatively } from "./native-staging.ts";
import { updateTotalBytes } from "./total-bytes.ts";
import { compareVersions, isVersionNewer, stableVersion } from "./versions.ts";

export interface UpdaterOptions {
  app: UpdatedApp;
  /** Loads the client. Called once, and only in an installed copy. */
  loadUpdateClient(): Promise<UpdateClient | undefined>;
  /** Keeps the running version's installer, for the way back. */
  keepCurrentRelease(): Promise<unknown>;
  tellProgress(progress: UpdateProgress): void;
  /** Runs `defaults`, the tool of macOS that writes settings. */
  writeDefaults?: (args: string[]) => Promise<void>;
  nativeStagingTimeoutMs?: number;
}

export type UpdateResult = { ok: true } | { ok: false; reason: string };

export interface CheckAnswer extends ChannelState {
  available: boolean;
  totalBytes: number | null;
  latestVersion?: string | null;
  releaseDate?: string | null;
  releaseNotes?: string | null;
  /** The version that is ready to be installed. Only in answers to a check that keeps this version. */
  stagedVersion?: string | null;
  /** Why the version that is available can't be installed here. */
  obstacle?: string;
  reason?: string;
}

interface Choice {
  version: string;
  target: string | null;
  channel: ReleaseChannel;
}

const UNAVAILABLE = { ok: false, reason: "unavailable" } as const;

/** Finds and installs newer versions. Its operations must come one after another; `index.ts` puts them in one queue. */
export class Updater {
  readonly #options: UpdaterOptions;
  readonly #app: UpdatedApp;
  #loading: Promise<UpdateClient | undefined> | undefined;
  /** The version that the last check has found. */
  #choice: Choice | undefined;
  #isDownloaded = false;
  #staged: { version: string; channel: ReleaseChannel } | undefined;
  /** On macOS, the version that the system's own updater has ready. */
  #nativeVersion: string | null = null;

  constructor(options: UpdaterOptions) {
    this.#options = options;
    this.#app = options.app;
  }

  /** Returns the update client, or undefined in a copy that was not installed. Loads it once in each process. */
  ensureClient(): Promise<UpdateClient | undefined> {
    if (!this.#app.isPackaged) return Promise.resolve(undefined);
    this.#loading ??= this.#load().catch((error) => {
      console.warn("[updater] the update client is not available", error);
      return undefined;
    });
    return this.#loading;
  }

  async getChannel(): Promise<ChannelState> {
    return updaterChannelState(this.#app, { channel: await readUpdaterChannel(this.#app) });
  }

  async setChannel(value: unknown): Promise<ChannelState> {
    const channel = await writeUpdaterChannel(this.#app, value);
    this.#choice = undefined;
    this.#isDownloaded = false;
    const client = await this.ensureClient();
    if (!client) return updaterChannelState(this.#app, { channel });
    // Don't install a version that was downloaded from the other channel.
    client.installOnQuit = false;
    return applyUpdaterFeed(this.#app, client, { channel });
  }

  /** Looks for a newer version. Without a channel, the stored one counts; without a target, the latest version. */
  async check(channelValue: unknown, targetValue: unknown, options: unknown): Promise<CheckAnswer> {
    const app = this.#app;
    const channel =
      channelValue === undefined ? await readUpdaterChannel(app) : normalizeUpdaterChannel(channelValue, app);
    const isPreserving = ensurePlainObject(options).preserveStaged === true;
    const staged = this.#isDownloaded ? this.#staged : undefined;
    const failed = (reason: string, more: object = {}) => ({
      available: false,
      reason,
      totalBytes: null,
      ...more,
      ...updaterChannelState(app, { channel }),
    });
    if (isPreserving && staged && staged.channel !== channel) {
      const reason = "Cannot check a different channel while preserving a staged update.";
      return failed(reason, { stagedVersion: staged.version });
    }
    const client = await this.ensureClient();
    const stage = isPreserving ? { stagedVersion: this.#stagedVersion } : {};
    try {
      const target = targetValue === undefined ? null : stableVersion(targetValue);
      if (targetValue !== undefined && !target) {
        throw new Error("Target update version must use the stable x.y.z format.");
      }
      if (!client) {
        return { ...failed("unavailable", stage), ...updaterChannelState(app, { channel, target }) };
      }
      const state = applyUpdaterFeed(app, client, { channel, target });
      const info = await findUpdate(client, target);
      const available = info !== undefined && isVersionNewer(info.version, app.version);
      if (!isPreserving) this.#invalidateStage(client, info, available);
      this.#choice = available ? { version: info.version, target, channel } : undefined;
      const obstacle = available ? await client.oneFile?.obstacle() : undefined;
      return {
        ...(obstacle && { obstacle }),
        available,
        latestVersion: target ?? info?.version ?? null,
        releaseDate: info?.releaseDate ?? null,
        releaseNotes: info?.releaseNotes ?? null,
        totalBytes: info ? updateTotalBytes(info, app, client.packageKind) : null,
        ...stage,
        ...state,
      };
    } catch (error) {
      // A downloaded version stays ready: a failed check says nothing about it.
      this.#choice = undefined;
      return failed(updateFailureText(error), stage);
    }
  }

  async download(): Promise<UpdateResult> {
    const client = await this.ensureClient();
    if (!client) return UNAVAILABLE;
    const app = this.#app;
    try {
      const { target = null } = this.#choice ?? {};
      const channel = this.#choice?.channel ?? (await readUpdaterChannel(app));
      applyUpdaterFeed(app, client, { channel, target });
      // The client downloads the version that it found last. That may have been an older one, for the way back.
      if (!this.#choice || client.found !== this.#choice.version) {
        const version = (await findUpdate(client, target))?.version;
        const isNewer = version !== undefined && isVersionNewer(version, app.version);
        this.#choice = isNewer ? { version, target, channel } : undefined;
      }
      if (!this.#choice) return { ok: false, reason: "No update available." };
      const { version } = this.#choice;
      const obstacle = await client.oneFile?.obstacle();
      if (obstacle) return { ok: false, reason: obstacle };
      await this.#options.keepCurrentRelease().catch((error) => {
        console.warn("[updater] could not cache the current healthy installer", error);
      });
      await cleanStaleUpdaterState(app);
      // An update that is ready stays ready until here. The new one takes its place.
      this.#isDownloaded = false;
      await this.downloadAndStage(client, version);
      this.#staged = { version, channel };
      this.#isDownloaded = true;
      return { ok: true };
    } catch (error) {
      return { ok: false, reason: updateFailureText(error) };
    }
  }

  /** Downloads the version that the client's last check has found. */
  async downloadAndStage(client: UpdateClient, version: string): Promise<void> {
    if (!this.#isMac) {
      client.installOnQuit = true;
      await client.download();
      return;
    }
    this.#isDownloaded = false;
    this.#nativeVersion = null;
    client.installOnQuit = false;
    await stageNatively(client, this.#options.nativeStagingTimeoutMs);
    this.#nativeVersion = version;
    client.installOnQuit = true;
  }

  /**
   * Cancels the installation at the app's end. After a failed attempt to go back, the client may hold the older
   * version.
   */
  preventPendingInstall(client: UpdateClient): void {
    client.installOnQuit = false;
    this.#isDownloaded = false;
  }

  async installAndRestart(): Promise<UpdateResult> {
    if (!this.#isDownloaded) return { ok: false, reason: "update-not-downloaded" };
    const client = await this.ensureClient();
    if (!client) return UNAVAILABLE;
    try {
      // An update that can't be installed must not end the app, which would not come back.
      const obstacle = await client.oneFile?.obstacle();
      if (obstacle) return { ok: false, reason: obstacle };
      await this.#enableDirectContentsWrite(client);
      client.quitAndInstall();
      return { ok: true };
    } catch (error) {
      return { ok: false, reason: updateFailureText(error) };
    }
  }

  /** True if an update will be installed when the app ends. */
  get isReady(): boolean {
    return this.#isDownloaded;
  }

  get #stagedVersion(): string | null {
    if (!this.#isDownloaded) return null;
    return this.#isMac ? this.#nativeVersion : (this.#staged?.version ?? null);
  }

  get #isMac(): boolean {
    return this.#app.platform === "darwin";
  }

  async #load(): Promise<UpdateClient | undefined> {
    const client = await this.#options.loadUpdateClient();
    if (!client) return undefined;
    client.installOnQuit = true;
    await this.#enableDirectContentsWrite(client);
    client.on("error", (error) => console.warn("[updater] error", error));
    client.on("update-downloaded", () => {
      // On macOS, the system's own updater still has to take the update over.
      if (!this.#isMac) this.#isDownloaded = true;
    });
    client.on("download-progress", ({ bytesPerSecond, percent, transferred, total, delta }) =>
      this.#options.tellProgress({
        bytesPerSecond: bytesPerSecond ?? 0,
        percent: percent ?? 0,
        transferred: transferred ?? 0,
        total: total ?? 0,
        delta: delta ?? 0,
      }),
    );
    applyUpdaterFeed(this.#app, client, { channel: await readUpdaterChannel(this.#app) });
    return client;
  }

  #invalidateStage(client: UpdateClient, info: UpdateInfo | undefined, isAvailable: boolean): void {
    if (this.#isMac && info?.version !== this.#nativeVersion) {
      this.#isDownloaded = false;
      client.installOnQuit = false;
    }
    if (!isAvailable) this.#isDownloaded = false;
  }

  async #enableDirectContentsWrite({ native }: UpdateClient): Promise<void> {
    if (this.#isMac && native) await enableDirectContentsWrite(native, this.#options.writeDefaults);
  }
}

async function findUpdate(client: UpdateClient, target: string | null): Promise<UpdateInfo | undefined> {
  const info = await client.check();
  if (target && compareVersions(info?.version, target) !== 0) {
    throw new Error(`Target update manifest did not resolve to v${target}.`);
  }
  return info;
}
