// Reads the cookie database of Chromium's family. The values are encrypted with a key that the system keeps for the
// browser.
import { createDecipheriv, hash, pbkdf2Sync } from "node:crypto";
import { hostsOfSites, type Query, type Row, sameSiteOf } from "./database.ts";
import type { ReadCookies, ReadOptions } from "./firefox-cookies.ts";
import type { LoginCookie } from "./records.ts";

/**
 * Converts a time to seconds since 1970. The database has microseconds since 1601, more than a number holds exactly, so
 * SQLite does the sum.
 */
const seconds = (column: string) => `${column} / 1000000 - 11644473600`;
const METADATA = `host_key, name, path, is_secure, is_httponly, samesite, has_expires,
  ${seconds("expires_utc")} AS expires, ${seconds("last_access_utc")} AS last_access`;

export function readChromiumCookieMetadata(query: Query): LoginCookie[] {
  return query(`SELECT ${METADATA} FROM cookies WHERE ${unpartitioned(query)}`).map(toCookie);
}

export function readChromiumCookies(
  query: Query,
  { key, sites, httpOnlyOnly }: ReadOptions & { key: ChromiumKey },
): ReadCookies {
  const rows = query(
    `SELECT ${METADATA}, value, encrypted_value FROM cookies WHERE ${unpartitioned(query)}
      AND host_key IN (SELECT value FROM json_each(?)) AND (is_httponly = 1 OR ?)`,
    [hostsOfSites(query, "cookies", "host_key", sites), httpOnlyOnly ? 0 : 1],
  );
  const [layout] = query("SELECT value FROM meta WHERE key = 'version'");
  const isBound = Number(layout?.value) >= HOST_BOUND_LAYOUT;
  const cookies = rows.flatMap((row) => {
    const value = openValue(row, key, isBound);
    return value === undefined ? [] : [{ ...toCookie(row), value }];
  });
  return { cookies, undecryptable: rows.length - cookies.length };
}

export type ChromiumKey = Buffer;

/** Makes the key from the password, with the browsers' own constants. */
export function deriveChromiumKey(password: string, { platform }: { platform: string }): ChromiumKey {
  return pbkdf2Sync(password, "saltysalt", platform === "darwin" ? 1003 : 1, 16, "sha1");
}

/** From this layout on, a value begins with the digest of its host, so that it can't be moved to another host. */
const HOST_BOUND_LAYOUT = 24;
const PREFIX = /^v1[01]$/;
const IV = Buffer.alloc(16, " ");

/** Decrypts a value. Returns undefined if this key doesn't open it. */
function openValue(row: Row, key: ChromiumKey, isBound: boolean): string | undefined {
  const sealed = bytesOf(row.encrypted_value);
  if (sealed.length === 0) return String(row.value ?? "");
  if (!PREFIX.test(sealed.toString("latin1", 0, 3))) return undefined;
  try {
    const decipher = createDecipheriv("aes-128-cbc", key, IV);
    const opened = Buffer.concat([decipher.update(sealed.subarray(3)), decipher.final()]);
    const digest = isBound ? hash("sha256", String(row.host_key), "buffer") : Buffer.alloc(0);
    if (!opened.subarray(0, digest.length).equals(digest)) return undefined;
    // A wrong key mostly yields bytes that are not text.
    return new TextDecoder("utf-8", { fatal: true }).decode(opened.subarray(digest.length));
  } catch {
    return undefined;
  }
}

function bytesOf(value: unknown): Buffer {
  if (value instanceof ArrayBuffer) return Buffer.from(value);
  return value instanceof Uint8Array ? Buffer.from(value) : Buffer.alloc(0);
}

/**
 * Returns the condition that leaves out cookies which a site has only inside one other site: they belong nowhere else.
 * Older layouts have none.
 */
function unpartitioned(query: Query): string {
  const columns = query("SELECT name FROM pragma_table_info('cookies')").map(({ name }) => name);
  return columns.includes("top_frame_site_key") ? "top_frame_site_key = ''" : "true";
}

function toCookie(row: Row): LoginCookie {
  return {
    host: String(row.host_key),
    name: String(row.name),
    path: String(row.path || "/"),
    secure: row.is_secure === 1,
    httpOnly: row.is_httponly === 1,
    sameSite: sameSiteOf(row.samesite),
    expiresAt: row.has_expires === 1 ? Number(row.expires) : null,
    lastAccessedAt: Math.max(0, Number(row.last_access)),
  };
}
