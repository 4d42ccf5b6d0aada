// Reads the pool's settings from the environment whenever they are used. All are in milliseconds.
import { MAX_TIMER_MS } from "@tidewell/base/deadline.ts";
import { envNumber } from "@tidewell/base/env.ts";

/** How long a draining engine may stay silent about its running sessions. */
export const drainTimeoutMs = () => duration("TIDEWELL_ENGINE_DRAIN_TIMEOUT_MS", 900_000);
export const drainPollMs = () => duration("TIDEWELL_ENGINE_DRAIN_POLL_MS", 5000);
export const drainActivityReconnectMs = () => duration("TIDEWELL_ENGINE_DRAIN_ACTIVITY_RECONNECT_MS", 1000);
/** How long aborted sessions may take to end before their engine is closed. */
export const abortSettleMs = () => duration("TIDEWELL_ENGINE_ABORT_SETTLE_MS", 5000, { allowZero: true });
/** The least time between two automatic starts. 0 switches the limit off. */
export const minSpawnIntervalMs = () =>
  duration("TIDEWELL_ENGINE_MIN_SPAWN_INTERVAL_MS", 30_000, { allowZero: true });
export const standbyPrepareTimeoutMs = () => duration("TIDEWELL_ENGINE_STANDBY_PREPARE_TIMEOUT_MS", 30_000);

function duration(name: string, fallback: number, options?: { allowZero: boolean }): number {
  return Math.min(envNumber(name, fallback, options), MAX_TIMER_MS);
}
