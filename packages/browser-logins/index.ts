// Sign-ins of installed browsers: what can be said and done without touching a file. For reading them, see `files.ts`.
export { importSourceAvailability, type SourceAvailability } from "./availability.ts";
export type { LoginCookie, LoginSource } from "./records.ts";
export { cookiesForSites, groupCookiesIntoSites, type LoginSite, registrableDomain } from "./sites.ts";
export { cookieAddress, fromStoreCookie, type StoreCookie, toStoreCookie } from "./store-cookies.ts";
