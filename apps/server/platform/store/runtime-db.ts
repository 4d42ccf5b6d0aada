// The one SQLite file with the server's state: where it lies and how it is opened.
import { chmodSync, closeSync, openSync, realpathSync, statSync } from "node:fs";
import { stat } from "node:fs/promises";
import { dirname, join, resolve } from "node:path";
import { pathToFileURL } from "node:url";
import { envText } from "@tidewell/base/env.ts";
import { ApiError, errorCode } from "@tidewell/base/errors.ts";
import { ensureDir } from "@tidewell/base/own-files.ts";
import { nonBlank } from "@tidewell/base/values.ts";
import { tidewellConfigDir } from "@tidewell/paths";
import Database from "libsql";
import type { ServerConfig } from "../model/types.ts";

/**
 * The library's interface, but without `get`. After a lock has refused a statement, its next `get` answers for the
 * refused parameters.
 */
export interface RuntimeDatabase {
  readonly inTransaction: boolean;
  exec(sql: string): unknown;
  prepare(sql: string): RuntimeStatement;
  close(): unknown;
}

export interface RuntimeStatement {
  all(...parameters: readonly unknown[]): unknown[];
  run(...parameters: readonly unknown[]): unknown;
}

/** How long a statement waits for another program's lock. Short, as this wait blocks the whole server. */
const BLOCKING_WAIT_MS = 20;
const LONGEST_PAUSE_MS = 200;
const LOCK_LIMIT_MS = 15_000;

/** Connections by path. A connection lives as long as the process, or until another file takes the place of its own. */
const connections = new Map<string, Promise<RuntimeDatabase>>();
/** The inode of the file that each connection has open, by path. */
const openFiles = new Map<string, bigint>();

export function runtimeDbPath(config: Pick<ServerConfig, "configPath">): string {
  const override = envText("TIDEWELL_RUNTIME_DB");
  if (override) return resolve(override);
  const configPath = nonBlank(config.configPath);
  return join(configPath ? dirname(configPath) : tidewellConfigDir(), "runtime.sqlite");
}

export function runtimeStorageDir(config: Pick<ServerConfig, "configPath">): string {
  return dirname(runtimeDbPath(config));
}

/** Returns the connection that all tables of a file share. */
export function runtimeDb(path: string): Promise<RuntimeDatabase> {
  // A different file means that somebody has unpacked a backup, or begun anew. Writes to the old file would be lost.
  // Its journal, which has the same name, would damage the new file.
  const [known, present] = [openFiles.get(path), fileAt(path)];
  if (known !== undefined && present !== undefined && known !== present) connections.delete(path);
  return shareUnlessFailed(connections, path, () => openRuntimeSqliteDatabase(path));
}

export function hasSharedConnection(path: string): boolean {
  return connections.has(path);
}

/** Opens the file for reading and writing. Makes the file and its folders if they are missing. */
export async function openRuntimeSqliteDatabase(path: string): Promise<RuntimeDatabase> {
  await ensureDir(dirname(path), 0o700);
  keepFilePrivate(path);
  const database = explainingDamage(path, openDatabase(path, BLOCKING_WAIT_MS));
  openFiles.set(path, fileAt(path) ?? 0n);
  // Overwrites removed rows. Otherwise a removed credential would stay in unused parts of the file.
  database.exec("PRAGMA secure_delete = ON");
  // This query makes SQLite read the file, which opening alone doesn't do.
  await whenUnlocked(() => database.prepare("SELECT 1 FROM sqlite_master").all());
  return database;
}

/** Returns the file's inode, which changes when another file takes its place. */
function fileAt(path: string): bigint | undefined {
  return statSync(path, { bigint: true, throwIfNoEntry: false })?.ino;
}

/** Explains damage in every call, as a damaged part may be read long after the file was opened. */
function explainingDamage(path: string, database: RuntimeDatabase): RuntimeDatabase {
  const explain = <T>(work: () => T) => explainDamage(path, work);
  return {
    get inTransaction() {
      return database.inTransaction;
    },
    exec: (sql) => explain(() => database.exec(sql)),
    prepare(sql) {
      const statement = explain(() => database.prepare(sql));
      return {
        all: (...parameters) => explain(() => statement.all(...parameters)),
        run: (...parameters) => explain(() => statement.run(...parameters)),
      };
    },
    close: () => database.close(),
  };
}

