// Delivers the MCP entries of workspaces to an engine that has just been started or rebuilt.

import { withDeadline } from "@tidewell/base/deadline.ts";
import { errorMessage } from "@tidewell/base/errors.ts";
import { createServerLogger } from "../../../platform/log/logger.ts";
import { perConfig } from "../../../platform/model/per-config.ts";
import type { ServerConfig, WorkspaceInfo } from "../../../platform/model/types.ts";
import { migrateWorkspaceRuntimeConfigToEngineGlobal } from "../../../platform/store/engine-config.ts";
import { hasInstance } from "../../calls/instances.ts";
import { writeTidewellRuntimeConfigFile } from "../../configuration/runtime-config-file.ts";
import { engineInstanceReaperForConfig } from "../../process/instance-reaper.ts";
import { enginePoolForConfig } from "../../process/pool/for-config.ts";
import { engineTarget } from "../../proxy/connection.ts";
import { handOverRuntimeMcp, syncRuntimeMcpToOpencodeEngine } from "./mcp-registration.ts";
import { activeEngineMcpServerState, type EngineMcpServerState } from "./mcp-state.ts";

/**
 * How long the next workspace waits for the one before. The engine has to build each folder's instance, so they take
 * turns, but a server that hangs must not hold up other folders.
 */
const TURN_MS = 2000;

export type McpRefreshTrigger = "engine_reload" | "other_server" | "startup" | "workspace_activate";

/** A part of the server that joins in every refresh, as it knows more about the entries than the code here. */
export interface McpRefreshFollower {
  /** Brings the workspace's entries up to date before they are read. */
  prepare?(workspace: WorkspaceInfo): Promise<void>;
  /** Called when the engine was rebuilt, and has lost everything that it was given before. */
  onRebuilt(workspace: WorkspaceInfo): void;
  /** Called once the engine has the workspace's entries. Never fails. */
  follow(
    workspace: WorkspaceInfo,
    trigger: McpRefreshTrigger,
    serverState: EngineMcpServerState | null,
  ): Promise<void>;
}

const followers = perConfig<McpRefreshFollower>();

export function setMcpRefreshFollower(config: ServerConfig, follower: McpRefreshFollower): void {
  followers.set(config, follower);
}

/** Delivers a workspace's entries after its part of the engine was rebuilt. Never fails. */
export async function postEngineRefreshSync(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  serverState?: EngineMcpServerState | null,
): Promise<void> {
  followers.get(config)?.onRebuilt(workspace);
  const owner = serverState ?? activeEngineMcpServerState(config, serverState) ?? null;
  await enqueueWorkspaceMcpRefreshSync(config, owner, workspace, "engine_reload");
  if (owner?.stopping.signal.aborted) return;
  // Bring the configuration file up to date as well. The rebuilt engine has the current settings, but an old file would
  // ask for another reload.
  try {
    await writeTidewellRuntimeConfigFile(config);
  } catch {
    // Ignore a failure. Every later change of the configuration writes the file again.
  }
}

/**
 * Delivers all entries after the engine was started. Fails only if the stored configuration can't be brought up to
 * date.
 */
export async function syncAllWorkspacesRuntimeMcpToEngine(
  config: ServerConfig,
  serverState = activeEngineMcpServerState(config),
): Promise<void> {
  if (serverState?.stopping.signal.aborted) return;
  await migrateWorkspaceRuntimeConfigToEngineGlobal(config);
  const refreshes: Promise<void>[] = [];
  for (const workspace of [...config.workspaces]) {
    if (waitsForItsUse(config, workspace)) continue;
    const refresh = enqueueWorkspaceMcpRefreshSync(config, serverState, workspace, "startup");
    // Don't wait for another computer, which may be away.
    if (workspace.workspaceType === "remote") continue;
    refreshes.push(refresh);
    await withDeadline(TURN_MS, () => refresh).catch(() => {});
  }
  await Promise.all(refreshes);
}

/**
 * Leaves a folder that nobody has open until its first use. The engine would take memory for it, and start all its
 * servers.
 */
function waitsForItsUse(config: ServerConfig, workspace: WorkspaceInfo): boolean {
  const reaper = engineInstanceReaperForConfig(config);
  const target = engineTarget(config, workspace);
  const isLocal = workspace.workspaceType !== "remote";
  if (!reaper || !target || !isLocal || workspace === config.workspaces[0]) return false;
  if (!enginePoolForConfig(config) || hasInstance(target.baseUrl, target.directory)) return false;
  reaper.noteLost(workspace.id);
  return true;
}

/**
 * Queues a refresh of the workspace. Everything that is asked for during a refresh becomes one more, over the latest
 * state. The outcome is kept for `serverState`: undefined means the server that runs now, null means nobody. Never
 * fails.
 */
export function enqueueWorkspaceMcpRefreshSync(
  config: ServerConfig,
  serverState: EngineMcpServerState | null | undefined,
  workspace: WorkspaceInfo,
  trigger: McpRefreshTrigger,
): Promise<void> {
  const state = activeEngineMcpServerState(config, serverState);
  // Choose the owner now. When the refresh runs, another server may be the active one.
  const owner = serverState ?? state ?? null;
  const refresh = () => runWorkspaceMcpRefreshSync(config, owner, workspace, trigger);
  return state ? state.refreshSyncQueue.enqueue(workspace.id, refresh) : refresh();
}

/** Delivers the entries outside the queue, for a prompt that can't wait for its turn there. */
export async function handOverWorkspaceMcp(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  serverState: EngineMcpServerState,
): Promise<void> {
  await prepareEntries(config, workspace);
  await handOverRuntimeMcp(config, workspace, serverState);
}

/** Has the stored entries brought up to date. If that fails, they are delivered as they are. */
async function prepareEntries(config: ServerConfig, workspace: WorkspaceInfo): Promise<void> {
  await followers
    .get(config)
    ?.prepare?.(workspace)
    .catch(() => {});
}

async function runWorkspaceMcpRefreshSync(
  config: ServerConfig,
  serverState: EngineMcpServerState | null,
  workspace: WorkspaceInfo,
  trigger: McpRefreshTrigger,
): Promise<void> {
  await prepareEntries(config, workspace);
  try {
    await syncRuntimeMcpToOpencodeEngine(config, workspace, { serverState });
  } catch (error) {
    const message = `Runtime MCP ${trigger} sync crashed for workspace ${workspace.id}.`;
    createServerLogger(config).log("error", message, {
      "workspace.id": workspace.id,
      "mcp.trigger": trigger,
      "mcp.failure.code": "runtime_mcp_sync_exception",
      "mcp.failure.message": errorMessage(error),
    });
  }
  await followers.get(config)?.follow(workspace, trigger, serverState);
}
