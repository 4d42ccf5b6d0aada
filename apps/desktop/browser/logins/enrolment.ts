// Keeps the profile and sites that the person has chosen, and is the one place that works on them. There is one sync at
// a time. To take a choice back cancels the running sync, and waits until that has come to rest.

import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import type { LoginSource } from "@tidewell/browser-logins";
import { Copies } from "./copies.ts";
import { type CookieSession, reconcileCookies, type SiteTally } from "./managed-cookies.ts";
import type { SourceRead, SourceReader } from "./read-source.ts";
import { describeSourceFiles } from "./snapshot.ts";
import type { LoginSources } from "./sources.ts";
import {
  type BrowserLoginSyncState,
  emptySyncState,
  readSyncState,
  syncErrorCode,
  writeSyncState,
} from "./state.ts";
import { SourceWorker, type WorkerOptions } from "./worker.ts";

export interface EnrolmentOptions
  extends Pick<WorkerOptions, "pollIntervalMs" | "watchDebounceMs" | "watchSource"> {
  /** The file that keeps the choice. Without one, nothing outlives the process. */
  statePath: string | undefined;
  sources: LoginSources;
  readSourceCookies: SourceReader;
  getSession(): CookieSession;
  now(): number;
}

export interface SyncResult {
  sites: SiteTally[];
}

const NOTHING: SyncResult = { sites: [] };

export class Enrolment {
  state = emptySyncState();
  /** Whether the organisation leaves the import to the person. */
  isAllowed: boolean;
  /** Counts the choices that were taken back. Work that began under another number is over. */
  epoch = 0;
  readonly copies = new Copies();
  readonly #options: EnrolmentOptions;
  readonly #worker: SourceWorker;
  readonly #changes = new KeyedChain<"state" | "file">();
  #revocations = 0;
  #loading: Promise<void> | undefined;
  #saving: Promise<void> | undefined;
  #syncing: Promise<SyncResult> | undefined;
  /** The part of the running sync that changes cookies. Never fails. */
  #writing: Promise<unknown> = Promise.resolve();

