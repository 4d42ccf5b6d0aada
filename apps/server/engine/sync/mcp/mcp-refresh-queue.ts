// Gives an engine that has just been started or rebuilt the MCP entries that it cannot know from its files.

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

/** One after another, as the engine has to build each folder's instance; a server that hangs holds up no other folder. */
const TURN_MS = 2000;

export type McpRefreshTrigger = "engine_reload" | "other_server" | "startup" | "workspace_activate";

/** What takes part in every refresh and knows more of an entry than this room. */
export interface McpRefreshFollower {
  /** Brings the workspace's entries up to date before they are read. */
  prepare?(workspace: WorkspaceInfo): Promise<void>;
  /** What the engine was given before is gone. */
  onRebuilt(workspace: WorkspaceInfo): void;
  /** Once the engine has the workspace's entries. Never fails. */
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

/** After a workspace's part of the engine was rebuilt. Never fails. */
export async function postEngineRefreshSync(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  serverState?: EngineMcpServerState | null,
): Promise<void> {
  followers.get(config)?.onRebuilt(workspace);
  const owner = serverState ?? activeEngineMcpServerState(config, serverState) ?? null;
  await enqueueWorkspaceMcpRefreshSync(config, owner, workspace, "engine_reload");
  if (owner?.stopping.signal.aborted) return;
  // The engine has been rebuilt on the current settings: with the file up to date nothing asks for another reload.
  try {
    await writeTidewellRuntimeConfigFile(config);
  } catch {
    // Every later change of the configuration writes it again.
  }
}

/** After the engine was started. Fails only when the stored configuration cannot be brought up to date. */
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
    // Another computer may be away.
    if (workspace.workspaceType === "remote") continue;
    refreshes.push(refresh);
    await withDeadline(TURN_MS, () => refresh).catch(() => {});
  }
  await Promise.all(refreshes);
}

/** For a folder that nobody has open, the engine would take memory and start every server. Its first use brings both. */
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
 * Requests that arrive during a refresh of the workspace become one more, over the latest state. The outcome is
 * kept for `serverState`; for the server that runs now when it is absent, for nobody when it is null. Never fails.
 */
export function enqueueWorkspaceMcpRefreshSync(
  config: ServerConfig,
  serverState: EngineMcpServerState | null | undefined,
  workspace: WorkspaceInfo,
  trigger: McpRefreshTrigger,
): Promise<void> {
  const state = activeEngineMcpServerState(config, serverState);
  // Fixed now: when the refresh runs, another server may be the active one.
  const owner = serverState ?? state ?? null;
  const refresh = () => runWorkspaceMcpRefreshSync(config, owner, workspace, trigger);
  return state ? state.refreshSyncQueue.enqueue(workspace.id, refresh) : refresh();
}

/** For a prompt that can't wait for a refresh's turn. */
export async function handOverWorkspaceMcp(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  serverState: EngineMcpServerState,
): Promise<void> {
  await prepareEntries(config, workspace);
  await handOverRuntimeMcp(config, workspace, serverState);
}

/** If this fails the stored entries are delivered as they are. */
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
