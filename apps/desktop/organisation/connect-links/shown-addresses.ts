// The addresses that a person must read before they agree to a connect link.
import type { ConnectLinkClaims } from "@tidewell/types";
import { getDomain } from "tldts";

/** Returns the organisation's address, and that of its control plane if it could belong to somebody else. */
export function shownAddresses({ baseUrl, apiBaseUrl }: ConnectLinkClaims["orvik"]): string[] {
  const isOneSite = apiBaseUrl === undefined || siteOf(apiBaseUrl) === siteOf(baseUrl);
  return (isOneSite ? [baseUrl] : [baseUrl, apiBaseUrl]).map(withoutLogin);
}

/** Returns the registered domain of an address. An IP address has none and stands for itself. */
function siteOf(url: string): string {
  const { hostname } = new URL(url);
  return getDomain(hostname, { allowPrivateDomains: true }) ?? hostname;
}

/** Removes user name and password, which can look like a host to which the address does not lead. */
function withoutLogin(address: string): string {
  const { username, password, origin } = new URL(address);
  return username || password ? origin : address;
}
