// Keeps the rollover that can't be done yet, and has it tried again later. Its callers know that, and no longer wait.
import type { LogAttributes } from "../../../platform/log/redaction.ts";
import type { WorkspaceInfo } from "../../../platform/model/types.ts";
import { directoryKey, merge, type RolloverRequest } from "./rollover-request.ts";
import { log, type PoolState } from "./state.ts";
import { drainPollMs, minSpawnIntervalMs } from "./tunables.ts";

export class ParkedRollover {
  readonly #pool: PoolState;
  readonly #onDue: () => void;
  #request: RolloverRequest | undefined;
  #timer: NodeJS.Timeout | undefined;

  constructor(pool: PoolState, onDue: () => void) {
    this.#pool = pool;
    this.#onDue = onDue;
  }

  park(request: RolloverRequest, message: string, attributes?: LogAttributes): void {
    if (!request.parked) log(this.#pool, "info", message, attributes);
    this.#request = { ...merge(this.#request, request), parked: true };
    this.#timer ??= setTimeout(() => {
      this.#timer = undefined;
      this.#onDue();
    }, this.#retryMs()).unref();
  }

  /** Returns the request, and forgets it. Leaves out workspaces that were removed since. */
  take(): RolloverRequest | undefined {
    const parked = this.#request;
    if (!parked) return undefined;
    this.forget();
    const known = new Set(this.#pool.config.workspaces.map(({ id }) => id));
    const workspaces = parked.workspaces.filter(({ id }) => known.has(id));
    return workspaces.length > 0 ? { ...parked, workspaces } : undefined;
  }

  /** Takes a folder out of the request that was rebuilt in the meantime. */
  settle(workspace: WorkspaceInfo): void {
    if (!this.#request) return;
    const workspaces = this.#request.workspaces.filter(
      (parked) => directoryKey(parked) !== directoryKey(workspace),
    );
    if (workspaces.length > 0) this.#request = { ...this.#request, workspaces };
    else this.forget();
  }

  forget(): void {
    clearTimeout(this.#timer);
    this.#timer = undefined;
    this.#request = undefined;
  }

  /**
   * Returns when to try the request again: at the end of the spawn interval, or after a slow beat, as a busy folder may
   * have gone idle.
   */
  #retryMs(): number {
    const untilSpawn = this.#pool.lastSpawnAt + minSpawnIntervalMs() - Date.now();
    return untilSpawn > 0 ? Math.min(untilSpawn, drainPollMs()) : drainPollMs();
  }
}
