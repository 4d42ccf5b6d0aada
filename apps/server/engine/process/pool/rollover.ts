// Brings the engine onto the current configuration without ending a running turn.
//
// What is idle is rebuilt in place. For what is busy a second engine is started, which becomes the primary
// while the old one drains. There are never more than two, so a change that comes while one drains is parked
// and tried again. An outdated process is replaced in the same way, busy or not.
import { withDeadline } from "@tidewell/base/deadline.ts";
import { errorMessage } from "@tidewell/base/errors.ts";
import type { WorkspaceInfo } from "../../../platform/model/types.ts";
import { RefusedStartError } from "../startup.ts";
import type { Drains } from "./drain.ts";
import { computeEngineConfigFingerprint, computeProcessFingerprint } from "./fingerprint.ts";
import { promptedSince } from "./requests.ts";
import { switchToStandby } from "./standby.ts";
import {
  currentRecord,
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
/** For an old engine on which nothing runs: it is asked once more, and ended. */
const IDLE_EXIT_MS = 5000;

interface RolloverRequest {
  reason: string;
  /** One for each directory that is to read the new configuration; the latest request's comes last. */
  workspaces: WorkspaceInfo[];
  manual: boolean;
  awaitPostRefreshSync: boolean;
  forceStandby: boolean;
  triesRefused: boolean;
  /** It has been parked before, which is in the log already. */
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
  /** Came while another one was running; its callers wait for the run that carries it. */
  #next: { request: RolloverRequest; waiters: Waiter[] } | undefined;
  /** Could not be done yet. Its callers know, and nobody waits. */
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

  /** What was parked is tried now, or right after the run in flight. */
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
      // A failure goes to the waiters.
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

  /** The end of the spawn interval, or a slow beat: a directory that was busy may have gone idle. */
  #parkedRetryMs(): number {
    const untilSpawn = this.#pool.lastSpawnAt + minSpawnIntervalMs() - Date.now();
    return untilSpawn > 0 ? Math.min(untilSpawn, drainPollMs()) : drainPollMs();
  }

  /** One request from beginning to end. Starts over if the engines have changed meanwhile. */
  async #bringUpToDate(asked: RolloverRequest): Promise<RolloverOutcome> {
    const pool = this.#pool;
    const { signal } = pool.disposal;
    await pool.hooks.writeRuntimeConfigFile(pool.config).catch(() => {});
    const primary = primaryOf(pool);
    const processFingerprint = await computeProcessFingerprint(pool.template);
    const isAlone =
      !asked.triesRefused && primary?.successorRefused?.processFingerprint === processFingerprint;
    const request = isAlone ? inPlace(pool, asked) : asked;
    const outdated = !isAlone && primary !== undefined && (await isOutdated(pool, primary));
    if (outdated || request.forceStandby) await idleEngineGone(pool);
    const fingerprint = await computeEngineConfigFingerprint(pool.template);
    signal.throwIfAborted();
    if (primaryOf(pool) !== primary) return this.#bringUpToDate(request);

    const exempt = request.manual || request.forceStandby;
    const stale = request.workspaces
      .map((workspace) => currentRecord(pool, workspace))
      .filter((workspace) => exempt || !isCurrent(primary, workspace, fingerprint));
    if (stale.length === 0 && !outdated) return { action: "skipped", reason: "unchanged" };

    // While an outdated process has to wait for its replacement, it still takes up what it can.
    const isReplaced = request.forceStandby || (outdated && !isLeaving(pool));
    const busy = isReplaced ? stale : await this.#reloadIdle(request, stale, fingerprint);
    signal.throwIfAborted();
    const rest = { ...request, workspaces: busy.length === 0 && outdated ? request.workspaces : busy };
    const workspace = rest.workspaces.at(-1);
    if (!workspace) return { action: "reloaded_in_place" };

    if (isAlone) {
      return this.#park(rest, "Engine rollover waits for settings on which an engine starts.");
    }
    if (isLeaving(pool)) {
      // Without `forceStandby`: a caller that needs a new process asks again once the old engine has gone.
      const later = { ...rest, manual: exempt && busy.length > 0, forceStandby: false };
      return this.#park(later, "Engine rollover parked behind an active drain.");
    }
    const sinceLastSpawn = Date.now() - pool.lastSpawnAt;
    // It is negative when the clock was set back.
    if (!exempt && !outdated && sinceLastSpawn >= 0 && sinceLastSpawn < minSpawnIntervalMs()) {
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
    // A dead primary was replaced in the meantime, or no other process is to be had: decide again.
    if (!outcome) return this.#bringUpToDate({ ...rest, triesRefused: false });
    // The new process has read every change that was parked.
    this.#forgetParked();
    return outcome;
  }

  /** Rebuilds the directories where nothing runs; answers the others. */
  async #reloadIdle(
    { awaitPostRefreshSync }: RolloverRequest,
    workspaces: WorkspaceInfo[],
    fingerprint: string,
  ): Promise<WorkspaceInfo[]> {
    const { config, hooks, disposal } = this.#pool;
    const busy: WorkspaceInfo[] = [];
    for (const workspace of workspaces) {
      const primary = primaryOf(this.#pool);
      // A prompt that is on its way may reach the engine after the question.
      const since = Date.now();
      const isBusy = await hooks.engineBusy(config, workspace).catch(() => true);
      if (isBusy || (primary && promptedSince(primary, since).length > 0)) {
        busy.push(workspace);
        continue;
      }
      disposal.signal.throwIfAborted();
      await hooks.reloadInPlace(config, workspace, { awaitPostRefreshSync });
      if (primaryOf(this.#pool) === primary) {
        primary?.reloadedDirectories.set(directoryKey(workspace), fingerprint);
      }
      this.#settleParked(workspace);
      log(this.#pool, "info", "Engine reloaded in place (idle).");
    }
    return busy;
  }

  /** What was parked for a directory is done when the directory has been rebuilt since. */
  #settleParked(workspace: WorkspaceInfo): void {
    if (!this.#parked) return;
    const workspaces = this.#parked.workspaces.filter(
      (parked) => directoryKey(parked) !== directoryKey(workspace),
    );
    if (workspaces.length > 0) this.#parked = { ...this.#parked, workspaces };
    else this.#forgetParked();
  }
}

/** No process starts on the settings as they are: the one that serves goes on, and takes up what it can. */
function inPlace({ config }: PoolState, request: RolloverRequest): RolloverRequest {
  if (!request.forceStandby) return request;
  const workspaces = config.workspaces.filter(({ workspaceType }) => workspaceType !== "remote");
  return { ...request, workspaces, manual: true, forceStandby: false };
}

/** An old engine still has something to finish, or to answer. */
function isLeaving(pool: PoolState): boolean {
  return pool.generations.some(
    ({ status, closing, requests }) => status === "draining" || (closing && requests.size > 0),
  );
}

/** Changes often come in a row, such as a key and then its provider: the second one is not parked for a moment's sake. */
async function idleEngineGone({ generations, activeSessions, disposal }: PoolState): Promise<void> {
  const old = generations.find(({ status, closing }) => status === "draining" || closing);
  if (!old || activeSessions.get(old.id)?.size) return;
  const gone = () => old.handle.exited.then(() => old.closing);
  await withDeadline(IDLE_EXIT_MS, gone, { signal: disposal.signal }).catch(() => {});
}

/** A directory that was rebuilt counts by what it was rebuilt on, whatever the process started with. */
function isCurrent(
  primary: EngineGeneration | undefined,
  workspace: WorkspaceInfo,
  fingerprint: string,
): boolean {
  if (!primary) return false;
  return (primary.reloadedDirectories.get(directoryKey(workspace)) ?? primary.fingerprint) === fingerprint;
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

/** One request that does what both ask for; the later one gives its name. */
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
