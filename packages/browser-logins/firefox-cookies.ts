// Reads the cookie database of Firefox, in its default context alone. Cookies with `originAttributes` are left out:
// they belong to containers, to private windows, or to a site inside one other site.
import { hostsOfSites, type Query, type Row, sameSiteOf } from "./database.ts";
import type { LoginCookie } from "./records.ts";

const METADATA = "host, name, path, isSecure, isHttpOnly, sameSite, expiry, lastAccessed";
const MICROSECONDS = 1_000_000;
/** From this layout on, the expiry is in milliseconds. */
const MILLISECOND_LAYOUT = 16;

export function readFirefoxCookieMetadata(query: Query): LoginCookie[] {
  const toCookie = cookieReader(query);
  return query(`SELECT ${METADATA} FROM moz_cookies WHERE originAttributes = ''`).map(toCookie);
}

export function readFirefoxCookies(query: Query, { sites, httpOnlyOnly }: ReadOptions): ReadCookies {
  const toCookie = cookieReader(query);
  const rows = query(
    `SELECT ${METADATA}, value FROM moz_cookies WHERE originAttributes = ''
      AND host IN (SELECT value FROM json_each(?)) AND (isHttpOnly = 1 OR ?)`,
    [hostsOfSites(query, "moz_cookies", "host", sites), httpOnlyOnly ? 0 : 1],
  );
  return {
    cookies: rows.map((row) => ({ ...toCookie(row), value: String(row.value ?? "") })),
    undecryptable: 0,
  };
}

export interface ReadOptions {
  sites: readonly string[];
  httpOnlyOnly: boolean;
}

export interface ReadCookies {
  cookies: LoginCookie[];
  /** Number of cookies left out because their values could not be read. */
  undecryptable: number;
}

function cookieReader(query: Query): (row: Row) => LoginCookie {
  const [layout] = query("SELECT user_version AS version FROM pragma_user_version");
  const perSecond = Number(layout?.version) >= MILLISECOND_LAYOUT ? 1000 : 1;
  return (row) => ({
    host: String(row.host),
    name: String(row.name),
    path: String(row.path || "/"),
    secure: row.isSecure === 1,
    httpOnly: row.isHttpOnly === 1,
    sameSite: sameSiteOf(row.sameSite),
    expiresAt: Number(row.expiry) / perSecond || null,
    lastAccessedAt: Number(row.lastAccessed) / MICROSECONDS,
  });
}
