// Finds the profiles of installed browsers and reads their cookie databases. It changes none of them.

export {
  type ChromiumKey,
  deriveChromiumKey,
  readChromiumCookieMetadata,
  readChromiumCookies,
} from "./chromium-cookies.ts";
export {
  type CookieDatabase,
  openCookieDatabase,
  type Query,
  queryOf,
  sqliteCompanionFiles,
} from "./database.ts";
export {
  type ReadCookies,
  type ReadOptions,
  readFirefoxCookieMetadata,
  readFirefoxCookies,
} from "./firefox-cookies.ts";
export { type FirefoxStoreCookie, writeFirefoxStore } from "./firefox-store.ts";
export { chromiumProfileCandidates, firefoxProfileCandidates } from "./profiles.ts";
