// Replaces an outdated primary without a further request. It notices every change of the user's global file, tries
// again after a failure, and delays new turns that would begin with the old settings.
import { withDeadline } from "@tidewell/base/deadline.ts";
import { findManagedEngineWorkspace } from "../../../platform/model/workspace-records.ts";
import { onFileChange } from "../../../platform/store/file-changes.ts";
import { readSessionActivity } from "./engine-calls.ts";
import { computeProcessFingerprint } from "./fingerprint.ts";
import type { Rollovers } from "./rollover.ts";
import { drainingOf, isOutdated, type PoolState, primaryOf } from "./state.ts";

/** Changes within this time share one new process. */
const SOON_MS = 1000;
const FIRST_RETRY_MS = 15_000;
/**
 * The longest pause between attempts. An engine doesn't start with a global file that it refuses, and such a file may
 * stay for days.
 */
const LAST_RETRY_MS = 900_000;
/** Less than thirty seconds, after which clients give up a prompt. */
const TURN_WAIT_MS = 20_000;

export class Renewal {
  readonly #pool: PoolState;
  readonly #rollovers: Rollovers;
  #stopFollowing: (() => Promise<void>) | undefined;
  #timer: NodeJS.Timeout | undefined;
  /** The reason of a renewal that is about to begin. */
  #due: string | undefined;
  #underWay: Promise<boolean> | undefined;
  #retryMs = FIRST_RETRY_MS;
  /** The digest of the settings with which the last process could not be started. */
  #failedOn: string | undefined;

  constructor(pool: PoolState, rollovers: Rollovers) {
    this.#pool = pool;
    this.#rollovers = rollovers;
  }

  start(): void {
    const { globalFiles } = this.#pool.template;
    // Skip settings that were tried already, as one change is reported several times.
    const look = async () => void this.renew("global_file", { unlessTried: true });
    if (globalFiles) this.#stopFollowing = onFileChange(globalFiles, look);
  }

  dispose(): void {
    clearTimeout(this.#timer);
    void this.#stopFollowing?.();
  }

  /**
   * Whether the primary has read the current settings. Without a primary the result is false, as nobody knows what the
   * next one will have read.
   */
  async isCurrent(): Promise<boolean> {
    const primary = primaryOf(this.#pool);
    return primary !== undefined && !(await isOutdated(this.#pool, primary).catch(() => true));
  }

  /** Whether a folder's running turns use the current settings as well, and messages that join these turns. */
  async isCurrentIn(directory: string | null): Promise<boolean> {
    if (!(await this.isCurrent())) return false;
    for (const old of drainingOf(this.#pool)) {
      if (!(await isOutdated(this.#pool, old).catch(() => true))) continue;
      const { sessionIds, complete } = await readSessionActivity(this.#pool, old, [directory]);
      if (!complete || sessionIds.length > 0) return false;
    }
    return true;
  }

  /**
   * Replaces the primary if it is outdated. Never throws. Returns false when the primary is still outdated afterwards.
   */
  renew(reason: string, { unlessTried = false } = {}): Promise<boolean> {
    clearTimeout(this.#timer);
    this.#due = undefined;
    // Wait for the renewal before, which may have read the settings before this change.
    const run = Promise.resolve(this.#underWay).then(() => this.#replace(reason, unlessTried));
    this.#underWay = run;
    void run.then((isDone) => {
      if (this.#underWay !== run) return;
      this.#underWay = undefined;
      if (isDone) this.#retryMs = FIRST_RETRY_MS;
      if (isDone || this.#due) return;
      this.#renewIn(this.#retryMs, reason);
      if (!unlessTried) this.#retryMs = Math.min(2 * this.#retryMs, LAST_RETRY_MS);
    });
    return run;
  }

  renewSoon(reason: string): void {
    this.#due = reason;
    this.#renewIn(SOON_MS, reason);
  }

  async beforeTurn(): Promise<void> {
    const run = this.#due ? this.renew(this.#due) : this.#underWay;
    if (!run && !primaryOf(this.#pool)?.outdated) return;
    // Wait for any replacement: a reload, such as a delayed one, also starts a new process.
    const replaced = () => run ?? this.#pool.replacement.settled("primary");
    await withDeadline<unknown>(TURN_WAIT_MS, replaced).catch(() => {});
  }

  async #replace(reason: string, unlessTried: boolean): Promise<boolean> {
    if (await this.isCurrent()) return true;
    const workspace = findManagedEngineWorkspace(this.#pool.config.workspaces);
    const settings = await computeProcessFingerprint(this.#pool.template).catch(() => "");
    if (!workspace || (unlessTried && settings === this.#failedOn)) return false;
    this.#failedOn = undefined;
    const request = { reason, workspace, awaitPostRefreshSync: false, triesRefused: true };
    const hasFailed = await this.#rollovers.request(request).then(
      () => primaryOf(this.#pool)?.successorRefused?.processFingerprint === settings,
      () => true,
    );
    if (hasFailed) this.#failedOn = settings;
    return this.isCurrent();
  }

  #renewIn(ms: number, reason: string): void {
    clearTimeout(this.#timer);
    if (!this.#pool.disposal.signal.aborted) this.#timer = setTimeout(() => this.renew(reason), ms).unref();
  }
}
