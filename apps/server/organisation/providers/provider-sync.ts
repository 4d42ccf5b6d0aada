// Keeps the engine's model providers in line with the organisation that the user is signed in to. Everything that
// writes runs one after another on one queue; every change of the session raises the epoch, and work of an
// older one ends without effect at its next look.

import { MAX_TIMER_MS } from "@tidewell/base/deadline.ts";
import { hashToken } from "@tidewell/base/digests.ts";
import { envNumber } from "@tidewell/base/env.ts";
import { errorMessage } from "@tidewell/base/errors.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import type { Transport } from "@tidewell/base/transports.ts";
import { shouldDeferInPlaceEngineReload } from "../../engine/process/pool/engine-reload-defer.ts";
import type { ServerConfig, WarnErrorLogger } from "../../platform/model/types.ts";
import type { EnvService } from "../../platform/store/env-store.ts";
import { fetchProviders } from "./control-plane.ts";
import { hasCredentialsLeft } from "./credential-delivery.ts";
import { EngineReloadGuard, type EngineReloadGuardOptions, hasLanded } from "./engine-reload-guard.ts";
import { type PreparedMaterialization, prepareMaterialization } from "./materialization.ts";
import { type ProviderOAuthStart, startProviderOAuth } from "./oauth-start.ts";
import { OwnershipLedger } from "./ownership-ledger.ts";
import {
  applyMaterialization,
  deliverCredentials,
  type ProviderWriter,
  type ProviderWrites,
  type RemovalOptions,
  removeEverythingOwned,
} from "./provider-writes.ts";
import { isSameSession, type OrvikSession } from "./session.ts";
import { changeBroughtSettings, KnownSignOuts, readSignOuts } from "./sign-outs.ts";
import { type CloudProviderSyncStatus, SyncRecord } from "./sync-record.ts";

export interface CloudProviderSyncOptions {
  config: ServerConfig;
  env: EnvService;
  /** Brings the engine onto the current configuration. */
  reloadEngine: EngineReloadGuardOptions["reloadEngine"];
  /** Whether a reload has to wait; without it never. */
  engineBusy?: () => Promise<boolean>;
  /** In place of both ways out, to the control plane and to the engine. */
  fetchImpl?: Transport;
  logger?: WarnErrorLogger;
  intervalMs?: number;
}

export type CloudProviderSyncRunResult =
  { status: "applied" | "noop" | "no_session" } | { status: "failed"; message: string };

interface Pass {
  session: OrvikSession;
  epoch: number;
  reason: string | undefined;
}

const DEFAULT_INTERVAL_MS = 5 * 60_000;
const NO_SESSION = { status: "no_session" } as const;

export class CloudProviderSync {
  readonly #options: CloudProviderSyncOptions;
  readonly #intervalMs: number;
  readonly #queue = new KeyedChain<"sync">();
  readonly #ledger: OwnershipLedger;
  readonly #writer: ProviderWriter;
  readonly #reloads: EngineReloadGuard;
  readonly #record = new SyncRecord();
  /** Null also while another session waits for its turn, and while suspended. */
  #session: OrvikSession | null = null;
  #epoch = 0;
  #suspended = false;
  #stopped = false;
  /** Ends the requests to the control plane. */
  #requests = new AbortController();
  #switch: { session: OrvikSession; done: Promise<void> } | undefined;
  #run: { epoch: number; result: Promise<CloudProviderSyncRunResult> } | undefined;
  #interval: NodeJS.Timeout | undefined;
  /** Of the pass that last began to write. */
  #writtenContext: string | null = null;
  readonly #signOuts: KnownSignOuts;

