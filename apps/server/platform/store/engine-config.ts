// The engine configuration that the server manages for the user: one engine-global row and one per workspace.

import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { isRecord, type JsonRecord, ownEntry } from "@tidewell/base/values.ts";
import { type DesktopConfig, desktopConfigSchema } from "@tidewell/types";
import type { ServerConfig } from "../model/types.ts";
import {
  announceWrite,
  type ForeignRuntimeConfigChange,
  mcpRevision,
  noteRowText,
  type RowChange,
  type RuntimeConfigWriteResult,
  takeForeignChanges,
} from "./engine-config-changes.ts";
import {
  foldIntoEngineGlobal,
  holdsEngineWideSettings,
  withoutEngineWideSettings,
} from "./engine-config-fold.ts";
import { classifyReadonlySqliteFailure } from "./engine-config-inspection.ts";
import {
  mergeRuntimeOpencodeConfigLayers,
  normalizeRuntimeOpencodeConfig,
  parseRuntimeOpencodeConfig,
  type RuntimeOpencodeConfig,
  runtimeMcpMap,
} from "./engine-config-merge.ts";
import { createWorkspaceKvStore, type KvTable } from "./kv-store.ts";
import { databaseFileExists, readExisting, runtimeDbPath } from "./runtime-db.ts";

export { onRuntimeOpencodeConfigWrite } from "./engine-config-changes.ts";
export type { RuntimeOpencodeConfig } from "./engine-config-merge.ts";
export { runtimeDbPath, runtimeStorageDir } from "./runtime-db.ts";

export const ENGINE_GLOBAL_RUNTIME_CONFIG_ID = "__tidewell_engine_global__";

export interface RuntimeOpencodeConfigRow {
  workspaceId: string;
  value: RuntimeOpencodeConfig;
  updatedAt: number;
}

/**
 * Gets a copy of the row, which it may change, and returns the new value. That is brought into normal form. If another
 * program holds the database, the function may be called again.
 */
export type RuntimeConfigUpdater = (current: RuntimeOpencodeConfig) => JsonRecord;

const TABLE_NAME = "runtime_opencode_configs";

const rows = createWorkspaceKvStore<RuntimeOpencodeConfig>({
  tableName: TABLE_NAME,
  valueColumn: "config_json",
  parse: parseRuntimeOpencodeConfig,
  serialize: (value) => JSON.stringify(value),
});

const writes = new KeyedChain<ServerConfig>();

export function isEngineGlobalRuntimeConfigId(id: string): boolean {
  return id === ENGINE_GLOBAL_RUNTIME_CONFIG_ID;
}

export async function readRuntimeOpencodeConfig(
  config: ServerConfig,
  workspaceId: string,
): Promise<RuntimeOpencodeConfig> {
  return (await rows.get(config, workspaceId)) ?? {};
}

export function readGlobalRuntimeOpencodeConfig(config: ServerConfig): Promise<RuntimeOpencodeConfig> {
  return readRuntimeOpencodeConfig(config, ENGINE_GLOBAL_RUNTIME_CONFIG_ID);
}

/** Returns the configuration that holds for a workspace: the engine-global row, merged with the workspace's own. */
export async function readEffectiveRuntimeOpencodeConfig(
  config: ServerConfig,
  workspaceId: string,
): Promise<RuntimeOpencodeConfig> {
  if (isEngineGlobalRuntimeConfigId(workspaceId)) return readGlobalRuntimeOpencodeConfig(config);
  const [base, overlay] = await Promise.all([
    readGlobalRuntimeOpencodeConfig(config),
    readRuntimeOpencodeConfig(config, workspaceId),
  ]);
  return mergeRuntimeOpencodeConfigLayers(base, overlay);
}

export async function readRuntimeMcpConfig(
  config: ServerConfig,
  workspaceId: string,
  name: string,
): Promise<unknown> {
  return ownEntry(runtimeMcpMap(await readRuntimeOpencodeConfig(config, workspaceId)), name) ?? null;
}

export function readGlobalRuntimeMcpConfig(config: ServerConfig, name: string): Promise<unknown> {
  return readRuntimeMcpConfig(config, ENGINE_GLOBAL_RUNTIME_CONFIG_ID, name);
}

/**
 * Returns the revisions of an MCP entry in the engine-global row and in the given one. Null stands for an entry
 * unchanged since the start.
 */
export function readRuntimeMcpConfigRevisions(
  config: ServerConfig,
  workspaceId: string,
  name: string,
): [number | null, number | null] {
  const of = (id: string) => mcpRevision(config, id, name);
  return [of(ENGINE_GLOBAL_RUNTIME_CONFIG_ID), of(workspaceId)];
}

/** Returns every row, in the order of their creation. Creates nothing. */
export async function listRuntimeOpencodeConfigRows(
  config: ServerConfig,
): Promise<RuntimeOpencodeConfigRow[]> {
  const path = runtimeDbPath(config);
  if (!(await databaseFileExists(path))) return [];
  const query = `SELECT workspace_id, config_json, updated_at FROM ${TABLE_NAME} ORDER BY rowid`;
  try {
    const found = await readExisting(path, (database) => database.prepare(query).all());
    return found.flatMap(listedRow);
  } catch (error) {
    if (classifyReadonlySqliteFailure(error) === "table-missing") return [];
    throw error;
  }
}

