// Makes cookie databases like Firefox's, for trials without a person's own.
import Database from "libsql";

export interface FirefoxStoreCookie {
  name: string;
  value: string;
  host: string;
  path?: string;
  /** Seconds since 1970, as in the next field. */
  expiresAt?: number;
  lastAccessedAt?: number;
  secure?: boolean;
  httpOnly?: boolean;
  /** 0 for none, 1 for lax, 2 for strict. */
  sameSite?: number;
}

/** Writes the file, which then holds these cookies and no others. */
export function writeFirefoxStore(path: string, cookies: readonly FirefoxStoreCookie[]): void {
  const database = new Database(path);
  try {
    database.exec(`BEGIN;
      DROP TABLE IF EXISTS moz_cookies;
      CREATE TABLE moz_cookies (id INTEGER PRIMARY KEY, originAttributes TEXT NOT NULL DEFAULT '', name TEXT,
        value TEXT, host TEXT, path TEXT, expiry INTEGER, lastAccessed INTEGER, creationTime INTEGER,
        isSecure INTEGER, isHttpOnly INTEGER, sameSite INTEGER);`);
    const insert = database.prepare(
      `INSERT INTO moz_cookies (name, value, host, path, expiry, lastAccessed, creationTime, isSecure, isHttpOnly,
        sameSite) VALUES (?, ?, ?, ?, ?, ?, 0, ?, ?, ?)`,
    );
    for (const { name, value, host, path: place = "/", ...more } of cookies) {
      const { expiresAt = 0, lastAccessedAt = 0, secure, httpOnly, sameSite = 0 } = more;
      const times = [expiresAt, lastAccessedAt * 1_000_000];
      const flags = [secure, httpOnly].map((flag) => (flag ? 1 : 0));
      insert.run(name, value, host, place, ...times, ...flags, sameSite);
    }
    database.exec("COMMIT");
  } finally {
    database.close();
  }
}
