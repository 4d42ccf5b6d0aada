// The configuration that this server manages for the workspace's engine, as stored.
import { inspectLocalManagedMcpVault } from "../../mcp/managed/vault.ts";
import type { ManagedMcpVaultInspection } from "../../mcp/managed/vault-records.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { ENGINE_GLOBAL_RUNTIME_CONFIG_ID } from "../../platform/store/engine-config.ts";
import {
  inspectRuntimeOpencodeConfigState,
  type RuntimeConfigInspection,
} from "../../platform/store/engine-config-inspection.ts";
import {
  mergeRuntimeOpencodeConfigLayers,
  type RuntimeOpencodeConfig,
} from "../../platform/store/engine-config-merge.ts";
import { elapsed, type RunClock } from "./clock.ts";

export interface RuntimeEvidence {
  /** Of the workspace's own row. */
  status: RuntimeConfigInspection["status"] | "remote-workspace";
  /** Null for a remote workspace. */
  vault: ManagedMcpVaultInspection | null;
  /** The row for all workspaces, from which the engine's configuration file is made. */
  engineGlobal: RuntimeOpencodeConfig;
  /** What holds for this workspace. */
  effective: RuntimeOpencodeConfig;
  durationMs: number;
}

export async function inspectRuntimeRows(
  config: ServerConfig,
  { id, workspaceType }: WorkspaceInfo,
  clock: RunClock,
): Promise<RuntimeEvidence> {
  const startedMs = clock.now();
  const isLocal = workspaceType === "local";
  const inspect = (row: string) =>
    inspectRuntimeOpencodeConfigState(config, row, clock.signal && { signal: clock.signal });
  const own = isLocal ? await inspect(id) : undefined;
  const vault = isLocal ? await inspectLocalManagedMcpVault(config) : null;
  const { config: engineGlobal } = await inspect(ENGINE_GLOBAL_RUNTIME_CONFIG_ID);
  return {
    status: own?.status ?? "remote-workspace",
    vault,
    engineGlobal,
    effective: own ? mergeRuntimeOpencodeConfigLayers(engineGlobal, own.config) : engineGlobal,
    durationMs: elapsed(clock, startedMs),
  };
}
