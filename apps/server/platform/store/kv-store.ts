// Tables of the runtime database that hold one JSON document per row.
import type { Statement } from "better-sqlite3";
import { isRecord } from "../base/util.ts";
import type { ServerConfig } from "../model/types.ts";
import {
  databaseFileExists,
  hasSharedConnection,
  type RuntimeDatabase,
  readExisting,
  runtimeDb,
  runtimeDbPath,
  shareUnlessFailed,
} from "./runtime-db.ts";

export interface WorkspaceKvStoreOptions<T> {
  tableName: string;
  valueColumn: string;
  /** A column that holds the same number in every row; name, definition and value become part of the SQL. */
  extraColumns?: { schemaVersion?: { name: string; definition: string; value: number } };
  /** Decides what a malformed document reads as: a default, or a failure. */
  parse(text: string): T;
  serialize(value: T): string;
}

export interface KvRow<T> {
  valueJson: string;
  updatedAt: number | null;
  value: T;
}

export interface WorkspaceKvStore<T> {
  serialize(value: T): string;
  getRow(config: ServerConfig, workspaceId: string): Promise<KvRow<T> | undefined>;
  get(config: ServerConfig, workspaceId: string): Promise<T | undefined>;
  /** A read that leaves no trace: no file, no table, no cached connection. */
  getExisting(config: ServerConfig, workspaceId: string): Promise<T | undefined>;
  has(config: ServerConfig, workspaceId: string): Promise<boolean>;
  set(config: ServerConfig, workspaceId: string, value: T, updatedAt?: number): Promise<void>;
  setSerialized(
    config: ServerConfig,
    workspaceId: string,
    valueJson: string,
    updatedAt: number,
  ): Promise<void>;
  /** The open table, made when missing. */
  open(config: ServerConfig): Promise<KvTable<T>>;
}

/** Its operations never wait, so a read and the write that follows from it admit nobody in between. */
export interface KvTable<T> {
  getRow(workspaceId: string): KvRow<T> | undefined;
  has(workspaceId: string): boolean;
  set(workspaceId: string, value: T, updatedAt?: number): void;
  setSerialized(workspaceId: string, valueJson: string, updatedAt: number): void;
}

interface TableStatements {
  read: Statement<[string]>;
  upsert: Statement<[string, string, number]>;
}

/** By database path, then by table name. */
const tables = new Map<string, Map<string, Promise<TableStatements>>>();

export function createWorkspaceKvStore<T>(options: WorkspaceKvStoreOptions<T>): WorkspaceKvStore<T> {
  const sql = buildSql(options);

  const decode = (found: unknown): KvRow<T> | undefined => {
    if (!isRecord(found) || typeof found.valueJson !== "string") return undefined;
    const updatedAt = typeof found.updatedAt === "number" ? found.updatedAt : null;
    return { valueJson: found.valueJson, updatedAt, value: options.parse(found.valueJson) };
  };

  const openAt = async (path: string): Promise<KvTable<T>> => {
    const { read, upsert } = await tableStatements(path, options.tableName, sql);
    const setSerialized = (workspaceId: string, valueJson: string, updatedAt: number) =>
      void upsert.run(workspaceId, valueJson, updatedAt);
    return {
      getRow: (workspaceId) => decode(read.get(workspaceId)),
      has: (workspaceId) => read.get(workspaceId) !== undefined,
      set: (workspaceId, value, updatedAt = Date.now()) =>
        setSerialized(workspaceId, options.serialize(value), updatedAt),
      setSerialized,
    };
  };

  const openForReading = async (config: ServerConfig): Promise<KvTable<T> | undefined> => {
    const path = runtimeDbPath(config);
    // A connection without a file on disk belongs to a write that is creating it.
    if (!hasSharedConnection(path) && !(await databaseFileExists(path))) return undefined;
    return openAt(path);
  };

  const open = (config: ServerConfig) => openAt(runtimeDbPath(config));
  const getRow = async (config: ServerConfig, workspaceId: string) =>
    (await openForReading(config))?.getRow(workspaceId);

  return {
    serialize: (value) => options.serialize(value),
    open,
    getRow,
    get: async (config, workspaceId) => (await getRow(config, workspaceId))?.value,
    has: async (config, workspaceId) => (await openForReading(config))?.has(workspaceId) ?? false,
    set: async (config, workspaceId, value, updatedAt) =>
      (await open(config)).set(workspaceId, value, updatedAt),
    setSerialized: async (config, workspaceId, valueJson, updatedAt) =>
      (await open(config)).setSerialized(workspaceId, valueJson, updatedAt),
    getExisting: async (config, workspaceId) => {
      const path = runtimeDbPath(config);
      if (!(await databaseFileExists(path))) return undefined;
      const found = readExisting(path, (database) =>
        hasTable(database, options.tableName) ? database.prepare(sql.read).get(workspaceId) : undefined,
      );
      return decode(found)?.value;
    },
  };
}

/** What this process holds open for a database path. */
export function runtimeDbCacheStats(path: string): { connectionEntries: number; tableEntries: number } {
  return {
    connectionEntries: hasSharedConnection(path) ? 1 : 0,
    tableEntries: tables.get(path)?.size ?? 0,
  };
}

type TableSql = Record<"create" | "read" | "upsert", string>;

function buildSql<T>({ tableName, valueColumn, extraColumns }: WorkspaceKvStoreOptions<T>): TableSql {
  const extra = extraColumns?.schemaVersion;
  assertIdentifier("table name", tableName);
  assertIdentifier("value column", valueColumn);
  if (extra) assertIdentifier("extra column", extra.name);

  const columns = [
    "workspace_id TEXT PRIMARY KEY NOT NULL",
    `${valueColumn} TEXT NOT NULL`,
    ...(extra ? [`${extra.name} ${extra.definition}`] : []),
    "updated_at INTEGER NOT NULL",
  ];
  const written = [valueColumn, ...(extra ? [extra.name] : []), "updated_at"];
  const values = ["?", "?", ...(extra ? [String(extra.value)] : []), "?"];
  return {
    create: `CREATE TABLE IF NOT EXISTS ${tableName} (${columns.join(", ")})`,
    read: `SELECT ${valueColumn} AS valueJson, updated_at AS updatedAt FROM ${tableName} WHERE workspace_id = ?`,
    upsert:
      `INSERT INTO ${tableName} (workspace_id, ${written.join(", ")}) VALUES (${values.join(", ")}) ` +
      `ON CONFLICT (workspace_id) DO UPDATE SET ${written.map((name) => `${name} = excluded.${name}`).join(", ")}`,
  };
}

function assertIdentifier(label: string, value: string): void {
  if (!/^[A-Za-z_][A-Za-z0-9_]*$/.test(value)) throw new Error(`Invalid ${label}: ${value}`);
}

function tableStatements(path: string, tableName: string, sql: TableSql): Promise<TableStatements> {
  const known = tables.get(path) ?? new Map<string, Promise<TableStatements>>();
  tables.set(path, known);
  return shareUnlessFailed(known, tableName, async () => {
    const database = await runtimeDb(path);
    database.exec(sql.create);
    return { read: database.prepare(sql.read), upsert: database.prepare(sql.upsert) };
  });
}

function hasTable(database: RuntimeDatabase, name: string): boolean {
  const query = "SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ? COLLATE NOCASE";
  return database.prepare(query).get(name) !== undefined;
}