/** Adds the file's path: the library only says "file is not a database". */
function explainDamage<T>(path: string, work: () => T): T {
  try {
    return work();
  } catch (error) {
    if (!/^SQLITE_(NOTADB|CORRUPT)/.test(errorCode(error) ?? "")) throw error;
    const advice = "put back a copy, or move it away to begin with empty settings";
    throw new ApiError(503, "settings_damaged", `${path} is damaged; ${advice}.`, { path });
  }
}

/** Adds a code and the path, which the library's own error lacks. */
export function openDatabase(path: string, timeout: number, address = path): RuntimeDatabase {
  try {
    return new Database(address, { timeout });
  } catch (cause) {
    if (errorCode(cause)) throw cause;
    throw Object.assign(new Error(`${path} can't be opened`, { cause }), { code: "SQLITE_CANTOPEN", path });
  }
}

/** Tries again while another program has locked the file. The server works on between the tries. */
export async function whenUnlocked<T>(work: () => T): Promise<T> {
  const end = performance.now() + LOCK_LIMIT_MS;
  for (let pause = 5; ; pause = Math.min(pause * 2, LONGEST_PAUSE_MS)) {
    try {
      return work();
    } catch (error) {
      if (!errorCode(error)?.startsWith("SQLITE_BUSY") || performance.now() > end) throw error;
    }
    // Not unref'ed: a start, or a last write, may have nothing else that keeps the process alive.
    await new Promise((resolve) => setTimeout(resolve, pause));
  }
}

/** Whether the file exists. Throws if the look-up fails for another reason than its absence. */
export async function databaseFileExists(path: string): Promise<boolean> {
  try {
    await stat(path);
    return true;
  } catch (error) {
    if (errorCode(error) === "ENOENT") return false;
    throw error;
  }
}

/** Reads an existing file over a separate connection, which can't change anything. */
export function readPassively<T>(path: string, read: (database: RuntimeDatabase) => T): Promise<T> {
  return readAndClose(path, "ro", read);
}

/**
 * Works like `readPassively`, but first rolls back a write that a killed process left half done. Until somebody with
 * the right to write has done that, SQLite refuses every reader.
 */
export async function readExisting<T>(path: string, read: (database: RuntimeDatabase) => T): Promise<T> {
  try {
    return await readPassively(path, read);
  } catch (error) {
    if (errorCode(error) !== "SQLITE_READONLY_ROLLBACK") throw error;
    return readAndClose(path, "rw", read);
  }
}

/** Returns the value for a key, or makes it. Concurrent first users share the same promise. A failure is forgotten. */
export function shareUnlessFailed<T>(
  values: Map<string, Promise<T>>,
  key: string,
  create: () => Promise<T>,
): Promise<T> {
  const known = values.get(key);
  if (known) return known;
  const value = create();
  values.set(key, value);
  value.catch(() => values.delete(key));
  return value;
}

/**
 * Reads over a connection of its own. Only an address can tell SQLite how to open a file; neither of these modes
 * creates one.
 */
function readAndClose<T>(
  path: string,
  mode: "ro" | "rw",
  read: (database: RuntimeDatabase) => T,
): Promise<T> {
  return whenUnlocked(() => {
    const database = openDatabase(path, BLOCKING_WAIT_MS, `${pathToFileURL(path).href}?mode=${mode}`);
    try {
      return read(database);
    } finally {
      database.close();
    }
  });
}

/**
 * Makes the file private, as its rows hold bearer tokens. SQLite would create a file that everybody can read. The files
 * that SQLite makes beside it get the same permissions.
 */
export function keepFilePrivate(path: string): void {
  // Open only a missing file: closing any descriptor of a file drops SQLite's locks on it.
  if (!statSync(path, { throwIfNoEntry: false })) closeSync(openSync(path, "a", 0o600));
  const file = realpathSync(path);
  for (const suffix of ["", "-wal", "-shm", "-journal"]) removeForeignAccess(file + suffix);
}

function removeForeignAccess(path: string): void {
  const found = statSync(path, { throwIfNoEntry: false });
  if (!found?.isFile() || (found.mode & 0o077) === 0) return;
  try {
    chmodSync(path, found.mode & 0o700);
  } catch (error) {
    // The file belongs to another user, or the file system has no permissions. The file stays usable unchanged.
    if (!["EPERM", "EROFS", "ENOTSUP", "ENOENT"].includes(errorCode(error) ?? "")) throw error;
  }
}
