// Groups cookies by site as people know it: a registered domain with everything below it.
import { parse } from "tldts";
import type { LoginCookie } from "./records.ts";
import { categoryOf, type SiteCategory } from "./site-categories.ts";

export interface LoginSite {
  site: string;
  category: SiteCategory;
  /** Whether the site is ticked at first. False if a person should decide on purpose. */
  preselected: boolean;
  /** Seconds since 1970, or 0 if the browser doesn't say. */
  lastUsedAt: number;
}

/**
 * Returns the registered domain of a host, or an empty text if nobody can have registered it. IP addresses and
 * "localhost" stand for themselves.
 */
export function registrableDomain(host: string): string {
  const { domain, hostname, isIp } = parse(host.replace(/^\./, ""), { allowPrivateDomains: true });
  return domain ?? (hostname && (isIp || hostname === "localhost") ? hostname : "");
}

export function cookiesForSites(cookies: readonly LoginCookie[], sites: readonly string[]): LoginCookie[] {
  const wanted = new Set(sites);
  return cookies.filter(({ host }) => wanted.has(registrableDomain(host)));
}

/** Returns the sites in alphabetical order, without those whose cookies have all expired. */
export function groupCookiesIntoSites(
  cookies: readonly LoginCookie[],
  { now }: { now: number },
): LoginSite[] {
  const lastUses = new Map<string, number>();
  for (const { host, expiresAt, lastAccessedAt } of cookies) {
    const site = registrableDomain(host);
    if (!site || (expiresAt !== null && expiresAt * 1000 < now)) continue;
    lastUses.set(site, Math.max(lastUses.get(site) ?? 0, lastAccessedAt));
  }
  return [...lastUses.keys()].sort().map((site) => {
    const category = categoryOf(site);
    return { site, category, preselected: category === "ordinary", lastUsedAt: lastUses.get(site) ?? 0 };
  });
}
