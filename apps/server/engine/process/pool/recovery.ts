// Replaces a primary engine that has died or no longer answers. All requests report their results here. If three in a
// row reach no engine, or none is answered for long, the engine is asked for its health. It is replaced unless it is
// well.
import { errorMessage } from "@tidewell/base/errors.ts";
import type { RefusedSettings } from "@tidewell/types/refused-settings.ts";
import type { WorkspaceInfo } from "../../../platform/model/types.ts";
import { findManagedEngineWorkspace } from "../../../platform/model/workspace-records.ts";
import type { ManagedEngineHandle } from "../launcher.ts";
import { Silence } from "../silence.ts";
import { RefusedStartError } from "../startup.ts";
import { isEngineConnectionFailure } from "./connection-failure.ts";
import { isHealthy } from "./engine-calls.ts";
import { computeEngineConfigFingerprint } from "./fingerprint.ts";
import {
  clearTrust,
  closeEngine,
  closeGeneration,
  healthyOrDisposed,
  prepareGeneration,
  promote,
  refreshDetached,
  startGeneration,
} from "./processes.ts";
import {
  type EngineGeneration,
  log,
  PoolDisposedError,
  type PoolState,
  primaryOf,
  servingOf,
} from "./state.ts";
import { minSpawnIntervalMs } from "./tunables.ts";

const FAILURE_THRESHOLD = 3;

export class Recovery {
  readonly #pool: PoolState;
  readonly #silences = new WeakMap<EngineGeneration, Silence>();
  #failures = 0;
  #lastStartAt = Number.NEGATIVE_INFINITY;
  #running: Promise<void> | undefined;
  #retryTimer: NodeJS.Timeout | undefined;
  /** The settings on which the last replacement did not start. */
  refusedSettings: RefusedSettings | undefined;
  /** A failed replacement that would not exit. No other engine is started beside it. */
  #leftover: ManagedEngineHandle | undefined;

  constructor(pool: PoolState) {
    this.#pool = pool;
  }

  /**
   * Notes each request to an engine. An engine that hangs accepts all requests and fails none, so only missing answers
   * show it.
   */
  noteRequest(generation: EngineGeneration): void {
    const silence = this.#silences.get(generation) ?? this.#listen(generation);
    silence.noteRequest();
  }

