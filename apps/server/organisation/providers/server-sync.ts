// Connects the provider sync with a running server: which engine it reloads, and what it does at the server's start and
// stop.
import { isEngineExpected } from "../../engine/process/expected-engine.ts";
import { enginePoolForConfig } from "../../engine/process/pool/for-config.ts";
import type { RolloverOutcome } from "../../engine/process/pool/types.ts";
import { engineTarget } from "../../engine/proxy/connection.ts";
import { engineHasActiveSessions } from "../../engine/sync/activity.ts";
import type { EngineMcpServerState } from "../../engine/sync/mcp/mcp-state.ts";
import { reloadOpencodeEngine } from "../../engine/sync/reload.ts";
import { type ServerLogger, warnErrorLogger } from "../../platform/log/logger.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { resolveEngineRuntimeWorkspace } from "../../platform/model/workspace-records.ts";
import type { EnvService } from "../../platform/store/env-store.ts";
import { managedDesktopPolicy } from "../policy/service.ts";
import type { ProviderReloadReason } from "./engine-reload-guard.ts";
import { deliverStoredCredentials } from "./provider-changes.ts";
import { CloudProviderSync } from "./provider-sync.ts";

export interface ServerProviderSyncOptions {
  config: ServerConfig;
  env: EnvService;
  engineMcpState: EngineMcpServerState;
  logger: ServerLogger;
}

export function createServerProviderSync(options: ServerProviderSyncOptions): CloudProviderSync {
  const { config, env, engineMcpState, logger } = options;
  const sync = new CloudProviderSync({
    config,
    env,
    reloadEngine: (reason) => reloadEngine(config, engineMcpState, reason),
    engineBusy: () => isEngineBusy(config),
    logger: warnErrorLogger(logger),
  });
  managedDesktopPolicy(config).onChange = () => {
    // Skip this without a workspace, as there is no engine then. One that starts later reads the stored policy.
    if (config.workspaces.length > 0) sync.markReloadPending();
  };
  return sync;
}

/**
 * Starts the sync. Nobody waits for it, as the engine may be slow or unreachable. An engine that is not launched yet
 * gets its credentials before it serves.
 */
export function startServerProviderSync(
  sync: CloudProviderSync,
  { config, env, logger }: ServerProviderSyncOptions,
): void {
  if (!config.readOnly) sync.start().catch(() => {});
  if (isEngineExpected(config)) return;
  deliverStoredCredentials({ config, env, logger }).then(
    ({ hasChanged }) => hasChanged && sync.markReloadPending(),
    () => {},
  );
}

export function stopServerProviderSync(sync: CloudProviderSync, config: ServerConfig): void {
  managedDesktopPolicy(config).onChange = undefined;
  sync.stop();
}

async function reloadEngine(
  config: ServerConfig,
  engineMcpState: EngineMcpServerState,
  reason: ProviderReloadReason,
): Promise<RolloverOutcome> {
  if (isStarting(config)) return { action: "coalesced" };
  const workspace = resolveEngineRuntimeWorkspace(config);
  // Never reload an engine on another computer. It has no settings of this server, and the reload would end its running
  // turns.
  if (workspace.workspaceType === "remote") return { action: "coalesced" };
  // Force a new process: the pool compares only the configuration file, which contains no credentials.
  const options = { reason, forceStandby: true };
  return reloadOpencodeEngine(config, workspace, engineMcpState, options);
}

async function isEngineBusy(config: ServerConfig): Promise<boolean> {
  const pool = enginePoolForConfig(config);
  // With a pool, running turns stay on the old engine.
  if (pool) return pool.isFull();
  if (isStarting(config)) return true;
  const workspace = resolveEngineRuntimeWorkspace(config);
  return engineTarget(config, workspace) !== null && engineHasActiveSessions(config, workspace);
}

/** Whether the first engine is being launched, perhaps with an older configuration. */
function isStarting(config: ServerConfig): boolean {
  return isEngineExpected(config) && !enginePoolForConfig(config);
}
