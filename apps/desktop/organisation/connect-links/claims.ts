// Checks what an organisation states in a connect link, field by field.

import { LOOPBACK_HOSTS, parseUrl } from "@tidewell/base/http-url.ts";
import { ensurePlainObject, isRecord, nonBlank } from "@tidewell/base/values.ts";
import type { ConnectLinkClaims, ConnectLinkFailure, ConnectLinkFailureCode } from "@tidewell/types";

export interface ClaimOptions {
  /** Allows plain http for addresses of this computer. */
  allowInsecureLoopback?: boolean;
}

const AUDIENCE = "tidewell-desktop-connect";
const VERSION = 1;
/**
 * Allowed in both directions, for computers whose clocks differ a little.
 */
const CLOCK_SKEW_SECONDS = 60;

export function refusal(code: ConnectLinkFailureCode, message: string): ConnectLinkFailure {
  return { ok: false, code, message };
}

/**
 * Returns the claims reduced to known fields, or the first refusal. Audience and version are
 * checked before the other fields, so a link for another app or version is named as such and not
 * as incomplete.
 */
export function checkClaims(value: unknown, options: ClaimOptions): ConnectLinkClaims | ConnectLinkFailure {
  if (!isRecord(value)) return refusal("malformed_claims", "The connect link says nothing readable.");
  if (value.aud !== AUDIENCE) return refusal("wrong_audience", "This link is not meant for this app.");
  if (value.v !== VERSION) return refusal("wrong_version", "This link needs another version of the app.");
  const claims = readClaims(value);
  if (!claims) return refusal("malformed_claims", "The connect link is incomplete.");

  // Seconds, as in the claims. If it is 1000 now, an iat up to 1060 and an exp from 940 on are
  // accepted.
  const now = Date.now() / 1000;
  if (claims.iat > now + CLOCK_SKEW_SECONDS) {
    return refusal("not_yet_valid", "This connect link is not valid yet. Check this computer's clock.");
  }
  if (claims.exp < now - CLOCK_SKEW_SECONDS) return refusal("expired", "This connect link has expired.");
  const { orvik, brand } = claims;
  const addresses = [orvik.baseUrl, orvik.apiBaseUrl, brand.logoUrl, brand.iconUrl];
  // Optional addresses may be absent, but one insecure address is enough to refuse the whole link,
  // even if it is only that of a logo.
  const isSecure = addresses.every((url) => url === undefined || isSecureUrl(url, options));
  return isSecure ? claims : refusal("insecure_url", "The connect link names an address without https.");
}

/**
 * A text that can't be parsed has no protocol and so counts as insecure. Plain http needs both the
 * option and a host of this computer.
 */
export function isSecureUrl(text: string, { allowInsecureLoopback = false }: ClaimOptions): boolean {
  const url = parseUrl(text);
  if (url?.protocol === "https:") return true;
  return allowInsecureLoopback && url?.protocol === "http:" && LOOPBACK_HOSTS.has(url.hostname);
}

/** Returns the claims with known fields only. */
function readClaims(value: Record<string, unknown>): ConnectLinkClaims | undefined {
  const { iat, exp, requireSignin } = value;
  const [iss, jti] = [nonBlank(value.iss), nonBlank(value.jti)];
  const orvik = ensurePlainObject(value.orvik);
  const [name, baseUrl] = [nonBlank(ensurePlainObject(value.org).name), nonBlank(orvik.baseUrl)];
  // The answer about signing in must be stated: a missing one isn't taken for false.
  if (!iss || !jti || !name || !baseUrl || typeof requireSignin !== "boolean") return undefined;
  if (typeof iat !== "number" || typeof exp !== "number") return undefined;
  return {
    ...{ iss, aud: AUDIENCE, iat, exp, jti, v: VERSION, requireSignin },
    org: { name },
    brand: texts(value.brand, ["appName", "logoUrl", "iconUrl"]),
    orvik: { baseUrl, ...texts(orvik, ["apiBaseUrl"]) },
  };
}

/** Returns those of the named fields that hold a text. */
function texts<Name extends string>(value: unknown, names: readonly Name[]): { [name in Name]?: string } {
  const fields = ensurePlainObject(value);
  const found: { [name in Name]?: string } = {};
  for (const name of names) {
    const text = nonBlank(fields[name]);
    // A blank or null field is left out entirely, so it doesn't make the link invalid and later
    // code finds no key for it.
    if (text) found[name] = text;
  }
  return found;
}
