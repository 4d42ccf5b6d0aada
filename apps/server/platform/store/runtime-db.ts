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
 * What the library offers, without `get`: after a lock has refused a statement, its next `get` answers for the
 * parameters that were refused.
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

/** How long a statement waits for another program's lock. It blocks the whole server. */
const BLOCKING_WAIT_MS = 20;
const LONGEST_PAUSE_MS = 200;
const LOCK_LIMIT_MS = 15_000;

/** By path; a connection lives as long as the process, or as its file stands there. */
const connections = new Map<string, Promise<RuntimeDatabase>>();
/** By path, the file that the connection is to. */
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

/** The connection that all tables of a file share. */
export function runtimeDb(path: string): Promise<RuntimeDatabase> {
  // Somebody has unpacked a backup, or begun anew. What goes into the old file is lost, and its journal, which has the
  // same name, would damage the new one.
  const [known, present] = [openFiles.get(path), fileAt(path)];
  if (known !== undefined && present !== undefined && known !== present) connections.delete(path);
  return shareUnlessFailed(connections, path, () => openRuntimeSqliteDatabase(path));
}

export function hasSharedConnection(path: string): boolean {
  return connections.has(path);
}

/** Opens the file for reading and writing, and makes it and its folders when they are missing. */
export async function openRuntimeSqliteDatabase(path: string): Promise<RuntimeDatabase> {
  await ensureDir(dirname(path), 0o700);
  keepFilePrivate(path);
  const database = explainingDamage(path, openDatabase(path, BLOCKING_WAIT_MS));
  openFiles.set(path, fileAt(path) ?? 0n);
  // A credential that was removed must not stand on in the unused parts of the file.
  database.exec("PRAGMA secure_delete = ON");
  // The file itself is read only now.
  await whenUnlocked(() => database.prepare("SELECT 1 FROM sqlite_master").all());
  return database;
}

/** Tells it from another one that takes its place while it is open. */
function fileAt(path: string): bigint | undefined {
  return statSync(path, { bigint: true, throwIfNoEntry: false })?.ino;
}

/** A damaged part may be read only long after the file was opened. */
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

/** The library says "file is not a database", and not which. */
function explainDamage<T>(path: string, work: () => T): T {
  try {
    return work();
  } catch (error) {
    if (!/^SQLITE_(NOTADB|CORRUPT)/.test(errorCode(error) ?? "")) throw error;
    const advice = "put back a copy, or move it away to begin with empty settings";
    throw new ApiError(503, "settings_damaged", `${path} is damaged; ${advice}.`, { path });
  }
}

/** The library's own failure has no code and tells no path. */
export function openDatabase(path: string, timeout: number, address = path): RuntimeDatabase {
  try {
    return new Database(address, { timeout });
  } catch (cause) {
    if (errorCode(cause)) throw cause;
    throw Object.assign(new Error(`${path} can't be opened`, { cause }), { code: "SQLITE_CANTOPEN", path });
  }
}

/** Tries again while another program has the file locked; in between the server goes on. */
export async function whenUnlocked<T>(work: () => T): Promise<T> {
  const end = performance.now() + LOCK_LIMIT_MS;
  for (let pause = 5; ; pause = Math.min(pause * 2, LONGEST_PAUSE_MS)) {
    try {
      return work();
    } catch (error) {
      if (!errorCode(error)?.startsWith("SQLITE_BUSY") || performance.now() > end) throw error;
    }
    // This timer keeps the process alive: a start, or a last write, may wait for nothing else.
    await new Promise((resolve) => setTimeout(resolve, pause));
  }
}

/** Whether there is a file; a look-up that fails otherwise than by its absence fails here too. */
export async function databaseFileExists(path: string): Promise<boolean> {
  try {
    await stat(path);
    return true;
  } catch (error) {
    if (errorCode(error) === "ENOENT") return false;
    throw error;
  }
}

/** Reads an existing file over a connection of its own that can change nothing. */
export function readPassively<T>(path: string, read: (database: RuntimeDatabase) => T): Promise<T> {
  return readAndClose(path, "ro", read);
}

/**
 * Like `readPassively`, but a write that a killed process left half done is rolled back first: SQLite
 * refuses every reader until somebody with the right to write has done that.
 */
export async function readExisting<T>(path: string, read: (database: RuntimeDatabase) => T): Promise<T> {
  try {
    return await readPassively(path, read);
  } catch (error) {
    if (errorCode(error) !== "SQLITE_READONLY_ROLLBACK") throw error;
    return readAndClose(path, "rw", read);
  }
}

/** The value being made or ready under a key, so that concurrent first users share it. A failure is forgotten. */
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

/** Only an address can say how a file is to be opened; none of these modes creates one. */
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
 * The rows hold bearer tokens. SQLite would create the file readable for everybody; it gives the files it
 * makes beside it the permissions of the main one.
 */
export function keepFilePrivate(path: string): void {
  // Only a missing file is opened here: closing any descriptor of a file drops SQLite's locks on it.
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
    // Somebody else's file, or a file system without permissions: not ours to change, and still usable.
    if (!["EPERM", "EROFS", "ENOTSUP", "ENOENT"].includes(errorCode(error) ?? "")) throw error;
  }
}
