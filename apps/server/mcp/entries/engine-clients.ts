// The running engine's clients of MCP servers follow the entries. An engine that is away learns of a change at its
// next start, so only a sign-out depends on its answer.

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
import { isSignInLeft } from "./engine-sign-ins.ts";

const SIGN_OUT_TIMEOUT_MS = 15_000;
/** Other servers may be starting before this one's turn; clients don't wait that long for their answer. */
const PUSH_WAIT_MS = 20_000;

/** Hands the engine one entry as it is stored now. A failure shows in the workspace's sync record. */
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

/** For managed connections that became known while the server runs, with a workspace or with the vault's key. */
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

/** Takes a removed server's tools from the running engine. */
export async function dropMcpClient(
  config: ServerConfig,
  serverState: EngineMcpServerState,
  workspace: WorkspaceInfo,
  name: string,
): Promise<void> {
  deleteEngineMcpRegistration(config, serverState, workspace, name);
  await disconnectMcpFromOpencodeEngine(config, workspace, name).catch(() => {});
}

/** For servers whose sign-in is the engine's own. One that it does not know of counts as signed out. */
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

/** For a plain server that has been removed: the next one of its name is not to begin with this account. */
export async function forgetEngineSignIn(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  name: string,
): Promise<void> {
  if (await isSignInLeft(config, name)) await signOutOfEngineMcp(config, workspace, name).catch(() => {});
}
