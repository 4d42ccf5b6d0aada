// Reads and changes the vault of managed MCP connections. All access passes here, one after another.
import { rm, stat } from "node:fs/promises";
import { ApiError } from "@tidewell/base/errors.ts";
import { makeRoom } from "@tidewell/base/files.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { perConfig } from "../../platform/model/per-config.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { withFileLock } from "../../platform/store/file-lock.ts";
import {
  decryptVault,
  isNewerVault,
  newerVault,
  readVaultFileState,
  type VaultFileState,
  vaultPath,
  writeVault,
} from "./vault-file.ts";
import { isKeyUnavailable, secureVaultStorageUnavailable, vaultKey } from "./vault-key.ts";
import {
  connectionKey,
  type ManagedMcpConnection,
  type ManagedMcpConnectionList,
  type ManagedMcpPublicConnection,
  type ManagedMcpVault,
  type ManagedMcpVaultIndexEntry,
  type ManagedMcpVaultInspection,
  type ManagedMcpVaultRecovery,
} from "./vault-records.ts";
import { discardVaultLocked, emptyVault, recoverVaultLocked } from "./vault-recovery.ts";

/** True if this server has opened the vault before. */
const opened = perConfig<boolean>();

/** Work by the file's path, as servers of one process may share a vault. Such work must not ask for the vault again. */
const queue = new KeyedChain();

export function withVaultRead<T>(
  config: ServerConfig,
  read: (vault: ManagedMcpVault) => T | Promise<T>,
): Promise<T> {
  return queue.run(vaultPath(config), async () => read((await loadVault(config)).vault));
}

/**
 * Changes the vault, and stores it. Nothing is stored if `mutate` throws or `shouldPersist` refuses its result. If
 * another program has stored the vault meanwhile, `mutate` is called again with that version. `room` comes from
 * `withRoomInVault`.
 */
export function withVaultMutation<T>(
  config: ServerConfig,
  mutate: (vault: ManagedMcpVault) => T | Promise<T>,
  shouldPersist: (result: T) => boolean = () => true,
  room?: string,
): Promise<T> {
  const path = vaultPath(config);
  return queue.run(path, async () => {
    for (;;) {
      const { state, vault, lastRecovery } = await loadVault(config);
      const result = await mutate(vault);
      if (!shouldPersist(result)) return result;
      // Get the key before the lock, as a person may have to open the secure storage first.
      const key = await vaultKey(config);
      if (await replaceUnchanged(path, state, () => writeVault(path, key, vault, { lastRecovery, room })))
        return result;
    }
  });
}

/** More than any provider's answer adds to the vault. */
const ROOM_FOR_ANSWER_BYTES = 256 * 1024;

/**
 * Runs `work` once the disk has room for the vault and an addition. Without that room, it throws before the work
 * begins.
 */
export async function withRoomInVault<T>(
  config: ServerConfig,
  work: (room: string) => Promise<T>,
): Promise<T> {
  const path = vaultPath(config);
  const { size } = await stat(path);
  const room = await makeRoom(path, size + ROOM_FOR_ANSWER_BYTES);
  return work(room).finally(() => rm(room, { force: true }));
}

/**
 * Whether this may be a managed connection. Reads only the plain index, so that plain servers can be changed without
 * the key. Older files have no index, so the result is true for them.
 */
export async function mayBeManaged(
  config: ServerConfig,
  workspaceId: string,
  name: string,
): Promise<boolean> {
  const state = await readVaultFileState(vaultPath(config));
  return (
    state !== undefined && (!state.index || Object.hasOwn(state.index, connectionKey(workspaceId, name)))
  );
}

/**
 * Finds a connection. Work that began earlier passes the `id`, as another connection may have taken the name meanwhile.
 */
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

/**
 * Lists the connections. This also works without a key, after the key has changed, and for a vault of a newer version.
 */
export function listLocalManagedMcpConnectionsSafe(
  config: ServerConfig,
  workspaceId: string,
): Promise<ManagedMcpConnectionList> {
  const path = vaultPath(config);
  return queue.run(path, async () => {
    try {
      const { vault, lastRecovery } = await loadVault(config);
      const connections = publicList(vault.connections, workspaceId);
      return { connections, available: true, recovery: lastRecovery ?? null };
    } catch (error) {
      if (!isKeyUnavailable(error) && !isNewerVault(error)) throw error;
      const state = await readVaultFileState(path).catch(() => undefined);
      const connections = publicList(state?.index ?? {}, workspaceId);
      return { connections, available: false, recovery: state?.lastRecovery ?? null };
    }
  });
}

/**
 * Describes the vault for reports, without a change. Never throws. Whether the key still fits shows only when the vault
 * is used.
 */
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

interface LoadedVault {
  /** The file from which the vault was read. */
  state?: VaultFileState;
  vault: ManagedMcpVault;
  lastRecovery?: ManagedMcpVaultRecovery;
}

async function loadVault(config: ServerConfig): Promise<LoadedVault> {
  const path = vaultPath(config);
  const state = await readVaultFileState(path);
  if (!state) return { vault: emptyVault() };
  if (state.isNewer) throw newerVault();
  const { envelope, index, lastRecovery } = state;
  const key = await vaultKey(config).catch((error) => {
    // Go on without a key if nothing in the file is readable, as the file is only set aside.
    if (envelope || index) throw error;
  });
  try {
    if (envelope && key) {
      const vault = decryptVault(envelope, key);
      opened.set(config, true);
      return { state, vault, lastRecovery };
    }
  } catch (error) {
    if (isNewerVault(error)) throw error;
    // Refuse a vault that another server has sealed with its own key after this one had opened it. Taking the vault
    // back would sign out that server's people, and then ours again when that server does the same.
    if (opened.get(config)) throw secureVaultStorageUnavailable();
  }
  await replaceUnchanged(path, state, () =>
    key ? recoverVaultLocked(config, state, key) : discardVaultLocked(config, state),
  );
  return loadVault(config);
}

/**
 * Replaces the file if it is unchanged. Returns false if another server, which may share the vault, has changed it
 * since.
 */
function replaceUnchanged(
  path: string,
  state: VaultFileState | undefined,
  replace: () => Promise<void>,
): Promise<boolean> {
  return withFileLock(path, async () => {
    const now = await readVaultFileState(path);
    if (now && state ? !now.bytes.equals(state.bytes) : now !== state) return false;
    await replace();
    return true;
  });
}
