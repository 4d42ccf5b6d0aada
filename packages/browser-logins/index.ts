// Sign-ins of installed browsers: everything that needs no file. `files.ts` reads them.
export { importSourceAvailability, type SourceAvailability } from "./availability.ts";
export type { LoginCookie, LoginSource } from "./records.ts";
export { cookiesForSites, groupCookiesIntoSites, type LoginSite, registrableDomain } from "./sites.ts";
export { cookieAddress, fromStoreCookie, type StoreCookie, toStoreCookie } from "./store-cookies.ts";
