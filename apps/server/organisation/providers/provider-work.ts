// Does the work in the provider sync's queue, one task after another. It writes the organisation's providers, removes
// those of an earlier session, and repeats failed steps.

import { hashToken } from "@tidewell/base/digests.ts";
import { errorMessage } from "@tidewell/base/errors.ts";
import type { Transport } from "@tidewell/base/transports.ts";
import type { ServerConfig, WarnErrorLogger } from "../../platform/model/types.ts";
import type { EnvService } from "../../platform/store/env-store.ts";
import { fetchProviders } from "./control-plane.ts";
import { hasCredentialsLeft } from "./credential-delivery.ts";
import { type EngineReloadGuard, hasLanded } from "./engine-reload-guard.ts";
import { type PreparedMaterialization, prepareMaterialization } from "./materialization.ts";
import { OwnershipLedger } from "./ownership-ledger.ts";
import {
  applyMaterialization,
  deliverProviderKeys,
  type ProviderWriter,
  type ProviderWrites,
  type RemovalOptions,
  removeEverythingOwned,
} from "./provider-writes.ts";
import type { OrvikSession } from "./session.ts";
import { checkSession, isRefusal } from "./session-check.ts";
import { changeOrganisationSettings, type KnownSignOuts, readSignOuts } from "./sign-outs.ts";
import type { SyncRecord } from "./sync-record.ts";

export interface ProviderWorkNeeds {
  config: ServerConfig;
  env: EnvService;
  fetchImpl?: Transport;
  logger?: WarnErrorLogger;
  reloads: EngineReloadGuard;
  record: SyncRecord;
  signOuts: KnownSignOuts;
}

export type CloudProviderSyncRunResult =
  { status: "applied" | "noop" | "no_session" } | { status: "failed"; message: string };

export interface Pass {
  session: OrvikSession;
  reason: string | undefined;
  /** Ends the requests to the control plane. */
  signal: AbortSignal;
  /** False once the session has changed. The pass then ends without effect. */
  isCurrent: () => boolean;
}

interface Retry extends Pick<Pass, "isCurrent"> {
  hasSession: () => boolean;
}

export const NO_SESSION = { status: "no_session" } as const;

export class ProviderWork {
  readonly #needs: ProviderWorkNeeds;
  readonly #ledger: OwnershipLedger;
  readonly #writer: ProviderWriter;
  /** The session's digest in the pass that last began to write. */
  #writtenContext: string | null = null;

  constructor(needs: ProviderWorkNeeds) {
    const { config, env, fetchImpl, logger } = needs;
    this.#needs = needs;
    this.#ledger = new OwnershipLedger(config);
    this.#writer = { config, env, ledger: this.#ledger, fetchImpl, logger };
  }

  /** Whether the sync has written anything, as far as this process knows. */
  get hasWritten(): boolean {
    return !this.#ledger.isEmpty;
  }

  /** Removes the providers of another session, without waiting for an idle engine. */
  async makeRoomFor(session: OrvikSession): Promise<void> {
    const owner = this.#ledger.contextHash ?? this.#writtenContext;
    if (owner !== null && owner !== contextHashOf(session)) await this.#quarantine();
  }

