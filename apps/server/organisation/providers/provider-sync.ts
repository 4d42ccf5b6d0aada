// Keeps the engine's model providers equal to those of the user's organisation. All writes run one after another in one
// queue. Every change of the session increases the epoch, and work of an older epoch ends without effect at its next
// check.

import { MAX_TIMER_MS } from "@tidewell/base/deadline.ts";
import { envNumber } from "@tidewell/base/env.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import type { Transport } from "@tidewell/base/transports.ts";
import { shouldDeferInPlaceEngineReload } from "../../engine/process/pool/engine-reload-defer.ts";
import type { ServerConfig, WarnErrorLogger } from "../../platform/model/types.ts";
import type { EnvService } from "../../platform/store/env-store.ts";
import { hasCredentialsLeft } from "./credential-delivery.ts";
import { EngineReloadGuard, type EngineReloadGuardOptions, hasLanded } from "./engine-reload-guard.ts";
import { type ProviderOAuthStart, startProviderOAuth } from "./oauth-start.ts";
import { type CloudProviderSyncRunResult, NO_SESSION, ProviderWork } from "./provider-work.ts";
import { isSameSession, type OrvikSession } from "./session.ts";
import { KnownSignOuts, readSignOuts } from "./sign-outs.ts";
import { type CloudProviderSyncStatus, SyncRecord } from "./sync-record.ts";

export interface CloudProviderSyncOptions {
  config: ServerConfig;
  env: EnvService;
  /** Loads the current configuration into the engine. */
  reloadEngine: EngineReloadGuardOptions["reloadEngine"];
  /** Whether a reload has to wait. Without this function, none does. */
  engineBusy?: () => Promise<boolean>;
  /** Replaces the connections to the control plane and to the engine. */
  fetchImpl?: Transport;
  logger?: WarnErrorLogger;
  intervalMs?: number;
}

const DEFAULT_INTERVAL_MS = 5 * 60_000;

export class CloudProviderSync {
  readonly #options: CloudProviderSyncOptions;
  readonly #intervalMs: number;
  readonly #queue = new KeyedChain<"sync">();
  readonly #work: ProviderWork;
  readonly #reloads: EngineReloadGuard;
  readonly #record = new SyncRecord();
  /** The present session. Null while another one waits for its turn, and while the sync is suspended. */
  #session: OrvikSession | null = null;
  #epoch = 0;
  #suspended = false;
  #stopped = false;
  /** Ends the requests to the control plane. */
  #requests = new AbortController();
  #switch: { session: OrvikSession; done: Promise<void> } | undefined;
  #run: { epoch: number; result: Promise<CloudProviderSyncRunResult> } | undefined;
  #interval: NodeJS.Timeout | undefined;
  readonly #signOuts: KnownSignOuts;

