// Tables of the runtime database that hold one JSON document in each row.

import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { isRecord } from "@tidewell/base/values.ts";
import type { ServerConfig } from "../model/types.ts";
import {
  databaseFileExists,
  hasSharedConnection,
  type RuntimeDatabase,
  type RuntimeStatement,
  readExisting,
  runtimeDb,
  runtimeDbPath,
  shareUnlessFailed,
  whenUnlocked,
} from "./runtime-db.ts";

export interface WorkspaceKvStoreOptions<T> {
  tableName: string;
  valueColumn: string;
  /**
   * A column with the same number in every row. Name, definition and value become part of the SQL. An older table gets
   * the column added, which SQLite allows only if the definition permits null or has a default.
   */
  extraColumns?: { schemaVersion?: { name: string; definition: string; value: number } };
  /** Reads a document. For a malformed one, returns a default or throws. */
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
  /** Reads without a trace: makes no file, no table and no cached connection. */
  getExisting(config: ServerConfig, workspaceId: string): Promise<T | undefined>;
  has(config: ServerConfig, workspaceId: string): Promise<boolean>;
  /** Lists the ids of all rows, also of workspaces that are gone. */
  workspaceIds(config: ServerConfig): Promise<string[]>;
  set(config: ServerConfig, workspaceId: string, value: T, updatedAt?: number): Promise<void>;
  setSerialized(
    config: ServerConfig,
    workspaceId: string,
    valueJson: string,
    updatedAt: number,
  ): Promise<void>;
  /**
   * Reads and writes in one transaction, which no other server on the same file can interrupt. If another program holds
   * the file, `work` may run again. So it must only compute.
   */
  transact<R>(config: ServerConfig, work: (table: KvTable<T>) => R): Promise<R>;
}

export interface KvTable<T> {
  getRow(workspaceId: string): KvRow<T> | undefined;
  has(workspaceId: string): boolean;
  workspaceIds(): string[];
  set(workspaceId: string, value: T, updatedAt?: number): void;
  setSerialized(workspaceId: string, valueJson: string, updatedAt: number): void;
}

type TableStatements = Record<"read" | "list" | "upsert", RuntimeStatement>;

interface OpenTables {
  database: RuntimeDatabase;
  /** Prepared statements by table name. */
  statements: Map<string, Promise<TableStatements>>;
}

/** Open tables by database path. */
const tables = new Map<string, OpenTables>();
/** Writes by database path. They keep their order while one waits for a lock. */
const writes = new KeyedChain();

export function createWorkspaceKvStore<T>(options: WorkspaceKvStoreOptions<T>): WorkspaceKvStore<T> {
  const sql = buildSql(options);

  const decode = (found: unknown): KvRow<T> | undefined => {
    if (!isRecord(found) || typeof found.valueJson !== "string") return undefined;
    const updatedAt = typeof found.updatedAt === "number" ? found.updatedAt : null;
    return { valueJson: found.valueJson, updatedAt, value: options.parse(found.valueJson) };
  };

  const openAt = async (path: string): Promise<{ database: RuntimeDatabase; table: KvTable<T> }> => {
    const database = await runtimeDb(path);
    const { read, list, upsert } = await tableStatements(path, database, options.tableName, sql);
    const setSerialized = (workspaceId: string, valueJson: string, updatedAt: number) =>
      void upsert.run(workspaceId, valueJson, updatedAt);
    const table: KvTable<T> = {
      getRow: (workspaceId) => decode(read.all(workspaceId)[0]),
      has: (workspaceId) => read.all(workspaceId).length > 0,
      workspaceIds: () => list.all().flatMap((row) => (isRecord(row) ? [String(row.id)] : [])),
      set: (workspaceId, value, updatedAt = Date.now()) =>
        setSerialized(workspaceId, options.serialize(value), updatedAt),
      setSerialized,
    };
    return { database, table };
  };

  const read = async <R>(config: ServerConfig, look: (table: KvTable<T>) => R): Promise<R | undefined> => {
    const path = runtimeDbPath(config);
    // A connection without a file on disk belongs to a write that is creating the file.
    if (!hasSharedConnection(path) && !(await databaseFileExists(path))) return undefined;
    const opened = await openAt(path).catch(async (error) => {
      // A full or read-only disk takes no new table. Without a table nothing is stored, which is no failure.
      if (hasTable(await runtimeDb(path), options.tableName)) throw error;
      return undefined;
    });
    return opened && whenUnlocked(() => look(opened.table));
  };

  const transact = <R>(config: ServerConfig, work: (table: KvTable<T>) => R): Promise<R> => {
    const path = runtimeDbPath(config);
    return writes.run(path, async () => {
      const { database, table } = await openAt(path);
      return whenUnlocked(() => inTransaction(database, () => work(table)));
    });
  };

  const getRow = (config: ServerConfig, workspaceId: string) =>
    read(config, (table) => table.getRow(workspaceId));

  return {
    serialize: (value) => options.serialize(value),
    transact,
    getRow,
    get: async (config, workspaceId) => (await getRow(config, workspaceId))?.value,
    has: async (config, workspaceId) => (await read(config, (table) => table.has(workspaceId))) ?? false,
    workspaceIds: async (config) => (await read(config, (table) => table.workspaceIds())) ?? [],
    set: (config, workspaceId, value, updatedAt) =>
      transact(config, (table) => table.set(workspaceId, value, updatedAt)),
    setSerialized: (config, workspaceId, valueJson, updatedAt) =>
      transact(config, (table) => table.setSerialized(workspaceId, valueJson, updatedAt)),
    getExisting: async (config, workspaceId) => {
      const path = runtimeDbPath(config);
      if (!(await databaseFileExists(path))) return undefined;
      const found = await readExisting(path, (database) =>
        hasTable(database, options.tableName) ? database.prepare(sql.read).all(workspaceId)[0] : undefined,
      );
      return decode(found)?.value;
    },
  };
}