  reportSuccess(baseUrl: string): void {
    const primary = primaryOf(this.#pool);
    const answering = servingOf(this.#pool).find((generation) => isAt(generation, baseUrl));
    if (!answering) return;
    if (answering === primary) this.#failures = 0;
    this.#silences.get(answering)?.noteAnswer();
  }

  reportFailure(baseUrl: string, error: unknown, workspace: WorkspaceInfo): void {
    if (!isAt(primaryOf(this.#pool), baseUrl) || !isEngineConnectionFailure(error)) return;
    this.#failures += 1;
    if (this.#failures < FAILURE_THRESHOLD || this.#untilNextStart() > 0) return;
    this.#failures = 0;
    this.#recover(workspace);
  }

  /** Ends the recovery. Returns the failure if a leftover process still would not exit. */
  async dispose(): Promise<Error | undefined> {
    clearTimeout(this.#retryTimer);
    await this.#running;
    return this.#leftover && closeEngine(this.#leftover);
  }

  #listen(generation: EngineGeneration): Silence {
    const silence = new Silence({
      isWell: (patienceMs) => isHealthy(this.#pool, generation.handle, patienceMs),
      onHung: () => this.#endHung(generation),
    });
    this.#silences.set(generation, silence);
    return silence;
  }

  #endHung(generation: EngineGeneration): void {
    if (generation === primaryOf(this.#pool)) {
      const workspace = findManagedEngineWorkspace(this.#pool.config.workspaces);
      if (workspace) this.#recover(workspace);
    } else {
      // Don't wait: code that waits for the engine's work notices the end of its process.
      void closeEngine(generation.handle);
    }
  }

  #now(): number {
    return this.#pool.hooks.now?.() ?? Date.now();
  }

  /**
   * Returns how long to wait before the next start. If the clock was set back, the result is 0. Otherwise the server
   * would have no engine until the clock has caught up.
   */
  #untilNextStart(): number {
    const sinceLastStart = this.#now() - this.#lastStartAt;
    return sinceLastStart < 0 ? 0 : minSpawnIntervalMs() - sinceLastStart;
  }

  #recover(workspace: WorkspaceInfo): void {
    if (this.#pool.disposal.signal.aborted) return;
    this.#running ??= this.#pool.replacement
      .run("primary", () => this.#replace(workspace))
      .catch((error: unknown) => this.#retryLater(error, workspace))
      .finally(() => {
        this.#running = undefined;
      });
  }

  async #replace(workspace: WorkspaceInfo): Promise<void> {
    const pool = this.#pool;
    const { signal } = pool.disposal;
    signal.throwIfAborted();
    const primary = primaryOf(pool);
    // Ask for the health again, as a rollover may have replaced the primary meanwhile.
    const isWell = primary !== undefined && (await this.#isWell(primary));
    signal.throwIfAborted();
    if (!isWell) {
      this.#lastStartAt = this.#now();
      await this.#closeLeftover();
      if (primary) await this.#closePrimary(primary);
      signal.throwIfAborted();
      const next = await this.#startReplacement();
      promote(pool, next);
      void refreshDetached(pool, workspace);
      void this.#deliverCredentials(next, workspace);
    }
    this.#failures = 0;
    this.refusedSettings = undefined;
    clearTimeout(this.#retryTimer);
    this.#retryTimer = undefined;
  }

  async #isWell({ handle }: EngineGeneration): Promise<boolean> {
    return handle.isAlive() && (await isHealthy(this.#pool, handle));
  }

  async #closeLeftover(): Promise<void> {
    if (this.#leftover && (await closeEngine(this.#leftover))) {
      throw new Error("Failed replacement remained alive after close");
    }
    this.#leftover = undefined;
  }

  /** Closes the primary. If it would not exit, it stays the primary, and no other engine is started beside it. */
  async #closePrimary(primary: EngineGeneration): Promise<void> {
    clearTrust(this.#pool, primary);
    const failure = await closeEngine(primary.handle);
    if (failure) throw failure;
    await closeGeneration(this.#pool, primary);
  }

  async #startReplacement(): Promise<EngineGeneration> {
    const pool = this.#pool;
    const next = await startGeneration(pool, await computeEngineConfigFingerprint(pool.template));
    try {
      await healthyOrDisposed(pool, next);
      return next;
    } catch (error) {
      if (await closeGeneration(pool, next)) this.#leftover = next.handle;
      throw error;
    }
  }

  async #deliverCredentials(generation: EngineGeneration, workspace: WorkspaceInfo): Promise<void> {
    try {
      await prepareGeneration(this.#pool, generation, workspace);
    } catch (error) {
      if (error instanceof PoolDisposedError) return;
      log(this.#pool, "error", "Provider credentials did not reach the replacement engine.", {
        "engine.generation_id": generation.id,
        "error.message": errorMessage(error),
      });
    }
  }

  #retryLater(error: unknown, workspace: WorkspaceInfo): void {
    if (this.#pool.disposal.signal.aborted) return;
    this.refusedSettings = error instanceof RefusedStartError ? error.refused : undefined;
    log(this.#pool, "error", "Managed engine recovery failed; retry scheduled.", {
      "engine.recovery.failure": errorMessage(error),
    });
    if (this.#retryTimer) return;
    const schedule = this.#pool.hooks.schedule ?? setTimeout;
    this.#retryTimer = schedule(
      () => {
        this.#retryTimer = undefined;
        this.#recover(workspace);
      },
      Math.max(1, this.#untilNextStart()),
    );
    this.#retryTimer.unref();
  }
}

function isAt(generation: EngineGeneration | undefined, baseUrl: string): boolean {
  const url = generation?.handle.url;
  if (url === baseUrl) return true;
  return url !== undefined && URL.canParse(baseUrl) && new URL(baseUrl).origin === new URL(url).origin;
}
