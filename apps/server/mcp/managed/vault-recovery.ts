// Replaces a vault that can't be opened. Its file is set aside, and all readable parts are kept.
import { rm } from "node:fs/promises";
import { basename } from "node:path";
import { errorMessage } from "@tidewell/base/errors.ts";
import { freeBackupPath, writeFileAtomic } from "@tidewell/base/files.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { readRuntimeOpencodeConfig } from "../../platform/store/engine-config.ts";
import { runtimeMcpMap } from "../../platform/store/engine-config-merge.ts";
import { isManagedGatewayRuntimeEntry, removeManagedRuntimeEntry } from "./gateway-entry.ts";
import { type VaultFileState, vaultPath, writeVault } from "./vault-file.ts";
import {
  connectionKey,
  type ManagedMcpConnection,
  type ManagedMcpVault,
  type ManagedMcpVaultIndexEntry,
} from "./vault-records.ts";

const CHANGED_KEY = {
  reason: "secure_storage_changed",
  message:
    "Secure storage on this device changed, so saved sign-ins were cleared. Reconnect to restore this connection.",
};
const DAMAGED = {
  reason: "vault_damaged",
  message:
    "The file of saved sign-ins was damaged, so they were cleared. Reconnect to restore this connection.",
};

/**
 * Replaces a vault that was damaged, or sealed with another key. The sign-ins are lost, but the connections in the
 * index are kept. There is a vault at every moment.
 */
export async function recoverVaultLocked(
  config: ServerConfig,
  state: VaultFileState,
  key: Uint8Array,
): Promise<void> {
  const path = vaultPath(config);
  const { reason, message } = state.envelope ? CHANGED_KEY : DAMAGED;
  const at = new Date();
  const quarantinedTo = await setAside(path, state, at);
  const connections = Object.fromEntries(
    Object.entries(state.index ?? {}).map(([name, entry]) => [name, rebuiltConnection(entry, message)]),
  );
  const vault: ManagedMcpVault = { schemaVersion: 1, connections };
  await writeVault(path, key, vault, { lastRecovery: { at: at.getTime(), reason, quarantinedTo } });
  if (!state.index) await pruneOrphanedManagedRuntimeEntries(config, vault);
}

/** Removes a damaged vault when there is no key to write a new one. */
export async function discardVaultLocked(config: ServerConfig, state: VaultFileState): Promise<void> {
  const path = vaultPath(config);
  await setAside(path, state, new Date());
  await rm(path, { force: true });
  await pruneOrphanedManagedRuntimeEntries(config, emptyVault());
}

export function emptyVault(): ManagedMcpVault {
  return { schemaVersion: 1, connections: {} };
}

/** Keeps the old content in another file, and returns that file's name. */
async function setAside(path: string, { bytes }: VaultFileState, at: Date): Promise<string> {
  const backup = await freeBackupPath(`${path}.tidewell-backup-${backupTimestamp(at)}`);
  await writeFileAtomic(backup, bytes, { mode: 0o600 });
  return basename(backup);
}

/** Formats the local time as YYYYMMDDhhmmss. */
function backupTimestamp(at: Date): string {
  const rest = [at.getMonth() + 1, at.getDate(), at.getHours(), at.getMinutes(), at.getSeconds()];
  return at.getFullYear() + rest.map((part) => String(part).padStart(2, "0")).join("");
}

function rebuiltConnection(
  { hasCredential: _lost, ...entry }: ManagedMcpVaultIndexEntry,
  lastError: string,
): ManagedMcpConnection {
  return { ...entry, status: "reconnect_required", lastError, authorizations: {} };
}

/**
 * Removes gateway entries without a connection. After the loss of the index, nobody knows these connections, and their
 * entries would lead nowhere.
 */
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
