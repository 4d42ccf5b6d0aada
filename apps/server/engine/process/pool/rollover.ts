// Brings the engine onto the current configuration without ending a running turn.
//
// Idle folders are rebuilt in place. For busy ones a second engine is started, which becomes the primary while the old
// one drains. A further change that comes during the drain is parked and tried again later, as each engine takes much
// memory.
//
// Settings that a process reads only once can't wait, such as a new key: the old key may be refused by now. A process
// with outdated ones is replaced at once, even while a few older processes still drain. If too many drain already, only
// its idle folders are rebuilt.
import { withDeadline } from "@tidewell/base/deadline.ts";
import { errorMessage } from "@tidewell/base/errors.ts";
import { resolveOpencodeDirectory } from "../../../platform/model/engine-directory.ts";
import type { WorkspaceInfo } from "../../../platform/model/types.ts";
import { hasInstance } from "../../calls/instances.ts";
import { RefusedStartError } from "../startup.ts";
import type { Drains } from "./drain.ts";
import { computeEngineConfigFingerprint, computeProcessFingerprint } from "./fingerprint.ts";
import { prepareGeneration } from "./processes.ts";
import { promptedSince } from "./requests.ts";
import { switchToStandby } from "./standby.ts";
import {
  type EngineGeneration,
  isOutdated,
  log,
  PoolDisposedError,
  type PoolState,
  primaryOf,
} from "./state.ts";
import { drainPollMs, minSpawnIntervalMs } from "./tunables.ts";
import type { RolloverInput, RolloverOutcome } from "./types.ts";

const DISPOSED: RolloverOutcome = { action: "skipped", reason: "disposed" };
const PARKED: RolloverOutcome = { action: "coalesced" };
/** How many old engines may finish their work beside one that has to be replaced at once. */
export const MAX_DRAINING = 3;
/** How long to wait for an old engine without running sessions, which is asked once more and then ended. */
const IDLE_EXIT_MS = 5000;

