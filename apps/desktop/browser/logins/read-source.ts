// Reads the cookies of a profile once.
import type { LoginCookie, LoginSource } from "@tidewell/browser-logins";
import {
  type CookieDatabase,
  type Query,
  queryOf,
  readChromiumCookieMetadata,
  readChromiumCookies,
  readFirefoxCookieMetadata,
  readFirefoxCookies,
} from "@tidewell/browser-logins/files";
import { copyStableSource, removeSnapshot } from "./snapshot.ts";
import type { LoginSources } from "./sources.ts";

export interface SourceRead {
  cookies: LoginCookie[];
  /** Number of cookies that are missing in the list because their values could not be read. */
  undecryptable: number;
  /** Fingerprint of the files as they were read. */
  fingerprint: string;
}

export type SourceReader = (source: LoginSource, wanted: Wanted) => Promise<SourceRead>;

/** What to read. Values come only with cookies that no script of a page can read, as those of sign-ins are. */
type Wanted = { sites: readonly string[] } | { metadataOnly: true };

export function createSourceReader(
  sources: Pick<LoginSources, "chromiumKey">,
  openDatabase: (path: string) => CookieDatabase,
): SourceReader {
  const readCookies = async (source: LoginSource, wanted: Wanted, query: Query) => {
    const isFirefox = source.browser === "firefox";
    if ("metadataOnly" in wanted) {
      const cookies = isFirefox ? readFirefoxCookieMetadata(query) : readChromiumCookieMetadata(query);
      return { cookies, undecryptable: 0 };
    }
    const options = { sites: wanted.sites, httpOnlyOnly: true };
    if (isFirefox) return readFirefoxCookies(query, options);
    return readChromiumCookies(query, { ...options, key: await sources.chromiumKey(source) });
  };
  return async function readSourceCookies(source, wanted) {
    const { folder, path, fingerprint } = await copyStableSource(source.path);
    try {
      const database = openDatabase(path);
      try {
        return { ...(await readCookies(source, wanted, queryOf(database))), fingerprint };
      } finally {
        database.close();
      }
    } finally {
      await removeSnapshot(folder);
    }
  };
}