  constructor(options: EnrolmentOptions, isAllowed: boolean) {
    this.#options = options;
    this.isAllowed = isAllowed;
    this.#worker = new SourceWorker({
      ...options,
      findPath: async () => (await this.#resolveSource()).path,
      onPoll: () => void this.#poll(),
      onChange: () => this.#syncUnasked(),
    });
  }

  load(): Promise<void> {
    this.#loading ??= this.#load();
    return this.#loading;
  }

  note(changes: Partial<BrowserLoginSyncState>): void {
    this.state = { ...this.state, ...changes };
  }

  /** Writes the state. One write serves all callers who ask before it begins. */
  async save(): Promise<void> {
    const { statePath } = this.#options;
    if (!statePath) return;
    this.#saving ??= this.#changes.run("file", async () => {
      this.#saving = undefined;
      await writeSyncState(statePath, this.state);
      await this.copies.save(statePath);
    });
    await this.#saving;
  }

  /** Ends the running sync, and lets no other begin until `work` is done. */
  async revoke<T>(work: (epoch: number) => Promise<T>): Promise<T> {
    const epoch = ++this.epoch;
    this.#revocations++;
    try {
      return await this.change(async () => {
        this.#worker.stop();
        // A sync that still reads, or waits for a key, notices by the epoch that it is over.
        this.#syncing = undefined;
        await this.#writing;
        return work(epoch);
      });
    } finally {
      this.#revocations--;
    }
  }

  /** Runs `work` after all earlier changes. */
  change<T>(work: () => Promise<T>): Promise<T> {
    return this.#changes.run("state", async () => {
      await this.load();
      return work();
    });
  }

  follow(): void {
    if (this.#isActive) this.#worker.start();
  }

  /** Stops a running sync before its next change, and lets no other begin. */
  end(): void {
    this.epoch++;
    this.isAllowed = false;
    this.#worker.stop();
  }

  /** Starts a sync, or returns the outcome of the one that runs. */
  async sync(): Promise<SyncResult> {
    if (!this.#isActive || this.#revocations > 0) {
      throw new Error("Browser login sync is paused or not configured.");
    }
    if (!this.#syncing) {
      const syncing = this.#performSync().finally(() => {
        if (this.#syncing === syncing) this.#syncing = undefined;
      });
      this.#syncing = syncing;
    }
    return this.#syncing;
  }

  /**
   * Copies the cookies that were read, and notes how it went. `isAnew` means that the person has just chosen the sites.
   */
  async bringOver(read: SourceRead, epoch: number, isAnew = false): Promise<SyncResult> {
    const { getSession, now } = this.#options;
    const isComplete = read.undecryptable === 0;
    const writing = reconcileCookies({
      session: getSession(),
      cookies: read.cookies,
      sites: this.state.selectedSites,
      managed: this.state.managedCookies,
      copies: this.copies,
      isAnew,
      isComplete,
      now,
      isCurrent: () => epoch === this.epoch && this.#isActive,
      publish: (managed) => {
        const isLonger = managed.length > this.state.managedCookies.length;
        this.note({ managedCookies: managed });
        // Save at once: the app may be closed at any moment, and its next process has to know which cookies it can
        // remove.
        if (isLonger) void this.save().catch(() => {});
      },
    });
    this.#writing = writing.catch(() => {});
    const sites = await writing;
    if (epoch !== this.epoch) return { sites };
    const hasFailed = sites.some(({ failed }) => failed > 0);
    const errorCode = isComplete ? (hasFailed ? "target_write_failed" : null) : "incomplete_source";
    this.note({
      status: errorCode ? "error" : "synced",
      errorCode,
      lastSyncedAt: errorCode ? this.state.lastSyncedAt : now(),
      sourceFingerprint: read.fingerprint,
    });
    await this.save();
    return { sites };
  }

  get #isActive(): boolean {
    const { userEnabled, source, selectedSites } = this.state;
    return this.isAllowed && userEnabled && source !== null && selectedSites.length > 0;
  }

  async #load(): Promise<void> {
    const { statePath } = this.#options;
    if (!statePath) return;
    this.state = await readSyncState(statePath);
    await this.copies.load(statePath);
  }

  #resolveSource(): Promise<LoginSource> {
    return this.#options.sources.resolveSource(this.state.source?.id ?? "");
  }

  async #performSync(): Promise<SyncResult> {
    const { epoch } = this;
    const { selectedSites: sites } = this.state;
    this.note({ status: "syncing", errorCode: null });
    try {
      const read = await this.#options.readSourceCookies(await this.#resolveSource(), { sites });
      if (epoch !== this.epoch) return NOTHING;
      return await this.bringOver(read, epoch);
    } catch (error) {
      const errorCode = syncErrorCode(error);
      if (epoch === this.epoch) {
        this.note({ status: "error", errorCode });
        await this.save();
      }
      throw new Error(`Browser login sync failed (${errorCode}).`);
    }
  }

  #syncUnasked(): void {
    // Don't ask again every few seconds for a key that the person has refused.
    if (this.state.errorCode?.startsWith("key_")) return;
    // The state holds the outcome, also that of a failure.
    this.sync().catch(() => {});
  }

  async #poll(): Promise<void> {
    if (!this.#isActive) return;
    const { epoch } = this;
    try {
      const { path } = await this.#resolveSource();
      const { fingerprint } = await describeSourceFiles(path);
      // A sync that was cut off to forget one site still has to be done for the others.
      const isCutOff = this.state.status === "syncing";
      if (isCutOff || fingerprint !== this.state.sourceFingerprint) this.#syncUnasked();
    } catch (error) {
      if (epoch !== this.epoch) return;
      // Without a fingerprint, the next look that succeeds starts a sync and clears the error.
      this.note({ status: "error", errorCode: syncErrorCode(error), sourceFingerprint: null });
    }
  }
}