interface RolloverRequest {
  reason: string;
  /** The workspaces whose folders should read the new configuration. That of the latest request comes last. */
  workspaces: WorkspaceInfo[];
  manual: boolean;
  awaitPostRefreshSync: boolean;
  forceStandby: boolean;
  triesRefused: boolean;
  /** True if the request was parked before, and the log says so already. */
  parked?: boolean;
}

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
  /** The request that could not be done yet. Its callers know that, and no longer wait. */
  #parked: RolloverRequest | undefined;
  #parkedTimer: NodeJS.Timeout | undefined;
  #parkedIsDue = false;

  constructor(pool: PoolState, drains: Drains) {
    this.#pool = pool;
    this.#drains = drains;
  }

  async request(input: RolloverInput): Promise<RolloverOutcome> {
    if (this.#disposed) return DISPOSED;
    const request = normalise(input);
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
    this.#forgetParked();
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
    const parked = this.#parkedIsDue ? this.#parked : undefined;
    this.#parkedIsDue = false;
    if (!parked) return;
    this.#forgetParked();
    const known = new Set(this.#pool.config.workspaces.map(({ id }) => id));
    const request = { ...parked, workspaces: parked.workspaces.filter(({ id }) => known.has(id)) };
    if (request.workspaces.length === 0) return;
    this.#run(request, []).catch((error: unknown) =>
      log(this.#pool, "error", "Parked engine rollover failed.", {
        "engine.rollover.reason": request.reason,
        "engine.rollover.failure": errorMessage(error),
      }),
    );
  }

  #park(request: RolloverRequest, message: string, attributes?: Record<string, unknown>): RolloverOutcome {
    if (!request.parked) log(this.#pool, "info", message, attributes);
    this.#parked = { ...merge(this.#parked, request), parked: true };
    this.#parkedTimer ??= setTimeout(() => {
      this.#parkedTimer = undefined;
      this.retryParked();
    }, this.#parkedRetryMs()).unref();
    return PARKED;
  }

  #forgetParked(): void {
    clearTimeout(this.#parkedTimer);
    this.#parkedTimer = undefined;
    this.#parked = undefined;
  }

  /**
   * Returns when to try the parked request again: at the end of the spawn interval, or after a slow beat, as a busy
   * folder may have gone idle.
   */
  #parkedRetryMs(): number {
    const untilSpawn = this.#pool.lastSpawnAt + minSpawnIntervalMs() - Date.now();
    return untilSpawn > 0 ? Math.min(untilSpawn, drainPollMs()) : drainPollMs();
  }

  /** Does one request from beginning to end. Starts over if the engines have changed meanwhile. */
  async #bringUpToDate(asked: RolloverRequest): Promise<RolloverOutcome> {
    const pool = this.#pool;
    const { signal } = pool.disposal;
    await pool.hooks.writeRuntimeConfigFile(pool.config).catch(() => {});
    const primary = primaryOf(pool);
    const processFingerprint = await computeProcessFingerprint(pool.template);
    // With the same settings, the last attempt to replace this process has failed.
    const cannotBeReplaced =
      !asked.triesRefused && primary?.successorRefused?.processFingerprint === processFingerprint;
    const request = cannotBeReplaced ? inPlace(pool, asked) : asked;
    if (primary && request.manual && (await hasOldCode(pool, primary, request))) primary.outdated = true;
    const outdated = !cannotBeReplaced && primary !== undefined && (await isOutdated(pool, primary));
    const isUrgent = outdated || request.forceStandby;
    if (isUrgent) await idleEngineGone(pool);
    const fingerprint = await computeEngineConfigFingerprint(pool.template);
    signal.throwIfAborted();
    if (primaryOf(pool) !== primary) return this.#bringUpToDate(request);

    const settings = digestOf({ fingerprint, processFingerprint });
    const isExempt = request.manual || request.forceStandby;
    const isFull = countLeaving(pool) >= (isUrgent ? MAX_DRAINING : 1);
    // If the process can't be replaced yet, reload all idle folders that it has loaded, once. They then read at least
    // some of the changes, new keys among them.
    const isHeldUp = isUrgent && isFull && primary !== undefined;
    const isLeftOver = (one: WorkspaceInfo) =>
      isHeldUp &&
      hasInstance(primary.handle.url, resolveOpencodeDirectory(one)) &&
      !isCurrent(primary, one, settings);
    const others = localWorkspaces(pool).filter(isLeftOver);
    const stale = merge({ ...request, workspaces: others }, request).workspaces.filter(
      (workspace) => isExempt || !isCurrent(primary, workspace, settings),
    );
    const [first] = stale;
    if (!first && !outdated) return { action: "skipped", reason: "unchanged" };

    if (isHeldUp && first && primary.preparedFor !== settings) {
      await prepareGeneration(pool, primary, first);
      primary.preparedFor = settings;
    }
    const busy = isUrgent && !isFull ? stale : await this.#reloadIdle(request, stale, settings);
    signal.throwIfAborted();
    const rest = { ...request, workspaces: busy.length === 0 && isUrgent ? request.workspaces : busy };
    const workspace = rest.workspaces.at(-1);
    if (!workspace) return { action: "reloaded_in_place" };

    if (cannotBeReplaced) {
      return this.#park(rest, "Engine rollover waits for settings on which an engine starts.");
    }
    if (isFull) {
      // Park it without `forceStandby`. A caller that needs a new process asks again once an old engine is gone.
      const later = { ...rest, manual: isExempt && busy.length > 0, forceStandby: false };
      return this.#park(later, "Engine rollover parked behind an active drain.");
    }
    const sinceLastSpawn = Date.now() - pool.lastSpawnAt;
    // The time is negative when the clock was set back.
    if (!isExempt && !outdated && sinceLastSpawn >= 0 && sinceLastSpawn < minSpawnIntervalMs()) {
      return this.#park(rest, "Engine rollover throttled by the minimum spawn interval.", {
        "engine.rollover.reason": request.reason,
        "engine.rollover.since_last_spawn_ms": sinceLastSpawn,
      });
    }
    const change = { reason: request.reason, workspace, fingerprint, previous: primary };
    const outcome = await switchToStandby(pool, this.#drains, change).catch((error: unknown) => {
      const refused = error instanceof RefusedStartError ? error.refused : undefined;
      if (primary) primary.successorRefused = refused && { refused, processFingerprint };
      if (!primary || !refused) throw error;
    });
    // Decide again: a dead primary was replaced meanwhile, or no other process can be started.
    if (!outcome) return this.#bringUpToDate({ ...rest, triesRefused: false });
    // Forget the parked request, as the new process has read every change.
    this.#forgetParked();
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
      this.#settleParked(workspace);
      log(this.#pool, "info", "Engine reloaded in place (idle).");
    }
    return busy;
  }

  /** Removes a rebuilt folder from the parked request. */
  #settleParked(workspace: WorkspaceInfo): void {
    if (!this.#parked) return;
    const workspaces = this.#parked.workspaces.filter(
      (parked) => directoryKey(parked) !== directoryKey(workspace),
    );
    if (workspaces.length > 0) this.#parked = { ...this.#parked, workspaces };
    else this.#forgetParked();
  }
}

