// Tracks whether the engine needs a reload, and reloads it without interrupting a running turn. A needed reload stays
// pending until one has succeeded.

import { MAX_TIMER_MS } from "@tidewell/base/deadline.ts";
import { envNumber } from "@tidewell/base/env.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { type RolloverOutcome, rolloverOutcomeApplied } from "../../engine/process/pool/types.ts";

/** An engine that is started later reads everything by itself. */
export type ReloadOutcome = RolloverOutcome | { action: "no_engine" };

export type ProviderReloadReason = "cloud_provider_sync" | "managed_provider_reload";

export interface EngineReloadGuardOptions {
  reloadEngine: (reason: ProviderReloadReason) => Promise<RolloverOutcome>;
  /** Whether a reload has to wait; a failure counts as no. */
  engineBusy?: () => Promise<boolean>;
  /** Called once for each time that a retry was armed. */
  onRetry: () => void;
}

interface LandingOptions {
  /** Does not wait for an idle engine. */
  force?: boolean;
  reason?: ProviderReloadReason;
  /** The last thing before the reload; with `false` it does not take place. */
  prepare?: () => Promise<boolean>;
}

const DEFAULT_RETRY_MS = 15_000;

export class EngineReloadGuard {
  readonly #options: EngineReloadGuardOptions;
  readonly #retryMs = Math.min(envNumber("TIDEWELL_ENGINE_RELOAD_RETRY_MS", DEFAULT_RETRY_MS), MAX_TIMER_MS);
  /** The changes so far, and how many of them the engine had before it when it last read everything. */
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

  /** For a change that nobody brings to the engine now. */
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

  /** No retry until `resume`. */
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
      // If the engine is dead the reload fails and says so.
      return false;
    }
  }

  /** Reloads unless the engine is busy. A reload that did not take place, or failed, is tried again later. */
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
