// Follows changes that other servers of the same user make to the shared settings. They are delivered to this server's
// engines in the same way as its own changes.

import {
  buildTidewellRuntimeConfigObjectFromSnapshot,
  writeTidewellRuntimeConfigFile,
} from "../engine/configuration/runtime-config-file.ts";
import { enginePoolForConfig } from "../engine/process/pool/for-config.ts";
import { stableText } from "../engine/sync/mcp/mcp-fingerprint.ts";
import { enqueueWorkspaceMcpRefreshSync } from "../engine/sync/mcp/mcp-refresh-queue.ts";
import type { EngineMcpServerState } from "../engine/sync/mcp/mcp-state.ts";
import { reloadOpencodeEngine } from "../engine/sync/reload.ts";
import { dropMcpClient, pushMcpEntry } from "../mcp/entries/engine-clients.ts";
import { isManagedGatewayRuntimeEntry } from "../mcp/managed/gateway-entry.ts";
import type { ServerLogger } from "../platform/log/logger.ts";
import type { ServerConfig } from "../platform/model/types.ts";
import {
  ENGINE_GLOBAL_RUNTIME_CONFIG_ID,
  isEngineGlobalRuntimeConfigId,
  type RuntimeOpencodeConfig,
  runtimeDbPath,
  takeForeignRuntimeConfigChanges,
} from "../platform/store/engine-config.ts";
import type { ForeignRuntimeConfigChange } from "../platform/store/engine-config-changes.ts";
import { runtimeMcpMap } from "../platform/store/engine-config-merge.ts";
import type { EnvService } from "../platform/store/env-store.ts";
import { onFileChange } from "../platform/store/file-changes.ts";
import { TIDEWELL_CLOUD_MCP_NAME } from "./cloud/contracts.ts";
import { dropCloudClients } from "./cloud/sign-out.ts";
import { managedDesktopPolicy } from "./policy/service.ts";
import { bringVariablesToEngine, deliverStoredCredentials } from "./providers/provider-changes.ts";
import type { CloudProviderSync } from "./providers/provider-sync.ts";

export interface SettingsFollower {
  config: ServerConfig;
  env: EnvService;
  engineMcpState: EngineMcpServerState;
  providerSync: CloudProviderSync;
  logger: ServerLogger;
}

/** Follows sign-outs, and changes of `runtime.sqlite` that concern engines. Returns a function that ends it. */
export function followSettings(follower: SettingsFollower): () => Promise<void> {
  const { config, providerSync } = follower;
  const database = runtimeDbPath(config);
  // Watch the write-ahead log as well. A database that once had one is changed there.
  return onFileChange([database, `${database}-wal`], async () => {
    const signOut = config.readOnly ? false : providerSync.followSignOut();
    // Don't wait for the engine here, as another change may follow.
    Promise.resolve(signOut).then(
      (isOver) => isOver && managedDesktopPolicy(config).clearSession(),
      () => {},
    );
    const ids = [ENGINE_GLOBAL_RUNTIME_CONFIG_ID, ...config.workspaces.map(({ id }) => id)];
    for (const change of await takeForeignRuntimeConfigChanges(config, ids)) {
      const follow = isEngineGlobalRuntimeConfigId(change.workspaceId) ? followSharedRow : followWorkspaceRow;
      follow(follower, change).catch(() => {});
    }
  });
}

/** Follows the user's variables, which even servers with other settings share. Returns a function that ends it. */
export function followVariables(follower: SettingsFollower): () => void {
  const { env, providerSync } = follower;
  return env.onChange((isOwn) =>
    isOwn ? undefined : bringVariablesToEngine(follower, providerSync, { isStoreShared: true }),
  );
}

/** Follows the settings that all workspaces share. */
async function followSharedRow(
  follower: SettingsFollower,
  { before, after }: ForeignRuntimeConfigChange,
): Promise<void> {
  const { config, engineMcpState } = follower;
  const [had, has] = [before, after].map((row) => runtimeMcpMap(row)[TIDEWELL_CLOUD_MCP_NAME]);
  if (had && !has) await dropCloudClients(config, engineMcpState);
  else if (stableText(had) !== stableText(has)) {
    for (const workspace of config.workspaces) {
      void enqueueWorkspaceMcpRefreshSync(config, engineMcpState, workspace, "other_server");
    }
  }
  if (engineSettings(before) !== engineSettings(after)) await bringSettingsToEngine(follower);
}

/** Returns the engine's settings without MCP servers, which the engine gets one by one. */
function engineSettings(row: RuntimeOpencodeConfig): string {
  return stableText(buildTidewellRuntimeConfigObjectFromSnapshot({ ...row, mcp: {} }));
}

async function bringSettingsToEngine(follower: SettingsFollower): Promise<void> {
  const { config, engineMcpState, providerSync } = follower;
  await writeTidewellRuntimeConfigFile(config);
  const { hasChanged } = await deliverStoredCredentials(follower);
  if (hasChanged || !enginePoolForConfig(config)) {
    await providerSync.applyManagedProviderReload();
    return;
  }
  // This doesn't reload an engine that has read all settings since, as after a sign-out.
  for (const workspace of config.workspaces.filter(({ workspaceType }) => workspaceType !== "remote")) {
    const options = { reason: "other_server", awaitPostRefreshSync: false };
    await reloadOpencodeEngine(config, workspace, engineMcpState, options).catch(() => {});
  }
}

async function followWorkspaceRow(
  { config, engineMcpState }: SettingsFollower,
  { workspaceId, before, after }: ForeignRuntimeConfigChange,
): Promise<void> {
  const workspace = config.workspaces.find(({ id }) => id === workspaceId);
  if (!workspace) return;
  const [had, has] = [before, after].map((row) => new Map(Object.entries(runtimeMcpMap(row))));
  for (const name of new Set([...(had?.keys() ?? []), ...(has?.keys() ?? [])])) {
    const entry = has?.get(name);
    if (stableText(entry) === stableText(had?.get(name))) continue;
    if (entry === undefined) await dropMcpClient(config, engineMcpState, workspace, name);
    // Skip gateway entries, which lead to the server that has written them.
    else if (!isManagedGatewayRuntimeEntry(entry))
      await pushMcpEntry(config, engineMcpState, workspace, name);
  }
  const [was, is] = [before, after].map((row) => new Map(Object.entries(row.switched_mcp ?? {})));
  for (const name of new Set([...(was?.keys() ?? []), ...(is?.keys() ?? [])]))
    if (was?.get(name) !== is?.get(name)) await pushMcpEntry(config, engineMcpState, workspace, name);
}