/**
 * Changes a request if no process starts with the present settings. The primary then stays, and reads as many changes
 * as it can.
 */
function inPlace(pool: PoolState, request: RolloverRequest): RolloverRequest {
  if (!request.forceStandby) return request;
  return { ...request, workspaces: localWorkspaces(pool), manual: true, forceStandby: false };
}

function localWorkspaces({ config }: PoolState): WorkspaceInfo[] {
  return config.workspaces.filter(({ workspaceType }) => workspaceType !== "remote");
}

/** Whether the process may have loaded code of these folders that has changed since. It never loads a file again. */
async function hasOldCode(
  { template }: PoolState,
  { spawnedAt }: EngineGeneration,
  { workspaces }: RolloverRequest,
): Promise<boolean> {
  const folders = workspaces.map(({ path }) => path);
  return (await template.hasNewCode?.(folders, spawnedAt)) ?? false;
}

/** Counts the old engines that still have running sessions or unanswered requests. */
function countLeaving(pool: PoolState): number {
  return pool.generations.filter(
    ({ status, closing, requests }) => status === "draining" || (closing && requests.size > 0),
  ).length;
}

/**
 * Waits for old engines without running sessions to end. Changes often come in a row, such as a key and then its
 * provider. Without this short wait, the second one would be parked.
 */
async function idleEngineGone({ generations, activeSessions, disposal }: PoolState): Promise<void> {
  const idle = generations.filter(
    ({ id, status, closing }) => (status === "draining" || closing) && !activeSessions.get(id)?.size,
  );
  const gone = () => Promise.all(idle.map((old) => old.handle.exited.then(() => old.closing)));
  await withDeadline(IDLE_EXIT_MS, gone, { signal: disposal.signal }).catch(() => {});
}

/**
 * Whether a folder has the current settings. A rebuilt folder counts by the settings of that moment, not by those of the
 * process's start.
 */
function isCurrent(
  primary: EngineGeneration | undefined,
  workspace: WorkspaceInfo,
  settings: string,
): boolean {
  if (!primary) return false;
  return (primary.reloadedDirectories.get(directoryKey(workspace)) ?? digestOf(primary)) === settings;
}

function digestOf({
  fingerprint,
  processFingerprint,
}: Pick<EngineGeneration, "fingerprint" | "processFingerprint">): string {
  return `${fingerprint} ${processFingerprint}`;
}

function normalise(input: RolloverInput): RolloverRequest {
  return {
    reason: input.reason,
    workspaces: [input.workspace],
    manual: input.manual === true,
    awaitPostRefreshSync: input.awaitPostRefreshSync !== false,
    forceStandby: input.forceStandby === true,
    triesRefused: input.triesRefused === true,
  };
}

/** Merges two requests into one that does the work of both. The later one gives the reason. */
function merge(earlier: RolloverRequest | undefined, later: RolloverRequest): RolloverRequest {
  if (!earlier) return later;
  const known = new Set(later.workspaces.map(directoryKey));
  return {
    reason: later.reason,
    workspaces: [
      ...earlier.workspaces.filter((workspace) => !known.has(directoryKey(workspace))),
      ...later.workspaces,
    ],
    manual: earlier.manual || later.manual,
    awaitPostRefreshSync: earlier.awaitPostRefreshSync || later.awaitPostRefreshSync,
    forceStandby: earlier.forceStandby || later.forceStandby,
    triesRefused: earlier.triesRefused || later.triesRefused,
  };
}

function directoryKey(workspace: WorkspaceInfo): string {
  return workspace.directory?.trim() || workspace.path;
}
