// Updates the running engine's clients of MCP servers when entries change. An engine that can't be reached reads the
// changes at its next start. Only a sign-out needs the engine's answer.

import { deadlineSignal, withDeadline } from "@tidewell/base/deadline.ts";
import { ApiError, errorMessage } from "@tidewell/base/errors.ts";
import { ensurePlainObject } from "@tidewell/base/values.ts";
import { createWorkspaceOpencodeClient, unwrapOpencodeResult } from "../../engine/proxy/client.ts";
import { deleteEngineMcpRegistration } from "../../engine/sync/mcp/mcp-evidence.ts";
import {
  disconnectMcpFromOpencodeEngine,
  syncRuntimeMcpToOpencodeEngine,
} from "../../engine/sync/mcp/mcp-registration.ts";
import type { EngineMcpServerState } from "../../engine/sync/mcp/mcp-state.ts";
import type { ServerLogger } from "../../platform/log/logger.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { reconcileLocalManagedMcpRuntimeEntries } from "../managed/gateway.ts";
import { isKeyUnavailable } from "../managed/vault-key.ts";

const SIGN_OUT_TIMEOUT_MS = 15_000;
/** How long a client waits for the change. The engine may be starting other servers first. */
const PUSH_WAIT_MS = 20_000;

/** Sends one stored entry to the engine. A failure is noted in the workspace's sync record. */
export async function pushMcpEntry(
  config: ServerConfig,
  serverState: EngineMcpServerState,
  workspace: WorkspaceInfo,
  name: string,
): Promise<void> {
  const options = { onlyNames: [name], serverState, throwOnFailure: false };
  const push = () => syncRuntimeMcpToOpencodeEngine(config, workspace, options);
  await withDeadline(PUSH_WAIT_MS, push).catch(() => {});
}

/** Adds managed connections that became known while the server runs, with a new workspace or with the vault's key. */
export async function renewManagedEntries(
  config: ServerConfig,
  serverState: EngineMcpServerState,
  logger: ServerLogger,
): Promise<void> {
  try {
    for (const { workspaceId, name } of await reconcileLocalManagedMcpRuntimeEntries(config)) {
      const workspace = config.workspaces.find(({ id }) => id === workspaceId);
      if (workspace) await pushMcpEntry(config, serverState, workspace, name);
    }
  } catch (error) {
    if (isKeyUnavailable(error)) return;
    logger.log("warn", "Failed to renew TideWell-managed MCP connections.", { error: errorMessage(error) });
  }
}

/** Removes a deleted server's tools from the running engine. */
export async function dropMcpClient(
  config: ServerConfig,
  serverState: EngineMcpServerState,
  workspace: WorkspaceInfo,
  name: string,
): Promise<void> {
  deleteEngineMcpRegistration(config, serverState, workspace, name);
  await disconnectMcpFromOpencodeEngine(config, workspace, name).catch(() => {});
}

/** Has the engine connect a server anew, although its entry is the same. */
export async function replaceMcpClient(
  config: ServerConfig,
  serverState: EngineMcpServerState,
  workspace: WorkspaceInfo,
  name: string,
): Promise<void> {
  await dropMcpClient(config, serverState, workspace, name);
  await pushMcpEntry(config, serverState, workspace, name);
}

/**
 * Signs out of a server whose sign-in the engine itself keeps. A server that the engine doesn't know counts as signed
 * out.
 */
export async function signOutOfEngineMcp(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  name: string,
): Promise<void> {
  await disconnectMcpFromOpencodeEngine(config, workspace, name).catch(() => {});
  const path = `/mcp/${encodeURIComponent(name)}/auth`;
  const client = createWorkspaceOpencodeClient(config, workspace);
  const result = await client.delete(path, { signal: deadlineSignal(SIGN_OUT_TIMEOUT_MS) });
  try {
    unwrapOpencodeResult(result, path);
  } catch (error) {
    const wasSignedOut = error instanceof ApiError && ensurePlainObject(error.details).status === 404;
    if (!wasSignedOut) throw error;
  }
}
