// Keeps the status of the provider sync: its last run, and the providers that were written or left out.
import { CLOUD_MODEL_CONFIG_VERSION } from "@tidewell/types";
import type {
  PreparedMaterialization,
  RefusedProviderValue,
  SkippedCloudProvider,
} from "./materialization.ts";
import type { ProviderWrites } from "./provider-writes.ts";

export interface MaterializedProviderStatus {
  cloudProviderId: string;
  /** The key in the engine's map of providers. */
  providerId: string;
  sourceProviderId: string;
  name: string;
  source: string | null;
  updatedAt: string | null;
  modelIds: string[];
  modelConfigVersion: number;
  /** The time in milliseconds since when this process has had the provider without a break. */
  importedAt: number;
}

export interface ProviderApplyDetail extends Omit<ProviderWrites, "reloadNeeded"> {
  fingerprintChanged: boolean;
  reloadDeferred: boolean;
}

export interface LastRun {
  at: string;
  status: "applied" | "noop" | "failed";
  message?: string;
  detail?: ProviderApplyDetail;
}

export interface CloudProviderSyncStatus {
  hasSession: boolean;
  lastRun: LastRun | null;
  providers: MaterializedProviderStatus[];
  reloadPending: boolean;
  skippedProviders: SkippedCloudProvider[];
  /** Values that the engine would refuse. Undefined if there are none. */
  refusedSettings?: RefusedProviderValue[];
}

export class SyncRecord {
  /** The digest of the providers that were last written; null when unknown. */
  #fingerprint: string | null = null;
  #lastRun: LastRun | null = null;
  /** True if the last run failed only because of the engine's reload. */
  #awaitsReload = false;
  #providers: MaterializedProviderStatus[] = [];
  #skipped: SkippedCloudProvider[] = [];
  #refused: RefusedProviderValue[] = [];
  readonly #importedAt = new Map<string, number>();

  snapshot(): Pick<
    CloudProviderSyncStatus,
    "lastRun" | "providers" | "skippedProviders" | "refusedSettings"
  > {
    return structuredClone({
      lastRun: this.#lastRun,
      providers: this.#providers,
      skippedProviders: this.#skipped,
      ...(this.#refused.length > 0 && { refusedSettings: this.#refused }),
    });
  }

  written({ fingerprint, providers, skipped, refused }: PreparedMaterialization): void {
    const known = new Set(providers.map(({ provider }) => provider.id));
    for (const id of this.#importedAt.keys()) if (!known.has(id)) this.#importedAt.delete(id);
    const now = Date.now();
    this.#providers = providers.map(({ provider, runtimeProviderId }) => {
      const importedAt = this.#importedAt.get(provider.id) ?? now;
      this.#importedAt.set(provider.id, importedAt);
      return {
        cloudProviderId: provider.id,
        providerId: runtimeProviderId,
        sourceProviderId: provider.providerId,
        name: provider.name,
        source: provider.source ?? null,
        updatedAt: provider.updatedAt ?? null,
        modelIds: provider.models.map(({ id }) => id).sort(),
        modelConfigVersion: CLOUD_MODEL_CONFIG_VERSION,
        importedAt,
      };
    });
    this.#skipped = skipped;
    this.#refused = refused;
    this.#fingerprint = fingerprint;
  }

  /** Describes a run. Call this before `written`, as it compares with the earlier providers. */
  detailOf(
    { fingerprint }: PreparedMaterialization,
    { reloadNeeded: _told, ...writes }: ProviderWrites,
    reloadDeferred: boolean,
  ): ProviderApplyDetail {
    return { fingerprintChanged: fingerprint !== this.#fingerprint, ...writes, reloadDeferred };
  }

  /** Notes a finished run. A delivery or a reload alone doesn't count as a change. */
  applied(detail: ProviderApplyDetail): "applied" | "noop" {
    const { reloadDeferred: _told, envUpserts, envDeletes, ...changes } = detail;
    const hasChanged = Object.values(changes).includes(true) || envUpserts + envDeletes > 0;
    const status = hasChanged ? "applied" : "noop";
    this.ran({ status, detail });
    return status;
  }

  ran(run: Omit<LastRun, "at">): void {
    this.#lastRun = { at: new Date().toISOString(), ...run };
    this.#awaitsReload = false;
  }

  /** Notes a failed reload, unless the last run failed for another reason, which must stay visible. */
  reloadFailed(message: string, detail?: ProviderApplyDetail): void {
    if (!detail && this.#lastRun?.status === "failed" && !this.#awaitsReload) return;
    this.ran({ status: "failed", message, detail });
    this.#awaitsReload = true;
  }

  reloadLanded(): void {
    if (this.#awaitsReload) this.ran({ status: "applied", message: "deferred engine reload landed" });
  }

  /** Clears the status for another session. The digest of the written providers is kept. */
  clear(): void {
    this.#lastRun = null;
    this.#awaitsReload = false;
    this.#providers = [];
    this.#skipped = [];
    this.#refused = [];
  }

  /** Clears everything after all providers were removed. */
  reset(): void {
    this.clear();
    this.#fingerprint = null;
    this.#importedAt.clear();
  }
}