  constructor(options: CloudProviderSyncOptions) {
    const { config, env, fetchImpl, logger, reloadEngine, engineBusy } = options;
    const intervalMs =
      options.intervalMs ?? envNumber("TIDEWELL_CLOUD_PROVIDER_SYNC_INTERVAL_MS", DEFAULT_INTERVAL_MS);
    this.#options = options;
    this.#intervalMs = Math.min(intervalMs, MAX_TIMER_MS);
    this.#signOuts = new KnownSignOuts(config);
    this.#reloads = new EngineReloadGuard({ reloadEngine, engineBusy, onRetry: () => this.#retry() });
    const [reloads, record, signOuts] = [this.#reloads, this.#record, this.#signOuts];
    this.#work = new ProviderWork({ config, env, fetchImpl, logger, reloads, record, signOuts });
  }

  /**
   * Starts the sync once the server listens. It finishes a sign-out that the last run of the server left unfinished, or
   * that an engine has missed.
   */
  async start(): Promise<void> {
    const epoch = this.#epoch;
    void this.#signOuts.takeAll().catch(() => {});
    await this.#enqueue(async () => {
      const { isUnfinished } = await readSignOuts(this.#options.config);
      // Skip this if a session was set meanwhile, as that cleans up as well.
      if (isUnfinished && epoch === this.#epoch) await this.#work.signOut();
      else if (await hasCredentialsLeft(this.#options.config)) this.#reloads.arm();
    });
  }

  /** Stops for good. A running write is finished, and the ledger stays for the next start. */
  stop(): void {
    this.#stopped = true;
    this.#cancelRequests();
    this.#supersede();
    this.#reloads.pause();
  }

  /**
   * Changes the session. Resolves once nothing of another organisation is left; the new providers follow later. Rejects
   * if the engine could not remove the old ones. The session is not changed then.
   */
  setSession(session: OrvikSession): Promise<void> {
    // Ignore the same session, which the desktop sends again whenever it resumes.
    if (isSameSession(this.#session, session)) return Promise.resolve();
    if (this.#switch && isSameSession(this.#switch.session, session)) return this.#switch.done;

    const hasContext = this.#session || this.#run || this.#work.hasWritten;
    const epoch = this.#supersede();
    if (!hasContext && !this.#suspended) {
      this.#begin(session);
      return Promise.resolve();
    }
    this.#record.clear();
    const change = { session, done: this.#enqueue(() => this.#switchTo(session, epoch)) };
    this.#switch = change;
    const forget = () => {
      if (this.#switch === change) this.#switch = undefined;
    };
    change.done.then(forget, forget);
    return change.done;
  }

  /** Suspends the sync while a person is signed in, but the session is unknown. Everything stays as it is. */
  async suspend(): Promise<void> {
    this.#suspended = true;
    this.#cancelRequests();
    this.#supersede();
    this.#reloads.pause();
    this.#record.clear();
    await this.#enqueue(() => {});
  }

  /**
   * Signs out, and removes everything that the sync has written. Failed removals are repeated later. Rejects only if
   * the sign-out can't be recorded; it has no effect then.
   */
  async clearSession(): Promise<void> {
    const [session, isSuspended] = [this.#session, this.#suspended];
    const epoch = this.#supersede();
    // Count the sign-out before the queue, in which a pass may be waiting for the control plane.
    const counted = this.#signOuts.add();
    try {
      await this.#endSession(counted);
    } catch (failure) {
      if (epoch === this.#epoch) {
        this.#suspended = isSuspended;
        if (session) this.#begin(session);
      }
      throw failure;
    }
  }

  /** Ends the session if the user has signed out at another server since it began. Returns true in that case. */
  async followSignOut(): Promise<boolean> {
    const epoch = this.#epoch;
    const isOver = await this.#signOuts.areOutdated();
    // Check again, as a session that began meanwhile may already include this sign-out.
    if (epoch !== this.#epoch) return this.followSignOut();
    if (!isOver) return false;
    this.#supersede();
    void this.#signOuts.takeAll().catch(() => {});
    await this.#endSession();
    return true;
  }

  /** Syncs the providers. Joins a run for the same session that has not ended yet. */
  run(reason?: string): Promise<CloudProviderSyncRunResult> {
    const session = this.#session;
    const epoch = this.#epoch;
    if (!session) return Promise.resolve(NO_SESSION);
    if (this.#run?.epoch === epoch) return this.#run.result;
    const isCurrent = () => epoch === this.#epoch;
    const pass = { session, reason, signal: this.#requests.signal, isCurrent };
    const run = { epoch, result: this.#enqueue(() => this.#work.pass(pass)) };
    this.#run = run;
    void run.result.then(() => {
      if (this.#run === run) this.#run = undefined;
    });
    return run.result;
  }

  /** True while the organisation's answer is awaited or stored, or another session begins. */
  get isRunning(): boolean {
    return this.#run !== undefined || this.#switch !== undefined;
  }

  status(): CloudProviderSyncStatus {
    const { lastRun, providers, ...leftOut } = this.#record.snapshot();
    const reloadPending = this.#reloads.pending;
    return { hasSession: this.#session !== null, lastRun, providers, reloadPending, ...leftOut };
  }

  startProviderOAuth(start: ProviderOAuthStart): Promise<{ authorizationUrl: string }> {
    const session = this.#session;
    const epoch = this.#epoch;
    const isCurrent = () => epoch === this.#epoch && session === this.#session;
    const { signal } = this.#requests;
    return startProviderOAuth(start, { session, isCurrent, signal, fetchImpl: this.#options.fetchImpl });
  }

  /** Notes a change that the engine reads only when it is built. */
  markReloadPending(): void {
    this.#reloads.oweLater();
  }

  /**
   * Reloads the engine after another part's change, whose caller waits. That caller reports a failure; the reload stays
   * pending.
   */
  async applyManagedProviderReload(): Promise<"reloaded" | "deferred" | "skipped"> {
    this.#reloads.owe();
    const isBusy = () => this.#reloads.isBusy();
    if (await shouldDeferInPlaceEngineReload(this.#options.config, undefined, isBusy)) {
      this.#reloads.arm();
      return "deferred";
    }
    const outcome = await this.#reloads.land({ force: true, reason: "managed_provider_reload" });
    if (outcome.action === "no_engine") return "skipped";
    return hasLanded(outcome) ? "reloaded" : "deferred";
  }

  async #endSession(counted?: Promise<unknown>): Promise<void> {
    this.#suspended = false;
    this.#resumeRetries();
    await this.#enqueue(async () => {
      await counted;
      await this.#work.signOut();
    });
  }

  #enqueue<T>(work: () => T | Promise<T>): Promise<T> {
    return this.#queue.run("sync", work);
  }

  /** Ends the present session and its work. */
  #supersede(): number {
    this.#session = null;
    this.#switch = undefined;
    clearInterval(this.#interval);
    this.#reloads.disarm();
    this.#epoch += 1;
    return this.#epoch;
  }

  #cancelRequests(): void {
    this.#requests.abort(new Error("The session was suspended"));
    this.#requests = new AbortController();
  }

  #resumeRetries(): void {
    if (!this.#stopped) this.#reloads.resume();
  }

  async #switchTo(session: OrvikSession, epoch: number): Promise<void> {
    if (epoch !== this.#epoch) return;
    await this.#work.makeRoomFor(session);
    if (epoch !== this.#epoch) return;
    this.#suspended = false;
    this.#begin(session);
  }

  #begin(session: OrvikSession): void {
    if (this.#stopped) return;
    this.#reloads.resume();
    this.#session = session;
    void this.#signOuts.takeAll().catch(() => {});
    this.#interval = setInterval(() => void this.run("interval"), this.#intervalMs).unref();
    void this.run("orvik_session_updated");
  }

  #retry(): void {
    const epoch = this.#epoch;
    const isCurrent = () => epoch === this.#epoch;
    const hasSession = () => this.#session !== null;
    const work = () => this.#work.retry({ isCurrent, hasSession });
    void this.#enqueue(work).catch(() => this.#reloads.arm());
  }
}
