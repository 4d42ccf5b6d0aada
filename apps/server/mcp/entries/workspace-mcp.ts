// The MCP servers that people add to a workspace. They live in the workspace's row of the engine configuration
// and touch no file of the workspace. Every decision falls on the row as the write finds it.
import { isDeepStrictEqual } from "node:util";
import { ApiError } from "@tidewell/base/errors.ts";
import { ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { requireAcceptedSettings } from "../../engine/configuration/accepted-settings.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { writeRuntimeOpencodeConfig } from "../../platform/store/engine-config.ts";
import { runtimeMcpMap } from "../../platform/store/engine-config-merge.ts";
import {
  validateMcpConfig,
  validateMcpName,
  validateUserMcpName,
} from "../../workspace/resources/validators.ts";
import { isManagedGatewayRuntimeEntry } from "../managed/gateway-entry.ts";

/** Replaces an entry of the same name, but never the one of a managed connection. */
export async function addMcp(
  config: ServerConfig,
  workspaceId: string,
  name: string,
  entry: JsonRecord,
): Promise<{ action: "added" | "updated" }> {
  validateUserMcpName(name);
  validateMcpConfig(entry);
  requireAcceptedSettings({ mcp: { [name]: entry } });
  let action: "added" | "updated" = "added";
  await editMcp(config, workspaceId, (mcp) => {
    if (isManagedGatewayRuntimeEntry(mcp.get(name))) throw mcpExists(name);
    if (mcp.has(name)) action = "updated";
    mcp.set(name, entry);
  });
  return { action };
}

/** False when the workspace has no such entry of its own. */
export async function removeMcp(config: ServerConfig, workspaceId: string, name: string): Promise<boolean> {
  let removed = false;
  await editMcp(config, workspaceId, (mcp) => {
    removed = mcp.delete(name);
  });
  return removed;
}

/** False when there is no such entry, or none that the engine could load. */
export async function setMcpEnabled(
  config: ServerConfig,
  workspaceId: string,
  name: string,
  enabled: boolean,
): Promise<boolean> {
  validateMcpName(name);
  let applied = false;
  await editMcp(config, workspaceId, (mcp) => {
    const entry = mcp.get(name);
    if (!isRecord(entry) || !isLoadable(entry)) return;
    applied = true;
    mcp.set(name, { ...entry, enabled });
  });
  return applied;
}

/**
 * A client's whole map in place of the stored one. Managed connections stay as they are: a map that is sent back with
 * them changes nothing there, and none may put another server in their place.
 */
export function replacedMcp(stored: JsonRecord, given: unknown): JsonRecord {
  const next = new Map(Object.entries(ensurePlainObject(given)));
  for (const [name, entry] of Object.entries(stored)) {
    if (!isManagedGatewayRuntimeEntry(entry)) continue;
    const sent = next.has(name) ? next.get(name) : entry;
    if (!isManagedGatewayRuntimeEntry(sent) || sent.enabled !== entry.enabled) throw mcpExists(name);
    next.set(name, entry);
  }
  const isNew = ([name, entry]: [string, unknown]) => !isDeepStrictEqual(entry, stored[name]);
  requireAcceptedSettings({ mcp: Object.fromEntries([...next].filter(isNew)) });
  return Object.fromEntries(next);
}

export function mcpExists(name: string): ApiError {
  return new ApiError(409, "mcp_exists", `MCP ${name} already exists in this workspace`);
}

export async function editMcp(
  config: ServerConfig,
  workspaceId: string,
  edit: (mcp: Map<string, unknown>) => void,
): Promise<void> {
  await writeRuntimeOpencodeConfig(config, workspaceId, (row) => {
    const mcp = new Map(Object.entries(runtimeMcpMap(row)));
    edit(mcp);
    // A row that had no entries stays as it was.
    return mcp.size === 0 && row.mcp === undefined ? row : { ...row, mcp: Object.fromEntries(mcp) };
  });
}

function isLoadable(entry: JsonRecord): boolean {
  try {
    validateMcpConfig(entry);
    return true;
  } catch {
    return false;
  }
}
