// Reads the text of a connect link. Nothing in it is proven yet: others check the claims.
import { parseUrl } from "@tidewell/base/http-url.ts";

export type ConnectLink = { token: string } | { code: string; apiBaseUrl: string };

const SCHEMES = ["tidewell:", "tidewell-dev:"];
const CODE = /^[A-Za-z0-9_-]{24,128}$/;

/** Parses a connect link. Returns undefined for any other text, and for one with both a code and a token. */
export function parseConnectLink(rawUrl: string): ConnectLink | undefined {
  const url = parseUrl(rawUrl.trim());
  if (!url || !SCHEMES.includes(url.protocol)) return undefined;
  // Both "tidewell://connect" and "tidewell:///connect" are valid.
  const route = [url.hostname, ...url.pathname.split("/")].filter((part) => part !== "");
  if (route.length !== 1 || route[0] !== "connect") return undefined;

  const parameter = (name: string) => url.searchParams.get(name) ?? "";
  const [token, code, apiBaseUrl] = [parameter("token"), parameter("code"), parameter("apiBaseUrl")];
  if (token) return code || apiBaseUrl ? undefined : { token };
  return CODE.test(code) && apiBaseUrl ? { code, apiBaseUrl } : undefined;
}

/** Returns code and address of a link without signed claims, which the control plane resolves. */
export function extractConnectExchange(rawUrl: string): { code: string; apiBaseUrl: string } | undefined {
  const link = parseConnectLink(rawUrl);
  return link && "code" in link ? link : undefined;
}
