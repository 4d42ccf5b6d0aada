// The engine configuration that the server manages for the user: one engine-global row and one per workspace.

import { errorMessage } from "@tidewell/base/errors.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { type DesktopConfig, desktopConfigSchema } from "@tidewell/types";
import { perConfigState } from "../model/per-config.ts";
import type { ServerConfig } from "../model/types.ts";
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

export type { RuntimeOpencodeConfig } from "./engine-config-merge.ts";
export { runtimeDbPath, runtimeStorageDir } from "./runtime-db.ts";

export const ENGINE_GLOBAL_RUNTIME_CONFIG_ID = "__tidewell_engine_global__";

export interface RuntimeOpencodeConfigRow {
  workspaceId: string;
  value: RuntimeOpencodeConfig;
  updatedAt: number;
}

export interface RuntimeConfigWriteResult {
  /** The row's present content. */
  config: RuntimeOpencodeConfig;
  /** True if the stored text was replaced. Callers decide by it whether to reload engines. */
  changed: boolean;
}

/**
 * Gets a copy of the row, which it may change, and returns the new value. That is brought into normal form. If another
 * program holds the database, the function may be called again.
 */
export type RuntimeConfigUpdater = (current: RuntimeOpencodeConfig) => JsonRecord;
export type RuntimeConfigWriteListener = (config: ServerConfig, workspaceId: string) => void;

const TABLE_NAME = "runtime_opencode_configs";

const rows = createWorkspaceKvStore<RuntimeOpencodeConfig>({
  tableName: TABLE_NAME,
  valueColumn: "config_json",
  parse: parseRuntimeOpencodeConfig,
  serialize: (value) => JSON.stringify(value),
});

const writes = new KeyedChain<ServerConfig>();
const listeners = new Set<RuntimeConfigWriteListener>();
const reportedListeners = new WeakSet<RuntimeConfigWriteListener>();
/** Time of the last change of each MCP entry, by row and name. A removed entry keeps its time. */
const mcpRevisions = perConfigState(() => new Map<string, Map<string, number>>());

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
  const revisions = mcpRevisions(config);
  const of = (id: string) => revisions.get(id)?.get(name) ?? null;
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

/**
 * Calls the listener after every write in this process that has changed a row. Changes by other processes count once
 * they are noticed. Returns the function that ends this.
 */
export function onRuntimeOpencodeConfigWrite(listener: RuntimeConfigWriteListener): () => void {
  listeners.add(listener);
  return () => void listeners.delete(listener);
}

export interface ForeignRuntimeConfigChange {
  workspaceId: string;
  before: RuntimeOpencodeConfig;
  after: RuntimeOpencodeConfig;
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
    const changes = foreignChanges(config).splice(0);
    for (const { workspaceId } of changes) notifyListeners(config, workspaceId);
    return changes;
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
    for (const change of changes) announce(config, change);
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
    announce(config, change);
    return { config: change.config, changed: change.changed };
  });
}

interface RowChange extends RuntimeConfigWriteResult {
  workspaceId: string;
  previousText: string;
  updatedAt: number;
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
  return { workspaceId, config: next, changed, previousText: row?.valueJson ?? "{}", updatedAt };
}

/** The text of each row that this server has last written or noticed. */
const knownTexts = perConfigState(() => new Map<string, string>());
const foreignChanges = perConfigState((): ForeignRuntimeConfigChange[] => []);

/** Records a foreign change if the text differs from the known one. The first text of a row is no change. */
function noteRowText(config: ServerConfig, workspaceId: string, text: string, updatedAt: number): void {
  const known = knownTexts(config).get(workspaceId);
  knownTexts(config).set(workspaceId, text);
  if (known === undefined || known === text) return;
  const before = parseRuntimeOpencodeConfig(known);
  const after = parseRuntimeOpencodeConfig(text);
  moveMcpRevisions(config, workspaceId, runtimeMcpMap(before), runtimeMcpMap(after), updatedAt);
  foreignChanges(config).push({ workspaceId, before, after });
}

/** Reports a change. Must be called only once the change is stored for good. */
function announce(config: ServerConfig, { workspaceId, ...change }: RowChange): void {
  if (!change.changed) return;
  // The text before this change may already contain another server's change.
  if (knownTexts(config).has(workspaceId)) {
    noteRowText(config, workspaceId, change.previousText, change.updatedAt);
    knownTexts(config).set(workspaceId, rows.serialize(change.config));
  }
  // Parsed from the text, as the updater may have changed the value that it was given.
  const previous = runtimeMcpMap(parseRuntimeOpencodeConfig(change.previousText));
  moveMcpRevisions(config, workspaceId, previous, runtimeMcpMap(change.config), change.updatedAt);
  notifyListeners(config, workspaceId);
}

function moveMcpRevisions(
  config: ServerConfig,
  workspaceId: string,
  previous: JsonRecord,
  next: JsonRecord,
  updatedAt: number,
): void {
  const revisions = mcpRevisions(config);
  const row = revisions.get(workspaceId) ?? new Map<string, number>();
  revisions.set(workspaceId, row);
  for (const name of new Set([...Object.keys(previous), ...Object.keys(next)])) {
    const changed = JSON.stringify(ownEntry(previous, name)) !== JSON.stringify(ownEntry(next, name));
    if (changed) row.set(name, updatedAt);
  }
}

/**
 * Calls the listeners. The row is stored by now, so a failing listener must neither make the write fail nor stop the
 * other listeners.
 */
function notifyListeners(config: ServerConfig, workspaceId: string): void {
  for (const listener of [...listeners]) {
    // An async function turns both a thrown error and a rejection into a rejection. The listener still runs at once.
    const called = (async () => listener(config, workspaceId))();
    called.catch((error) => {
      if (reportedListeners.has(listener)) return;
      reportedListeners.add(listener);
      process.stderr.write(`A listener for engine configuration changes failed: ${errorMessage(error)}\n`);
    });
  }
}

/** Reads an entry by a name from outside: "constructor" must not find an inherited member. */
function ownEntry(map: JsonRecord, name: string): unknown {
  return Object.hasOwn(map, name) ? map[name] : undefined;
}
