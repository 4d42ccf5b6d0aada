// Signs the built-in browser out of one site, by removing all its cookies and whatever else the site has stored.
import { cookieAddress, fromStoreCookie, registrableDomain } from "@tidewell/browser-logins";
import type { CookieSession } from "./managed-cookies.ts";

/** Returns the number of removed cookies. */
export async function signOutOfSite(session: CookieSession, site: string): Promise<number> {
  const cookies = (await session.cookies.all()).filter(({ domain }) => registrableDomain(domain) === site);
  for (const cookie of cookies) {
    const address = cookieAddress(fromStoreCookie(cookie));
    await session.cookies.remove({ ...address, partitionKey: cookie.partitionKey });
  }
  for (const host of new Set(cookies.map(({ domain }) => domain.replace(/^\./, "")))) {
    for (const scheme of ["https", "http"]) await session.clear(`${scheme}://${host}`).catch(() => {});
  }
  return cookies.length;
}
