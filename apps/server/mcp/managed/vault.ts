// The vault of managed MCP connections: every read and change of it passes here, one after another.
import { ApiError } from "../../platform/base/errors.ts";
import { KeyedChain } from "../../platform/base/keyed-chain.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import {
  decryptVault,
  readVaultFileState,
  type VaultFileState,
  vaultPath,
  writeVault,
} from "./vault-file.ts";
import { isKeyUnavailable, vaultKey } from "./vault-key.ts";
import {
  connectionKey,
  type ManagedMcpConnection,
  type ManagedMcpConnectionList,
  type ManagedMcpPublicConnection,
  type ManagedMcpVault,
  type ManagedMcpVaultIndexEntry,
  type ManagedMcpVaultInspection,
} from "./vault-records.ts";
import { discardVaultLocked, emptyVault, type LoadedVault, recoverVaultLocked } from "./vault-recovery.ts";

/** By the file's path: servers of one process may share a vault. Work in it must not ask for the vault again. */
const queue = new KeyedChain();

export function withVaultRead<T>(
  config: ServerConfig,
  read: (vault: ManagedMcpVault) => T | Promise<T>,
): Promise<T> {
  return queue.run(vaultPath(config), async () => read((await loadVaultLocked(config)).vault));
}

/** Stores the vault that `mutate` has changed, unless it fails or `shouldPersist` says no to its result. */
export function withVaultMutation<T>(
  config: ServerConfig,
  mutate: (vault: ManagedMcpVault) => T | Promise<T>,
  shouldPersist: (result: T) => boolean = () => true,
): Promise<T> {
  const path = vaultPath(config);
  return queue.run(path, async () => {
    const { vault, lastRecovery } = await loadVaultLocked(config);
    const result = await mutate(vault);
    if (shouldPersist(result)) await writeVault(path, await vaultKey(config), vault, lastRecovery);
    return result;
  });
}

/** `id` for work that began earlier: another connection may have taken the name meanwhile. */
export function requireConnection(
  vault: ManagedMcpVault,
  workspaceId: string,
  name: string,
  id?: string,
): ManagedMcpConnection {
  const record = vault.connections[connectionKey(workspaceId, name)];
  if (!record || (id !== undefined && record.id !== id))
    throw new ApiError(404, "managed_mcp_not_found", `Managed MCP ${name} was not found`);
  return record;
}

export function publicConnection(
  record: ManagedMcpConnection | ManagedMcpVaultIndexEntry,
): ManagedMcpPublicConnection {
  return {
    name: record.name,
    serverUrl: record.serverUrl,
    enabled: record.enabled,
    status: record.status,
    lastError: record.lastError ?? null,
    hasCredential: "hasCredential" in record ? record.hasCredential : record.credential !== undefined,
    updatedAt: record.updatedAt,
  };
}

export function getLocalManagedMcpConnection(
  config: ServerConfig,
  workspaceId: string,
  name: string,
): Promise<ManagedMcpPublicConnection> {
  return withVaultRead(config, (vault) => publicConnection(requireConnection(vault, workspaceId, name)));
}

/** Answers also while there is no key, and after the key has changed. */
export function listLocalManagedMcpConnectionsSafe(
  config: ServerConfig,
  workspaceId: string,
): Promise<ManagedMcpConnectionList> {
  const path = vaultPath(config);
  return queue.run(path, async () => {
    try {
      const { vault, lastRecovery } = await loadVaultLocked(config);
      const connections = publicList(vault.connections, workspaceId);
      return { connections, available: true, recovery: lastRecovery ?? null };
    } catch (error) {
      if (!isKeyUnavailable(error)) throw error;
      const state = await readVaultFileState(path).catch(() => undefined);
      const connections = publicList(state?.index ?? {}, workspaceId);
      return { connections, available: false, recovery: state?.lastRecovery ?? null };
    }
  });
}

/** For reports: changes nothing and never fails. Whether the key still fits shows at the next use. */
export async function inspectLocalManagedMcpVault(config: ServerConfig): Promise<ManagedMcpVaultInspection> {
  let state: VaultFileState | undefined;
  try {
    state = await readVaultFileState(vaultPath(config));
  } catch {
    return { status: "unreadable", recovery: null };
  }
  if (!state) return { status: "absent", recovery: null };
  if (!state.envelope) return { status: "unreadable", recovery: null };
  const recovery = state.lastRecovery ?? null;
  const hasKey = await vaultKey(config).then(
    () => true,
    () => false,
  );
  if (!hasKey) return { status: "secure-storage-unavailable", recovery };
  return { status: recovery ? "recovered" : "ok", recovery };
}

function publicList(
  records: Record<string, ManagedMcpConnection | ManagedMcpVaultIndexEntry>,
  workspaceId: string,
): ManagedMcpPublicConnection[] {
  return Object.values(records)
    .filter((record) => record.workspaceId === workspaceId)
    .map(publicConnection)
    .sort((a, b) => a.name.localeCompare(b.name));
}

async function loadVaultLocked(config: ServerConfig): Promise<LoadedVault> {
  const state = await readVaultFileState(vaultPath(config));
  if (!state) return { vault: emptyVault() };
  const { envelope, index, lastRecovery } = state;
  const key = await vaultKey(config).catch((error) => {
    // Of a file that holds nothing readable no key makes more.
    if (envelope || index) throw error;
  });
  if (!key) return discardVaultLocked(config, state);
  try {
    if (envelope) return { vault: decryptVault(envelope, key), lastRecovery };
  } catch {
    // Sealed with another key.
  }
  return recoverVaultLocked(config, state, key);
}