/**
 * Runs a transaction. The library's own `transaction` hides why a write has failed if SQLite has undone it by itself,
 * as on a full disk.
 */
function inTransaction<R>(database: RuntimeDatabase, work: () => R): R {
  database.exec("BEGIN IMMEDIATE");
  try {
    const result = work();
    database.exec("COMMIT");
    return result;
  } catch (error) {
    if (database.inTransaction) database.exec("ROLLBACK");
    throw error;
  }
}

/** Counts what this process holds open for a database path. */
export function runtimeDbCacheStats(path: string): { connectionEntries: number; tableEntries: number } {
  return {
    connectionEntries: hasSharedConnection(path) ? 1 : 0,
    tableEntries: tables.get(path)?.statements.size ?? 0,
  };
}

type TableSql = Record<"create" | "read" | "list" | "upsert", string> & {
  added?: { column: string; alter: string };
};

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
    added: extra && {
      column: extra.name,
      alter: `ALTER TABLE ${tableName} ADD COLUMN ${extra.name} ${extra.definition}`,
    },
    read: `SELECT ${valueColumn} AS valueJson, updated_at AS updatedAt FROM ${tableName} WHERE workspace_id = ?`,
    list: `SELECT workspace_id AS id FROM ${tableName}`,
    upsert:
      `INSERT INTO ${tableName} (workspace_id, ${written.join(", ")}) VALUES (${values.join(", ")}) ` +
      `ON CONFLICT (workspace_id) DO UPDATE SET ${written.map((name) => `${name} = excluded.${name}`).join(", ")}`,
  };
}

function assertIdentifier(label: string, value: string): void {
  if (!/^[A-Za-z_][A-Za-z0-9_]*$/.test(value)) throw new Error(`Invalid ${label}: ${value}`);
}

function tableStatements(
  path: string,
  database: RuntimeDatabase,
  tableName: string,
  sql: TableSql,
): Promise<TableStatements> {
  const known = tables.get(path);
  const open = known?.database === database ? known : { database, statements: new Map() };
  tables.set(path, open);
  return shareUnlessFailed(open.statements, tableName, () =>
    whenUnlocked(() => {
      database.exec(sql.create);
      if (sql.added) addMissingColumn(database, tableName, sql.added);
      return {
        read: database.prepare(sql.read),
        list: database.prepare(sql.list),
        upsert: database.prepare(sql.upsert),
      };
    }),
  );
}

function addMissingColumn(
  database: RuntimeDatabase,
  tableName: string,
  { column, alter }: { column: string; alter: string },
): void {
  const query = "SELECT 1 FROM pragma_table_info(?) WHERE name = ? COLLATE NOCASE";
  const isThere = () => database.prepare(query).all(tableName, column).length > 0;
  // Check again under the lock, as another server may be adding the column.
  if (!isThere()) inTransaction(database, () => isThere() || database.exec(alter));
}

function hasTable(database: RuntimeDatabase, name: string): boolean {
  const query = "SELECT 1 FROM sqlite_master WHERE type = 'table' AND name = ? COLLATE NOCASE";
  return database.prepare(query).all(name).length > 0;
}
