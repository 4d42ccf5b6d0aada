// The vault of managed MCP connections: every read and change of it passes here, one after another.
import { basename } from "node:path";
import { ApiError, errorMessage } from "../../platform/base/errors.ts";
import { writeFileAtomic } from "../../platform/base/files.ts";
import { KeyedChain } from "../../platform/base/keyed-chain.ts";
import { exists } from "../../platform/base/util.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { readRuntimeOpencodeConfig } from "../../platform/store/engine-config.ts";
import { runtimeMcpMap } from "../../platform/store/engine-config-merge.ts";
import { isManagedGatewayRuntimeEntry, removeManagedRuntimeEntry } from "./gateway-entry.ts";
import {
  decryptVault,
  readVaultFileState,
  type VaultFileState,
  vaultPath,
  writeVault,
} from "./vault-file.ts";
import { isKeyUnavailable, vaultKey } from "./vault-key.ts";
import type {
  ManagedMcpConnection,
  ManagedMcpConnectionList,
  ManagedMcpPublicConnection,
  ManagedMcpVault,
  ManagedMcpVaultIndexEntry,
  ManagedMcpVaultInspection,
  ManagedMcpVaultRecovery,
} from "./vault-records.ts";

interface LoadedVault {
  vault: ManagedMcpVault;
  lastRecovery?: ManagedMcpVaultRecovery;
}

const VAULT_RECOVERY_REASON = "secure_storage_changed";
const RECOVERY_MESSAGE =
  "Secure storage on this device changed, so saved sign-ins were cleared. Reconnect to restore this connection.";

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

/** The length keeps "a" + "bc" and "ab" + "c" apart. */
export function connectionKey(workspaceId: string, name: string): string {
  return `${workspaceId.length}:${workspaceId}${name}`;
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
  if (!state) return { vault: { schemaVersion: 1, connections: {} } };
  const key = await vaultKey(config);
  try {
    const { lastRecovery } = state;
    return { vault: decryptVault(state.envelope, key), ...(lastRecovery && { lastRecovery }) };
  } catch {
    return recoverVaultLocked(config, state, key);
  }
}

/**
 * Another key than the one that sealed the vault: its sign-ins are lost, its connections aren't. The old
 * bytes are kept under a backup name before the file is replaced, so there is a vault at every moment.
 */
async function recoverVaultLocked(
  config: ServerConfig,
  state: VaultFileState,
  key: Uint8Array,
): Promise<LoadedVault> {
  const path = vaultPath(config);
  const at = new Date();
  const backup = await freeBackupPath(`${path}.tidewell-backup-${backupTimestamp(at)}`);
  await writeFileAtomic(backup, state.bytes, { mode: 0o600 });

  const index = Object.entries(state.index ?? {});
  const connections = Object.fromEntries(index.map(([name, entry]) => [name, rebuiltConnection(entry)]));
  const vault: ManagedMcpVault = { schemaVersion: 1, connections };
  const lastRecovery = {
    at: at.getTime(),
    reason: VAULT_RECOVERY_REASON,
    quarantinedTo: basename(backup),
  };
  await writeVault(path, key, vault, lastRecovery);
  if (!state.index) await pruneOrphanedManagedRuntimeEntries(config, vault);
  return { vault, lastRecovery };
}

/** Two recoveries within a second must not share a name: the second would replace the first one's bytes. */
export async function freeBackupPath(wanted: string): Promise<string> {
  for (let copy = 1; ; copy++) {
    const path = copy === 1 ? wanted : `${wanted}-${copy}`;
    if (!(await exists(path))) return path;
  }
}

/** Local time, as YYYYMMDDhhmmss. */
function backupTimestamp(at: Date): string {
  const rest = [at.getMonth() + 1, at.getDate(), at.getHours(), at.getMinutes(), at.getSeconds()];
  return at.getFullYear() + rest.map((part) => String(part).padStart(2, "0")).join("");
}

function rebuiltConnection(entry: ManagedMcpVaultIndexEntry): ManagedMcpConnection {
  const { id, workspaceId, name, serverUrl, enabled, oauth, createdAt, updatedAt } = entry;
  return {
    ...{ id, workspaceId, name, serverUrl, enabled, oauth },
    status: "reconnect_required",
    lastError: RECOVERY_MESSAGE,
    ...{ createdAt, updatedAt, authorizations: {} },
  };
}

/** Without an index nothing tells which connections there were; their gateway entries would lead nowhere. */
async function pruneOrphanedManagedRuntimeEntries(
  config: ServerConfig,
  vault: ManagedMcpVault,
): Promise<void> {
  for (const { id } of config.workspaces) {
    try {
      const entries = Object.entries(runtimeMcpMap(await readRuntimeOpencodeConfig(config, id)));
      for (const [name, entry] of entries) {
        const isOrphan = isManagedGatewayRuntimeEntry(entry) && !vault.connections[connectionKey(id, name)];
        if (isOrphan) await removeManagedRuntimeEntry(config, id, name);
      }
    } catch (error) {
      process.stderr.write(
        `[managed-mcp] Failed to prune managed runtime entries for workspace ${id} after vault recovery: ${errorMessage(error)}\n`,
      );
    }
  }
}