  async pass({ session, reason, signal, isCurrent }: Pass): Promise<CloudProviderSyncRunResult> {
    const { logger, record, signOuts } = this.#needs;
    const fail = (message: string): CloudProviderSyncRunResult => {
      logger?.warn("cloud provider sync failed", { reason, message });
      return { status: "failed", message };
    };
    try {
      const prepared = await this.#prepare(session, signal, isCurrent);
      if (!prepared) return NO_SESSION;
      const contextHash = contextHashOf(session);
      // Remember the session before anything is written, so that a later one knows whose providers these are.
      this.#writtenContext = contextHash;
      const write = () => applyMaterialization(this.#writer, prepared, contextHash);
      const writes = await signOuts.unlessOutdated(write);
      if (!writes) return NO_SESSION;
      const { reloadDeferred, reloadError } = await this.#reloadAfter(writes);
      if (!isCurrent()) return NO_SESSION;

      const detail = record.detailOf(prepared, writes, reloadDeferred);
      record.written(prepared);
      if (reloadError !== undefined) {
        record.reloadFailed(reloadError, detail);
        return fail(reloadError);
      }
      return { status: record.applied(detail) };
    } catch (failure) {
      if (!isCurrent()) return NO_SESSION;
      const message = errorMessage(failure) || "cloud_provider_sync_failed";
      record.ran({ status: "failed", message });
      return fail(message);
    }
  }

  /**
   * Repeats everything that is pending: an unfinished sign-out, a reload, or the removal of a credential from the
   * engine.
   */
  async retry({ isCurrent, hasSession }: Retry): Promise<void> {
    const { config, reloads } = this.#needs;
    if (!isCurrent()) return;
    const { isUnfinished } = await readSignOuts(config);
    if (isUnfinished && !hasSession()) return this.signOut();
    if (!this.#hasWorkspace) return;
    if (reloads.pending) await this.#retryReload({ isCurrent, hasSession });
    else if ((await deliverProviderKeys(this.#writer)).removed.length > 0) reloads.oweLater();
    // Only try the removal again, as another reload would not help.
    if (await hasCredentialsLeft(config)) reloads.arm();
  }

  /** Removes everything. Failed steps are repeated later. */
  async signOut(): Promise<void> {
    try {
      await this.#removeEverything({ forSignOut: true });
    } catch (failure) {
      const message = errorMessage(failure) || "cloud_provider_sweep_failed";
      this.#needs.logger?.error("cloud provider sweep failed", { message });
      this.#needs.reloads.arm();
    }
    this.#forgetWritten();
  }

  /** Prepares the organisation's providers for writing. Returns undefined if the session has changed meanwhile. */
  async #prepare(
    session: OrvikSession,
    signal: AbortSignal,
    isCurrent: () => boolean,
  ): Promise<PreparedMaterialization | undefined> {
    if (!isCurrent()) return undefined;
    const { config, env, fetchImpl, signOuts } = this.#needs;
    const ledger = this.#ledger;
    const { isUnfinished } = await readSignOuts(config);
    const isSignedIn = await signOuts.unlessOutdated(async () => {
      await ledger.restore();
      return true;
    });
    if (!isSignedIn || !isCurrent()) return undefined;
    const isOwner = () => ledger.contextHash === contextHashOf(session);
    const isForeign = ledger.contextHash !== null && !isOwner();
    // Leave another session's providers alone if the cloud refuses this one: that of another server may still be good.
    const replacesOther = async () =>
      isForeign && ownsGateway(ledger) && !isRefusal(await checkSession(session, signal, fetchImpl));
    if (isUnfinished || (await replacesOther())) await this.#quarantine();
    if (!isCurrent()) return undefined;

    const [inventory, stored] = await Promise.all([
      fetchProviders({ session, signal, fetchImpl }),
      env.list(),
    ]);
    if (!isCurrent()) return undefined;
    if (!inventory.inferenceProviders && ownsGateway(ledger) && isOwner()) {
      // Keep the gateway's providers, as a missing list is not an empty one.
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
    const { reloads } = this.#needs;
    if (reloadNeeded) reloads.owe();
    if (!reloads.pending || !this.#hasWorkspace) return { reloadDeferred: false };
    try {
      const outcome = await reloads.land();
      if (outcome.action !== "skipped") return { reloadDeferred: !hasLanded(outcome) };
      return {
        reloadDeferred: false,
        reloadError: `cloud_provider_engine_reload_skipped: ${outcome.reason}`,
      };
    } catch (failure) {
      return { reloadDeferred: false, reloadError: reloadMessage(failure) };
    }
  }

  async #quarantine(): Promise<void> {
    await this.#removeEverything();
    this.#forgetWritten();
  }

  async #retryReload({ isCurrent, hasSession }: Retry): Promise<void> {
    const { logger, record, reloads } = this.#needs;
    const prepare = async () => {
      if (!isCurrent()) return false;
      // Deliver again, as an earlier delivery may have failed while the engine could not be reached.
      await deliverProviderKeys(this.#writer);
      return isCurrent();
    };
    try {
      if (hasLanded(await reloads.land({ prepare })) && hasSession()) record.reloadLanded();
    } catch (failure) {
      if (!hasSession()) return;
      const message = reloadMessage(failure);
      record.reloadFailed(message);
      logger?.warn("cloud provider engine reload retry failed", { message });
    }
  }

  async #removeEverything(options?: RemovalOptions): Promise<void> {
    const { config, reloads } = this.#needs;
    const remove = () => removeEverythingOwned(this.#writer, options);
    const { reloadNeeded } = await changeOrganisationSettings(config, remove);
    if (reloadNeeded) reloads.owe();
    if (reloads.pending && this.#hasWorkspace) await reloads.land({ force: true });
    if (await hasCredentialsLeft(config)) reloads.oweLater();
  }

  #forgetWritten(): void {
    this.#needs.record.reset();
    this.#ledger.forget();
    this.#writtenContext = null;
  }

  get #hasWorkspace(): boolean {
    return this.#needs.config.workspaces.length > 0;
  }
}

/** Returns the session's digest, which differs for another token as well. Only this digest is ever stored. */
function contextHashOf({ baseUrl, orgId, token }: OrvikSession): string {
  return hashToken([baseUrl, orgId, token].join("\0"));
}

function ownsGateway({ providerIds }: OwnershipLedger): boolean {
  return [...providerIds].some((id) => id.toLowerCase().startsWith("ipr_"));
}

function reloadMessage(failure: unknown): string {
  return errorMessage(failure) || "cloud_provider_engine_reload_failed";
}