/** Changes a row. The updater neither sees nor changes the organisation's policy. */
export function writeRuntimeOpencodeConfig(
  config: ServerConfig,
  workspaceId: string,
  updater: RuntimeConfigUpdater,
): Promise<RuntimeConfigWriteResult> {
  return updateRuntimeConfig(config, workspaceId, keepingPolicy(updater));
}

export function writeGlobalRuntimeOpencodeConfig(
  config: ServerConfig,
  updater: RuntimeConfigUpdater,
): Promise<RuntimeConfigWriteResult> {
  return writeRuntimeOpencodeConfig(config, ENGINE_GLOBAL_RUNTIME_CONFIG_ID, updater);
}

/**
 * Stores the organisation's policy. Only for the policy service, once the control plane has confirmed the signed-in
 * session.
 */
export async function writeManagedDesktopPolicy(
  config: ServerConfig,
  policy: unknown,
): Promise<RuntimeConfigWriteResult> {
  const managedPolicy: DesktopConfig = desktopConfigSchema.parse(policy);
  return updateRuntimeConfig(config, ENGINE_GLOBAL_RUNTIME_CONFIG_ID, (current) => ({
    ...current,
    managedPolicy,
  }));
}

/** Returns the changes that other servers on the same database have made in the rows since the last call. */
export function takeForeignRuntimeConfigChanges(
  config: ServerConfig,
  workspaceIds: readonly string[],
): Promise<ForeignRuntimeConfigChange[]> {
  // Wait for this server's own writes, so that none of them is taken for another server's.
  return writes.run(config, async () => {
    for (const workspaceId of workspaceIds) {
      const row = await rows.getRow(config, workspaceId);
      noteRowText(config, workspaceId, row?.valueJson ?? "{}", row?.updatedAt ?? 0);
    }
    return takeForeignChanges(config);
  });
}

/** Moves engine-wide settings from workspace rows, where they once stood, into the engine-global row. */
export function migrateWorkspaceRuntimeConfigToEngineGlobal(
  config: ServerConfig,
): Promise<{ changed: boolean }> {
  return writes.run(config, async () => {
    const listed = (await listRuntimeOpencodeConfigRows(config)).filter(
      (row) => !isEngineGlobalRuntimeConfigId(row.workspaceId) && holdsEngineWideSettings(row.value),
    );
    if (listed.length === 0 || config.readOnly) return { changed: false };

    const strip = keepingPolicy(withoutEngineWideSettings);
    const changes = await rows.transact(config, (table) => {
      // Read the row again, as another process may have written since.
      const sources = listed.map(({ workspaceId, ...seen }) => {
        const { value, updatedAt } = table.getRow(workspaceId) ?? seen;
        return { value, updatedAt: updatedAt ?? 0 };
      });
      const fold = keepingPolicy((current) => foldIntoEngineGlobal(current, sources));
      return [
        replaceRow(table, ENGINE_GLOBAL_RUNTIME_CONFIG_ID, fold),
        ...listed.map(({ workspaceId }) => replaceRow(table, workspaceId, strip)),
      ];
    });
    for (const change of changes) announceWrite(config, change);
    return { changed: changes.some(({ changed }) => changed) };
  });
}

function listedRow(row: unknown): RuntimeOpencodeConfigRow[] {
  if (!isRecord(row)) return [];
  const { workspace_id: workspaceId, config_json: text, updated_at: updatedAt } = row;
  if (typeof workspaceId !== "string" || typeof text !== "string" || typeof updatedAt !== "number") return [];
  return [{ workspaceId, value: parseRuntimeOpencodeConfig(text), updatedAt }];
}

function keepingPolicy(updater: RuntimeConfigUpdater): RuntimeConfigUpdater {
  return ({ managedPolicy, ...current }) => ({ ...updater(current), managedPolicy });
}

function updateRuntimeConfig(
  config: ServerConfig,
  workspaceId: string,
  transform: RuntimeConfigUpdater,
): Promise<RuntimeConfigWriteResult> {
  return writes.run(config, async () => {
    const change = await rows.transact(config, (table) => replaceRow(table, workspaceId, transform));
    announceWrite(config, change);
    return { config: change.config, changed: change.changed };
  });
}

function replaceRow(
  table: KvTable<RuntimeOpencodeConfig>,
  workspaceId: string,
  transform: RuntimeConfigUpdater,
): RowChange {
  const row = table.getRow(workspaceId);
  const next = normalizeRuntimeOpencodeConfig(transform(row?.value ?? {}));
  const text = rows.serialize(next);
  const changed = row?.valueJson !== text;
  const updatedAt = Math.max(Date.now(), (row?.updatedAt ?? 0) + 1);
  if (changed) table.setSerialized(workspaceId, text, updatedAt);
  return { workspaceId, config: next, changed, text, previousText: row?.valueJson ?? "{}", updatedAt };
}
