// The configuration that this server manages for the workspace's engine, as it is stored.

import { withDeadline } from "@tidewell/base/deadline.ts";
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
  /** Status of the workspace's own row. */
  status: RuntimeConfigInspection["status"] | "remote-workspace";
  /** Null for a remote workspace. */
  vault: ManagedMcpVaultInspection | null;
  /** The row for all workspaces. The engine's configuration file is made from it. */
  engineGlobal: RuntimeOpencodeConfig;
  /** The configuration that holds for this workspace. */
  effective: RuntimeOpencodeConfig;
  durationMs: number;
}

/** Short, as the system's password store may wait for a person to unlock it. */
const VAULT_TIMEOUT_MS = 300;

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
  const vault = isLocal ? await inspectVault(config, clock.signal) : null;
  const { config: engineGlobal } = await inspect(ENGINE_GLOBAL_RUNTIME_CONFIG_ID);
  return {
    status: own?.status ?? "remote-workspace",
    vault,
    engineGlobal,
    effective: own ? mergeRuntimeOpencodeConfigLayers(engineGlobal, own.config) : engineGlobal,
    durationMs: elapsed(clock, startedMs),
  };
}

async function inspectVault(
  config: ServerConfig,
  signal: AbortSignal | undefined,
): Promise<ManagedMcpVaultInspection> {
  try {
    return await withDeadline(VAULT_TIMEOUT_MS, () => inspectLocalManagedMcpVault(config), { signal });
  } catch {
    signal?.throwIfAborted();
    return { status: "secure-storage-unavailable", recovery: null };
  }
}
