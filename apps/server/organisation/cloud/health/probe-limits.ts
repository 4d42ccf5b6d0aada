// Limits each question of a health check, so that the check itself goes on.
import { withDeadline } from "@tidewell/base/deadline.ts";
import { envNumber } from "@tidewell/base/env.ts";

/**
 * A longer limit for the first question about a folder. It waits until the engine has built the folder's instance and
 * tried its MCP servers.
 */
export const FOLDER_READ_MS = 20_000;

/** Limits a call to the engine. */
export function withEngineProbeTimeout<T>(
  task: (signal: AbortSignal) => Promise<T>,
  usualMs?: number,
): Promise<T> {
  const ms = probeTimeoutMs(usualMs);
  const onTimeout = () => new Error(`OpenCode health probe timed out after ${ms}ms`);
  return withDeadline(ms, task, { onTimeout });
}

/** Limits a request to the cloud's endpoint, including the answer's body. */
export function withCloudEndpointProbeTimeout<T>(task: (signal: AbortSignal) => Promise<T>): Promise<T> {
  return withDeadline(probeTimeoutMs(), task);
}

function probeTimeoutMs(usualMs = 5000): number {
  return envNumber("TIDEWELL_CLOUD_MCP_PROBE_TIMEOUT_MS", usualMs);
}
