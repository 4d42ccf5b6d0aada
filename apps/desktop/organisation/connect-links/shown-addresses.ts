// What a person must read before they agree to a connect link.
import type { ConnectLinkClaims } from "@tidewell/types";
import { getDomain } from "tldts";

/** The organisation's address, and that of its control plane where somebody else could own it. */
export function shownAddresses({ baseUrl, apiBaseUrl }: ConnectLinkClaims["orvik"]): string[] {
  const isOneSite = apiBaseUrl === undefined || siteOf(apiBaseUrl) === siteOf(baseUrl);
  return (isOneSite ? [baseUrl] : [baseUrl, apiBaseUrl]).map(withoutLogin);
}

/** The name that its owner has registered. An address of a computer has none and stands for itself. */
function siteOf(url: string): string {
  const { hostname } = new URL(url);
  return getDomain(hostname, { allowPrivateDomains: true }) ?? hostname;
}

/** A login can look like the host that the address does not lead to. */
function withoutLogin(address: string): string {
  const { username, password, origin } = new URL(address);
  return username || password ? origin : address;
}
