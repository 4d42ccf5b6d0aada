// Stores the MCP servers that people add to a workspace. They are in the workspace's row of the engine configuration,
// not in its files. Every check uses the row as the write finds it.
import { isDeepStrictEqual } from "node:util";
import { ApiError } from "@tidewell/base/errors.ts";
import { ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { requireAcceptedSettings } from "../../engine/configuration/accepted-settings.ts";
import { activeEngineMcpServerState } from "../../engine/sync/mcp/mcp-state.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { writeRuntimeOpencodeConfig } from "../../platform/store/engine-config.ts";
import { runtimeMcpMap } from "../../platform/store/engine-config-merge.ts";
import {
  validateMcpConfig,
  validateMcpName,
  validateUserMcpName,
} from "../../workspace/resources/validators.ts";
import { isManagedGatewayRuntimeEntry } from "../managed/gateway-entry.ts";

/** Adds an entry, or replaces one of the same name. An entry of a managed connection is never replaced. */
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

/** Removes an entry. Returns false when the workspace has none of this name. */
export async function removeMcp(config: ServerConfig, workspaceId: string, name: string): Promise<boolean> {
  let removed = false;
  await editMcp(config, workspaceId, (mcp) => {
    removed = mcp.delete(name);
  });
  return removed;
}

/** Switches an entry on or off. Returns false when there is none, or the engine could not load it. */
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
 * Switches a server of the engine's files on or off for this workspace. The files stay as they are. Returns false when an
 * entry of the workspace hides it, or when there is nothing to start.
 */
export async function setFileMcpEnabled(
  config: ServerConfig,
  workspaceId: string,
  name: string,
  enabled: boolean,
): Promise<boolean> {
  const { ofFiles } = activeEngineMcpServerState(config)?.evidenceByWorkspace.get(workspaceId) ?? {};
  const inFile = ofFiles?.get(name);
  // Some entries have no program or address. They only switch off what other folders bring.
  if (enabled && ofFiles && !inFile) return false;
  // Store only what differs from the file, so that its later changes hold here, too.
  const isAsInFile = inFile !== undefined && (inFile.enabled !== false) === enabled;
  let applied = false;
  await writeRuntimeOpencodeConfig(config, workspaceId, (current) => {
    applied = !Object.hasOwn(runtimeMcpMap(current), name);
    if (!applied) return current;
    const { switched_mcp, ...row } = current;
    const switches = new Map(Object.entries(switched_mcp ?? {}));
    if (isAsInFile) switches.delete(name);
    else switches.set(name, enabled);
    return switches.size > 0 ? { ...row, switched_mcp: Object.fromEntries(switches) } : row;
  });
  return applied;
}

/**
 * Replaces the stored entries by a client's whole map. Managed connections stay unchanged: the map may contain them as
 * they are, but must not put another server in their place.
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
    // Leave a row without entries unchanged.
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