  constructor(options: CloudProviderSyncOptions) {
    const { config, env, fetchImpl, logger, reloadEngine, engineBusy } = options;
    const intervalMs =
      options.intervalMs ?? envNumber("TIDEWELL_CLOUD_PROVIDER_SYNC_INTERVAL_MS", DEFAULT_INTERVAL_MS);
    this.#options = options;
    this.#intervalMs = Math.min(intervalMs, MAX_TIMER_MS);
    this.#ledger = new OwnershipLedger(config);
    this.#signOuts = new KnownSignOuts(config);
    this.#writer = { config, env, ledger: this.#ledger, fetchImpl, logger };
    this.#reloads = new EngineReloadGuard({ reloadEngine, engineBusy, onRetry: () => this.#retry() });
  }

  /** Once the server listens: finishes a sign-out that the last run of the server, or an engine, did not get to. */
  async start(): Promise<void> {
    const epoch = this.#epoch;
    void this.#signOuts.takeAll().catch(() => {});
    await this.#enqueue(async () => {
      const { isUnfinished } = await readSignOuts(this.#options.config);
      // Unless a session was set meanwhile, which cleans up itself.
      if (isUnfinished && epoch === this.#epoch) await this.#signOut();
      else if (await hasCredentialsLeft(this.#options.config)) this.#reloads.arm();
    });
  }

  /** For good. What is being written is written to its end; the ledger stays for the next start. */
  stop(): void {
    this.#stopped = true;
    this.#cancelRequests();
    this.#supersede();
    this.#reloads.pause();
  }

  /**
   * Resolves once nothing of another organisation is left; the providers follow. Fails when the engine could not be
   * brought to forget them: the session is not taken then.
   */
  setSession(session: OrvikSession): Promise<void> {
    // The desktop hands the same session over again at every resume.
    if (isSameSession(this.#session, session)) return Promise.resolve();
    if (this.#switch && isSameSession(this.#switch.session, session)) return this.#switch.done;

    const hasContext = this.#session || this.#run || !this.#ledger.isEmpty;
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

  /** Somebody is signed in, but with what session is not known yet. Everything stays, and nothing is done. */
  async suspend(): Promise<void> {
    this.#suspended = true;
    this.#cancelRequests();
    this.#supersede();
    this.#reloads.pause();
    this.#record.clear();
    await this.#enqueue(() => {});
  }

  /**
   * Signs out: removes everything that the sync has written. What fails is tried again later. Only a sign-out that can't
   * be recorded fails, and then it has not taken place.
   */
  async clearSession(): Promise<void> {
    const [session, isSuspended] = [this.#session, this.#suspended];
    const epoch = this.#supersede();
    // Ahead of the queue, where a pass may be waiting for the control plane.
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

  /** Ends the session if somebody has signed out at another server since it began; true when somebody has. */
  async followSignOut(): Promise<boolean> {
    const epoch = this.#epoch;
    const isOver = await this.#signOuts.areOutdated();
    // The session that has begun meanwhile may know of it.
    if (epoch !== this.#epoch) return this.followSignOut();
    if (!isOver) return false;
    this.#supersede();
    void this.#signOuts.takeAll().catch(() => {});
    await this.#endSession();
    return true;
  }

  /** Joins a run that is under way for the same session. */
  run(reason?: string): Promise<CloudProviderSyncRunResult> {
    const session = this.#session;
    const epoch = this.#epoch;
    if (!session) return Promise.resolve(NO_SESSION);
    if (this.#run?.epoch === epoch) return this.#run.result;
    const run = { epoch, result: this.#enqueue(() => this.#pass({ session, epoch, reason })) };
    this.#run = run;
    void run.result.then(() => {
      if (this.#run === run) this.#run = undefined;
    });
    return run.result;
  }

  status(): CloudProviderSyncStatus {
    const { lastRun, providers, skippedProviders } = this.#record.snapshot();
    const reloadPending = this.#reloads.pending;
    return { hasSession: this.#session !== null, lastRun, providers, reloadPending, skippedProviders };
  }

  startProviderOAuth(start: ProviderOAuthStart): Promise<{ authorizationUrl: string }> {
    const session = this.#session;
    const epoch = this.#epoch;
    const isCurrent = () => epoch === this.#epoch && session === this.#session;
    const { signal } = this.#requests;
    return startProviderOAuth(start, { session, isCurrent, signal, fetchImpl: this.#options.fetchImpl });
  }

  /** Something changed that the engine reads only when it is built. */
  markReloadPending(): void {
    this.#reloads.owe();
    this.#reloads.arm();
  }

  /** For a change by somebody else, who waits. A failure is theirs to report; the reload stays pending. */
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
      await this.#signOut();
    });
  }

  #enqueue<T>(work: () => T | Promise<T>): Promise<T> {
    return this.#queue.run("sync", work);
  }

  /** What belongs to the session so far ends. */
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
    const owner = this.#ledger.contextHash ?? this.#writtenContext;
    if (owner !== null && owner !== contextHashOf(session)) await this.#quarantine();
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

  async #pass({ session, epoch, reason }: Pass): Promise<CloudProviderSyncRunResult> {
    const isCurrent = () => epoch === this.#epoch;
    const fail = (message: string): CloudProviderSyncRunResult => {
      this.#options.logger?.warn("cloud provider sync failed", { reason, message });
      return { status: "failed", message };
    };
    try {
      const prepared = await this.#prepare(session, isCurrent);
      if (!prepared) return NO_SESSION;
      const contextHash = contextHashOf(session);
      // Before anything is written, so that a later session finds out whose it is.
      this.#writtenContext = contextHash;
      const write = () => applyMaterialization(this.#writer, prepared, contextHash);
      const writes = await this.#signOuts.unlessOutdated(write);
      if (!writes) return NO_SESSION;
      const { reloadDeferred, reloadError } = await this.#reloadAfter(writes);
      if (!isCurrent()) return NO_SESSION;

      const detail = this.#record.detailOf(prepared, writes, reloadDeferred);
      this.#record.written(prepared);
      if (reloadError !== undefined) {
        this.#record.reloadFailed(reloadError, detail);
        return fail(reloadError);
      }
      return { status: this.#record.applied(detail) };
    } catch (failure) {
      if (!isCurrent()) return NO_SESSION;
      const message = errorMessage(failure) || "cloud_provider_sync_failed";
      this.#record.ran({ status: "failed", message });
      return fail(message);
    }
  }

  /** What the organisation wants, ready to be written. Returns undefined if the session has changed meanwhile. */
  async #prepare(
    session: OrvikSession,
    isCurrent: () => boolean,
  ): Promise<PreparedMaterialization | undefined> {
    if (!isCurrent()) return undefined;
    const ledger = this.#ledger;
    const { isUnfinished } = await readSignOuts(this.#options.config);
    const isSignedIn = await this.#signOuts.unlessOutdated(async () => {
      await ledger.restore();
      return true;
    });
    if (!isSignedIn || !isCurrent()) return undefined;
    const isOwner = () => ledger.contextHash === contextHashOf(session);
    const isForeign = ledger.contextHash !== null && !isOwner();
    if (isUnfinished || (isForeign && ownsGateway(ledger))) await this.#quarantine();
    if (!isCurrent()) return undefined;

    const { fetchImpl, env } = this.#options;
    const [inventory, stored] = await Promise.all([
      fetchProviders({ session, signal: this.#requests.signal, fetchImpl }),
      env.list(),
    ]);
    if (!isCurrent()) return undefined;
    if (!inventory.inferenceProviders && ownsGateway(ledger) && isOwner()) {
      // A missing list is not an empty one: the gateway's providers stay.
      throw new Error("orvik_inference_provider_list_unavailable");
    }
    const own = stored.filter(({ key, value }) => value.trim() !== "" && !ledger.proves(key, value));
    return prepareMaterialization(
      [...inventory.llmProviders, ...(inventory.inferenceProviders ?? [])],
      own.map(({ key }) => key),
    );
  }

  async #reloadAfter({
    reloadNeeded,
  }: ProviderWrites): Promise<{ reloadDeferred: boolean; reloadError?: string }> {
    if (reloadNeeded) this.#reloads.owe();
    if (!this.#reloads.pending || !this.#hasWorkspace) return { reloadDeferred: false };
    try {
      const outcome = await this.#reloads.land();
      if (outcome.action !== "skipped") return { reloadDeferred: !hasLanded(outcome) };
      return {
        reloadDeferred: false,
        reloadError: `cloud_provider_engine_reload_skipped: ${outcome.reason}`,
      };
    } catch (failure) {
      return { reloadDeferred: false, reloadError: reloadMessage(failure) };
    }
  }

  /** Takes away what another session has brought, without waiting for an idle engine. */
  async #quarantine(): Promise<void> {
    await this.#removeEverything();
    this.#forgetWritten();
  }

  async #signOut(): Promise<void> {
    try {
      await this.#removeEverything({ forSignOut: true });
    } catch (failure) {
      const message = errorMessage(failure) || "cloud_provider_sweep_failed";
      this.#options.logger?.error("cloud provider sweep failed", { message });
      this.#reloads.arm();
    }
    this.#forgetWritten();
  }

  async #removeEverything(options?: RemovalOptions): Promise<void> {
    const remove = () => removeEverythingOwned(this.#writer, options);
    const { reloadNeeded } = await changeBroughtSettings(this.#options.config, remove);
    if (reloadNeeded) this.#reloads.owe();
    if (this.#reloads.pending && this.#hasWorkspace) await this.#reloads.land({ force: true });
    if (await hasCredentialsLeft(this.#options.config)) this.markReloadPending();
  }

  #forgetWritten(): void {
    this.#record.reset();
    this.#ledger.forget();
    this.#writtenContext = null;
  }

  /** For all that is still pending: an unfinished sign-out, a reload, or a credential that the engine has kept. */
  #retry(): void {
    const epoch = this.#epoch;
    const isCurrent = () => epoch === this.#epoch;
    void this.#enqueue(async () => {
      if (!isCurrent()) return;
      const { isUnfinished } = await readSignOuts(this.#options.config);
      if (isUnfinished && !this.#session) return this.#signOut();
      if (!this.#hasWorkspace) return;
      if (this.#reloads.pending) await this.#retryReload(isCurrent);
      else if ((await deliverCredentials(this.#writer)).removed.length > 0) this.markReloadPending();
      // Removal is tried again later; another reload would not help.
      if (await hasCredentialsLeft(this.#options.config)) this.#reloads.arm();
    }).catch(() => this.#reloads.arm());
  }

  async #retryReload(isCurrent: () => boolean): Promise<void> {
    const prepare = async () => {
      if (!isCurrent()) return false;
      // An earlier delivery may have failed because the engine was away.
      await deliverCredentials(this.#writer);
      return isCurrent();
    };
    try {
      if (hasLanded(await this.#reloads.land({ prepare })) && this.#session) this.#record.reloadLanded();
    } catch (failure) {
      if (!this.#session) return;
      const message = reloadMessage(failure);
      this.#record.reloadFailed(message);
      this.#options.logger?.warn("cloud provider engine reload retry failed", { message });
    }
  }

  get #hasWorkspace(): boolean {
    return this.#options.config.workspaces.length > 0;
  }
}

/** Another token is another context, too. Only this digest is ever stored. */
function contextHashOf({ baseUrl, orgId, token }: OrvikSession): string {
  return hashToken([baseUrl, orgId, token].join("\0"));
}

function ownsGateway({ providerIds }: OwnershipLedger): boolean {
  return [...providerIds].some((id) => id.toLowerCase().startsWith("ipr_"));
}

function reloadMessage(failure: unknown): string {
  return errorMessage(failure) || "cloud_provider_engine_reload_failed";
}
