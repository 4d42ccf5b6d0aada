// Opens copies of the browsers' cookie databases with SQLite.
import { existsSync } from "node:fs";
import { pathToFileURL } from "node:url";
import Database from "libsql";
import type { LoginCookie } from "./records.ts";
import { registrableDomain } from "./sites.ts";

export type Row = Record<string, unknown>;
/** Runs one statement and returns all its rows. */
export type Query = (sql: string, parameters?: readonly unknown[]) => Row[];

export interface CookieDatabase {
  prepare(sql: string): { all(...parameters: unknown[]): unknown[] };
  close(): void;
}

/**
 * Files to copy with a database. The index of the log is left out: SQLite rebuilds it, and a copied one would tell of
 * another program's locks.
 */
const COMPANIONS = ["-wal", "-journal"];

export function sqliteCompanionFiles(path: string): string[] {
  return COMPANIONS.map((suffix) => path + suffix).filter((file) => existsSync(file));
}

export function queryOf(database: CookieDatabase): Query {
  return (sql, parameters = []) =>
    database
      .prepare(sql)
      .all(...parameters)
      .map((row): Row => Object(row));
}

/**
 * Opens a database, which must be a copy. If the browser was killed, its half-written changes are rolled back before
 * reading.
 */
export function openCookieDatabase(path: string): CookieDatabase {
  const database = open(path, "ro");
  try {
    database.prepare("SELECT count(*) FROM sqlite_master").all();
    return database;
  } catch (error) {
    database.close();
    if (!String(Object(error).code).startsWith("SQLITE_READONLY")) throw error;
    return open(path, "rw");
  }
}

/** Opens by an address, as only that can say in which mode to open a file. Neither mode creates one. */
function open(path: string, mode: "ro" | "rw"): CookieDatabase {
  return new Database(`${pathToFileURL(path).href}?mode=${mode}`);
}

/**
 * Returns the hosts of a cookie table that belong to the given sites, as a JSON list for `IN (SELECT value FROM
 * json_each(?))`. They are compared one by one: a pattern would also match hosts that only look alike, and SQLite takes
 * a limited number of patterns.
 */
export function hostsOfSites(query: Query, table: string, column: string, sites: readonly string[]): string {
  const hosts = query(`SELECT DISTINCT ${column} AS host FROM ${table}`).map(({ host }) => String(host));
  return JSON.stringify(hosts.filter((host) => sites.includes(registrableDomain(host))));
}

/** Reads the SameSite value. All browsers use the same numbers; any other one means that the cookie doesn't say. */
export function sameSiteOf(stored: unknown): LoginCookie["sameSite"] {
  return stored === 0 ? "None" : stored === 1 ? "Lax" : stored === 2 ? "Strict" : undefined;
}
