// Tracks whether the engine needs a reload, and reloads it without interrupting a running turn. A needed reload stays
// pending until one has succeeded.

import { MAX_TIMER_MS } from "@tidewell/base/deadline.ts";
import { envNumber } from "@tidewell/base/env.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { type RolloverOutcome, rolloverOutcomeApplied } from "../../engine/process/pool/types.ts";

/** The result of a reload. Without an engine none is needed, as one that starts later reads everything. */
export type ReloadOutcome = RolloverOutcome | { action: "no_engine" };

export type ProviderReloadReason = "cloud_provider_sync" | "managed_provider_reload";

export interface EngineReloadGuardOptions {
  reloadEngine: (reason: ProviderReloadReason) => Promise<RolloverOutcome>;
  /** Whether a reload has to wait. A failure counts as no. */
  engineBusy?: () => Promise<boolean>;
  /** Called once for each planned retry. */
  onRetry: () => void;
}

interface LandingOptions {
  /** True to reload even a busy engine. */
  force?: boolean;
  reason?: ProviderReloadReason;
  /** Called right before the reload. If it returns false, there is no reload. */
  prepare?: () => Promise<boolean>;
}

const DEFAULT_RETRY_MS = 15_000;

export class EngineReloadGuard {
  readonly #options: EngineReloadGuardOptions;
  readonly #retryMs = Math.min(envNumber("TIDEWELL_ENGINE_RELOAD_RETRY_MS", DEFAULT_RETRY_MS), MAX_TIMER_MS);
  /** `#changes` counts all changes. `#read` is the count that was reached when the engine last read everything. */
  #changes = 0;
  #read = 0;
  #retry: NodeJS.Timeout | undefined;
  #paused = false;

  constructor(options: EngineReloadGuardOptions) {
    this.#options = options;
  }

  get pending(): boolean {
    return this.#changes > this.#read;
  }

  owe(): void {
    this.#changes += 1;
  }

  /** Notes a change that is delivered to the engine later. */
  oweLater(): void {
    this.owe();
    this.arm();
  }

  arm(): void {
    if (this.#paused || this.#retry) return;
    this.#retry = setTimeout(() => {
      this.#retry = undefined;
      this.#options.onRetry();
    }, this.#retryMs).unref();
  }

  disarm(): void {
    clearTimeout(this.#retry);
    this.#retry = undefined;
  }

  /** Stops all retries until `resume`. */
  pause(): void {
    this.#paused = true;
    this.disarm();
  }

  resume(): void {
    this.#paused = false;
  }

  async isBusy(): Promise<boolean> {
    try {
      return (await this.#options.engineBusy?.()) ?? false;
    } catch {
      // Go on with the reload. If the engine is dead, the reload fails and reports that.
      return false;
    }
  }

  /** Reloads the engine, unless it is busy. A missing or failed reload is repeated later. */
  async land({ force = false, reason, prepare }: LandingOptions = {}): Promise<ReloadOutcome> {
    try {
      const isLater = !force && (await this.isBusy());
      if (isLater || (prepare && !(await prepare()))) return { action: "coalesced" };
      return await this.#reload(reason);
    } finally {
      if (this.pending) this.arm();
    }
  }

  async #reload(reason: ProviderReloadReason = "cloud_provider_sync"): Promise<ReloadOutcome> {
    const changes = this.#changes;
    const outcome = await this.#options.reloadEngine(reason).catch(ifNoEngine);
    if (hasLanded(outcome)) this.#read = Math.max(this.#read, changes);
    return outcome;
  }
}

export function hasLanded(outcome: ReloadOutcome): boolean {
  return outcome.action === "no_engine" || rolloverOutcomeApplied(outcome);
}

function ifNoEngine(error: unknown): ReloadOutcome {
  if (error instanceof ApiError && error.code === "opencode_unconfigured") return { action: "no_engine" };
  throw error;
}
