// Brings the engine onto the current configuration without ending a running turn.
//
// Idle folders are rebuilt in place. For busy ones a second engine is started, which becomes the primary while the old
// one drains. A further change that comes during the drain is parked and tried again later, as each engine takes much
// memory.
//
// Settings that a process reads only once can't wait, such as a new key: the old key may be refused by now. A process
// with outdated ones is replaced at once, even while a few older processes still drain. If too many drain already, only
// its idle folders are rebuilt.
import { errorMessage } from "@tidewell/base/errors.ts";
import type { WorkspaceInfo } from "../../../platform/model/types.ts";
import { RefusedStartError } from "../startup.ts";
import type { Drains } from "./drain.ts";
import { ParkedRollover } from "./parked-rollover.ts";
import { prepareGeneration } from "./processes.ts";
import { promptedSince } from "./requests.ts";
import { directoryKey, merge, type RolloverRequest, requestFor } from "./rollover-request.ts";
import { examine, isExemptFromLimits, type Situation, staleWorkspaces } from "./rollover-situation.ts";
import { switchToStandby } from "./standby.ts";
import { log, PoolDisposedError, type PoolState, primaryOf } from "./state.ts";
import { minSpawnIntervalMs } from "./tunables.ts";
import type { RolloverInput, RolloverOutcome } from "./types.ts";

const DISPOSED: RolloverOutcome = { action: "skipped", reason: "disposed" };
/** How many old engines may finish their work beside one that has to be replaced at once. */
export const MAX_DRAINING = 3;

interface Waiter {
  resolve(outcome: RolloverOutcome): void;
  reject(error: unknown): void;
}

export class Rollovers {
  readonly #pool: PoolState;
  readonly #drains: Drains;
  #running = false;
  /** The request that came during the current run. Its callers wait for the next run. */
  #next: { request: RolloverRequest; waiters: Waiter[] } | undefined;
  readonly #parked: ParkedRollover;
  /** True if the parked request is to be tried after the current run. */
  #parkedIsDue = false;

  constructor(pool: PoolState, drains: Drains) {
    this.#pool = pool;
    this.#drains = drains;
    this.#parked = new ParkedRollover(pool, () => this.retryParked());
  }

