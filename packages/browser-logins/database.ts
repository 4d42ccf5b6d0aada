// Copies of the browsers' cookie databases, as SQLite reads them.
import { existsSync } from "node:fs";
import { pathToFileURL } from "node:url";
import Database from "libsql";
import type { LoginCookie } from "./records.ts";
import { registrableDomain } from "./sites.ts";

export type Row = Record<string, unknown>;
/** Runs one statement and answers all its rows. */
export type Query = (sql: string, parameters?: readonly unknown[]) => Row[];

export interface CookieDatabase {
  prepare(sql: string): { all(...parameters: unknown[]): unknown[] };
  close(): void;
}

/** The index of the log is left out: SQLite rebuilds it, and a copied one would tell of another program's locks. */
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

/** Only for copies: what the browser left half written when it was killed has to be rolled back before reading. */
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

/** Only an address can say how a file is to be opened; neither mode creates one. */
function open(path: string, mode: "ro" | "rw"): CookieDatabase {
  return new Database(`${pathToFileURL(path).href}?mode=${mode}`);
}

/**
 * The hosts of a cookie table that belong to the given sites, as a JSON list for `IN (SELECT value FROM json_each(?))`.
 * Compared one by one: a pattern would also find what only looks alike, and SQLite takes a limited number of them.
 */
export function hostsOfSites(query: Query, table: string, column: string, sites: readonly string[]): string {
  const hosts = query(`SELECT DISTINCT ${column} AS host FROM ${table}`).map(({ host }) => String(host));
  return JSON.stringify(hosts.filter((host) => sites.includes(registrableDomain(host))));
}

/** The same numbers in all browsers; others stand for a cookie that doesn't say. */
export function sameSiteOf(stored: unknown): LoginCookie["sameSite"] {
  return stored === 0 ? "None" : stored === 1 ? "Lax" : stored === 2 ? "Strict" : undefined;
}
