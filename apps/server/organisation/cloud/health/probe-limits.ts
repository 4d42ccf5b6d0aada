// No single question of a health check waits longer than this, and the check itself goes on.
import { withDeadline } from "@tidewell/base/deadline.ts";
import { envNumber } from "@tidewell/base/env.ts";

/** For a call to the engine. */
export function withEngineProbeTimeout<T>(task: (signal: AbortSignal) => Promise<T>): Promise<T> {
  const ms = probeTimeoutMs();
  const onTimeout = () => new Error(`OpenCode health probe timed out after ${ms}ms`);
  return withDeadline(ms, task, { onTimeout });
}

/** For a request to the cloud's endpoint, its answer's body included. */
export function withCloudEndpointProbeTimeout<T>(task: (signal: AbortSignal) => Promise<T>): Promise<T> {
  return withDeadline(probeTimeoutMs(), task);
}

function probeTimeoutMs(): number {
  return envNumber("TIDEWELL_CLOUD_MCP_PROBE_TIMEOUT_MS", 5000);
}