  async request(input: RolloverInput): Promise<RolloverOutcome> {
    if (this.#disposed) return DISPOSED;
    const request = requestFor(input);
    if (!this.#running) return this.#run(request, []);
    log(this.#pool, "info", "Engine rollover coalesced into the in-flight request.", {
      "engine.rollover.reason": request.reason,
    });
    return new Promise((resolve, reject) => {
      const { request: earlier, waiters = [] } = this.#next ?? {};
      this.#next = { request: merge(earlier, request), waiters: [...waiters, { resolve, reject }] };
    });
  }

  /** Tries the parked request now, or right after the current run. */
  retryParked(): void {
    this.#parkedIsDue = true;
    if (!this.#running) this.#continue();
  }

  dispose(): void {
    this.#parked.forget();
    for (const { resolve } of this.#next?.waiters ?? []) resolve(DISPOSED);
    this.#next = undefined;
  }

  get #disposed(): boolean {
    return this.#pool.disposal.signal.aborted;
  }

  async #run(request: RolloverRequest, waiters: Waiter[]): Promise<RolloverOutcome> {
    this.#running = true;
    try {
      const outcome = await this.#bringUpToDate(request);
      for (const { resolve } of waiters) resolve(outcome);
      return outcome;
    } catch (error) {
      const disposed = error instanceof PoolDisposedError;
      for (const { resolve, reject } of waiters) {
        if (disposed) resolve(DISPOSED);
        else reject(error);
      }
      if (disposed) return DISPOSED;
      throw error;
    } finally {
      this.#running = false;
      this.#continue();
    }
  }

  #continue(): void {
    if (this.#disposed) return;
    if (this.#next) {
      const { request, waiters } = this.#next;
      this.#next = undefined;
      // Ignore the failure here: the waiters get it.
      this.#run(request, waiters).catch(() => {});
      return;
    }
    const request = this.#parkedIsDue ? this.#parked.take() : undefined;
    this.#parkedIsDue = false;
    if (!request) return;
    this.#run(request, []).catch((error: unknown) =>
      log(this.#pool, "error", "Parked engine rollover failed.", {
        "engine.rollover.reason": request.reason,
        "engine.rollover.failure": errorMessage(error),
      }),
    );
  }

  /** Does one request from beginning to end. Starts over if the engines have changed meanwhile. */
  async #bringUpToDate(asked: RolloverRequest): Promise<RolloverOutcome> {
    const pool = this.#pool;
    const situation = await examine(pool, asked);
    const { request, primary, needsNewProcess, isUrgent, settings } = situation;
    if (primaryOf(pool) !== primary) return this.#bringUpToDate(request);

    const isFull = countLeaving(pool) >= (isUrgent ? MAX_DRAINING : 1);
    const stale = staleWorkspaces(pool, situation, isFull);
    const [first] = stale;
    if (!first && !needsNewProcess) return { action: "skipped", reason: "unchanged" };

    if (isUrgent && isFull && primary && first && primary.preparedFor !== settings) {
      await prepareGeneration(pool, primary, first);
      primary.preparedFor = settings;
    }
    const busy = isUrgent && !isFull ? stale : await this.#reloadIdle(request, stale, settings);
    pool.disposal.signal.throwIfAborted();
    const rest = { ...request, workspaces: busy.length === 0 && isUrgent ? request.workspaces : busy };
    const workspace = rest.workspaces.at(-1);
    if (!workspace) return { action: "reloaded_in_place" };
    if (this.#parkIfHeldUp(rest, situation, isFull, busy.length > 0)) return { action: "coalesced" };
    return this.#startNewProcess(rest, workspace, situation);
  }

  /** Parks the request if no further process can be started now. Returns false if one can. */
  #parkIfHeldUp(
    rest: RolloverRequest,
    { needsNewProcess, cannotBeReplaced }: Situation,
    isFull: boolean,
    isBusy: boolean,
  ): boolean {
    const isExempt = isExemptFromLimits(rest);
    if (cannotBeReplaced) {
      this.#parked.park(rest, "Engine rollover waits for settings on which an engine starts.");
      return true;
    }
    if (isFull) {
      // Park it without `forceStandby`. A caller that needs a new process asks again once an old engine is gone.
      const later = { ...rest, manual: isExempt && isBusy, forceStandby: false };
      this.#parked.park(later, "Engine rollover parked behind an active drain.");
      return true;
    }
    const sinceLastSpawn = Date.now() - this.#pool.lastSpawnAt;
    // The time is negative when the clock was set back.
    const isSoon = sinceLastSpawn >= 0 && sinceLastSpawn < minSpawnIntervalMs();
    if (isExempt || needsNewProcess || !isSoon) return false;
    this.#parked.park(rest, "Engine rollover throttled by the minimum spawn interval.", {
      "engine.rollover.reason": rest.reason,
      "engine.rollover.since_last_spawn_ms": sinceLastSpawn,
    });
    return true;
  }

  /** Has a new process take over, or decides again if that can't be done. */
  async #startNewProcess(
    rest: RolloverRequest,
    workspace: WorkspaceInfo,
    { primary, fingerprint, processFingerprint }: Situation,
  ): Promise<RolloverOutcome> {
    const change = { reason: rest.reason, workspace, fingerprint, previous: primary };
    const outcome = await switchToStandby(this.#pool, this.#drains, change).catch((error: unknown) => {
      const refused = error instanceof RefusedStartError ? error.refused : undefined;
      if (primary) primary.successorRefused = refused && { refused, processFingerprint };
      if (!primary || !refused) throw error;
    });
    // Decide again: a dead primary was replaced meanwhile, or no other process can be started.
    if (!outcome) return this.#bringUpToDate({ ...rest, triesRefused: false });
    // Forget the parked request, as the new process has read every change.
    this.#parked.forget();
    return outcome;
  }

  /** Rebuilds the folders where nothing runs, and returns the workspaces of the others. */
  async #reloadIdle(
    { awaitPostRefreshSync, workspaces: asked }: RolloverRequest,
    workspaces: WorkspaceInfo[],
    settings: string,
  ): Promise<WorkspaceInfo[]> {
    const { config, hooks, disposal } = this.#pool;
    const busy: WorkspaceInfo[] = [];
    for (const workspace of workspaces) {
      const primary = primaryOf(this.#pool);
      // Count prompts that were sent during the question, as they may reach the engine after it.
      const since = Date.now();
      const isBusy = await hooks.engineBusy(config, workspace).catch(() => true);
      if (isBusy || (primary && promptedSince(primary, since).length > 0)) {
        busy.push(workspace);
        continue;
      }
      disposal.signal.throwIfAborted();
      try {
        await hooks.reloadInPlace(config, workspace, { awaitPostRefreshSync });
      } catch (error) {
        // Go on if nobody has asked for this folder. Its drive may not be plugged in.
        if (asked.some(({ id }) => id === workspace.id)) throw error;
        continue;
      }
      if (primaryOf(this.#pool) === primary) {
        primary?.reloadedDirectories.set(directoryKey(workspace), settings);
      }
      this.#parked.settle(workspace);
      log(this.#pool, "info", "Engine reloaded in place (idle).");
    }
    return busy;
  }
}

/** Counts the old engines that still have running sessions or unanswered requests. */
function countLeaving(pool: PoolState): number {
  return pool.generations.filter(
    ({ status, closing, requests }) => status === "draining" || (closing && requests.size > 0),
  ).length;
}
