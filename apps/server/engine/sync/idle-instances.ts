// Connects the eviction of idle instances with the engine that serves: tells whether an instance is busy, disposes of
// it, and notes every use.
import { resolveOpencodeDirectory } from "../../platform/model/engine-directory.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { ACTIVITY_PROBE, engineAddress } from "../calls/call.ts";
import { forgetInstance } from "../calls/instances.ts";
import { workingSessions } from "../calls/session-state.ts";
import { type EngineInstanceUse, engineInstanceReaperForConfig } from "../process/instance-reaper.ts";
import { enginePoolForConfig } from "../process/pool/for-config.ts";
import type { EngineConnection } from "../process/pool/types.ts";
import type { EngineTarget } from "../proxy/connection.ts";
import { postEngineRefreshSync } from "./mcp/mcp-refresh-queue.ts";
import { activeEngineMcpServerState, type EngineMcpServerState } from "./mcp/mcp-state.ts";
import { disposeEngineInstance, withoutMcpEvidence } from "./reload.ts";

/** Whether sessions are at work in an instance that may be evicted. Fails if the engine doesn't tell. */
export async function engineInstanceHasActiveSessions(
  config: ServerConfig,
  instance: EngineInstanceUse,
): Promise<boolean> {
  const target = primaryInstanceTarget(config, instance);
  if (!target) return false;
  return (await workingSessions(target, ACTIVITY_PROBE)).length > 0;
}

/** Disposes of an idle instance. Delivers no MCP entries afterwards, which would bring the instance back to life. */
export async function disposeIdleEngineInstance(
  config: ServerConfig,
  serverState: EngineMcpServerState | undefined,
  instance: EngineInstanceUse,
): Promise<void> {
  const target = primaryInstanceTarget(config, instance);
  if (!target) throw new Error("The managed engine connection is unavailable for the instance dispose");
  const state = activeEngineMcpServerState(config, serverState);
  const dispose = () => disposeEngineInstance(config, target, { signal: state?.stopping.signal });
  const { ok, status } = await withoutMcpEvidence(state, instance.workspaceId, dispose);
  if (!ok) throw new Error(`OpenCode instance dispose failed with status ${status}`);
  forgetInstance(target.baseUrl, target.directory);
}

/** Notes a request to a workspace's engine as a use of its instance. The request doesn't wait for this. */
export function touchEngineWorkspaceInstance(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  engineBaseUrl: string,
): void {
  if (workspace.workspaceType === "remote") return;
  const directory = resolveOpencodeDirectory(workspace);
  const reaper = engineInstanceReaperForConfig(config);
  if (!directory || !reaper) return;
  // Ignore requests to a replaced engine. The old work there is no use of the instance on the engine that serves.
  const pool = enginePoolForConfig(config);
  if (pool && pool.primaryUrl() !== engineBaseUrl) return;
  const evicted = reaper.noteUsed({ directory, engineBaseUrl, workspaceId: workspace.id });
  if (evicted) void postEngineRefreshSync(config, workspace);
}

/** Returns undefined if the instance's engine process is no longer the one that serves. */
function primaryInstanceTarget(
  config: ServerConfig,
  { directory, engineBaseUrl }: EngineInstanceUse,
): EngineTarget | undefined {
  const primary = primaryManagedEngineConnection(config);
  return primary?.baseUrl === engineBaseUrl ? engineAddress(primary, directory) : undefined;
}

/** Returns the engine that serves now, or undefined if the server owns none. */
export function primaryManagedEngineConnection(config: ServerConfig): EngineConnection | undefined {
  return enginePoolForConfig(config)
    ?.connections()
    .find(({ role }) => role === "primary");
}
