// Starts a second engine on the current configuration, and makes it the primary once it is ready to serve. The live
// engine serves until then, and continues to do so if anything fails.
import { errorMessage } from "@tidewell/base/errors.ts";
import type { WorkspaceInfo } from "../../../platform/model/types.ts";
import type { Drains } from "./drain.ts";
import { readPendingRequests, readSessionActivity } from "./engine-calls.ts";
import {
  closeGeneration,
  type Demotion,
  healthyOrDisposed,
  prepareGeneration,
  promote,
  refreshDetached,
  startGeneration,
} from "./processes.ts";
import { type EngineGeneration, log, PoolDisposedError, type PoolState, primaryOf } from "./state.ts";
import type { RolloverOutcome } from "./types.ts";

interface ConfigurationChange {
  reason: string;
  workspace: WorkspaceInfo;
  fingerprint: string;
  /** The primary at the time of the decision. It drains after the switch. */
  previous: EngineGeneration | undefined;
}

/** Switches to a new engine. Returns undefined if the engines have changed since the decision. */
export function switchToStandby(
  pool: PoolState,
  drains: Drains,
  change: ConfigurationChange,
): Promise<RolloverOutcome | undefined> {
  return pool.replacement.run("primary", async () => {
    pool.disposal.signal.throwIfAborted();
    if (primaryOf(pool) !== change.previous) return undefined;
    log(pool, "info", "Engine rollover requested.", { "engine.rollover.reason": change.reason });
    // Note the time before the start, so that a failed start counts as well.
    pool.lastSpawnAt = Date.now();
    const next = await step(pool, change, "Engine rollover standby failed to start", () =>
      startGeneration(pool, change.fingerprint),
    );
    const demotion = await makeReady(pool, change, next);
    promote(pool, next, demotion);
    if (demotion) drains.start(demotion.previous);
    void refreshDetached(pool, change.workspace);
    const drainingSessions = (demotion && pool.activeSessions.get(demotion.previous.id)?.size) ?? 0;
    log(pool, "info", "Engine rollover flipped to the new generation.", {
      "engine.rollover.reason": change.reason,
      "engine.rollover.pid": next.handle.pid,
      "engine.rollover.draining_sessions": drainingSessions,
    });
    return { action: "rolled_over", generationId: next.id, drainingSessions };
  });
}

/** Prepares the new engine. If that fails, the engine is closed again. */
async function makeReady(
  pool: PoolState,
  change: ConfigurationChange,
  next: EngineGeneration,
): Promise<Demotion | undefined> {
  try {
    await step(pool, change, "Engine rollover standby never became healthy", () =>
      healthyOrDisposed(pool, next),
    );
    await step(pool, change, "Engine standby preparation failed", () =>
      prepareGeneration(pool, next, change.workspace),
    );
    const demotion = change.previous && (await takeStock(pool, change.previous));
    pool.disposal.signal.throwIfAborted();
    await step(pool, change, "Engine rollover standby was lost", async () => {
      if (!next.handle.isAlive()) throw new Error("Standby OpenCode engine exited before it served");
    });
    return demotion;
  } catch (error) {
    await closeGeneration(pool, next);
    throw error;
  }
}

async function step<T>(
  pool: PoolState,
  { reason }: ConfigurationChange,
  trouble: string,
  work: () => Promise<T>,
): Promise<T> {
  try {
    return await work();
  } catch (error) {
    if (!(error instanceof PoolDisposedError)) {
      log(pool, "error", `${trouble}; the live engine is untouched.`, {
        "engine.rollover.reason": reason,
        "engine.rollover.failure": errorMessage(error),
      });
    }
    throw error;
  }
}

/** Lists the running sessions and waiting requests of the engine that is about to be demoted. */
async function takeStock(pool: PoolState, previous: EngineGeneration): Promise<Demotion> {
  const since = Date.now();
  const activity = await readSessionActivity(pool, previous);
  const requestIds = await readPendingRequests(pool, previous);
  const known = activity.complete
    ? []
    : [...pool.sessionOwners].filter(([, owner]) => owner === previous.id).map(([session]) => session);
  return { previous, sessionIds: [...activity.sessionIds, ...known], since, requestIds };
}
