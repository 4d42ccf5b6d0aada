// The desktop's way of asking for answers that end.
import { LOOPBACK_HOSTS } from "../../../server/platform/base/http-url.ts";
import { loopbackFetch, type Transport } from "../../../server/platform/http/transports.ts";

/** To this computer directly, whatever proxy is set, and never on to another address. */
export async function fetchFiniteDesktopHttp(
  url: string,
  init: RequestInit,
  externalFetch: Transport,
): Promise<Response> {
  const { protocol, hostname } = new URL(url);
  if (protocol !== "http:" || !LOOPBACK_HOSTS.has(hostname)) return externalFetch(url, init);
  return loopbackFetch(url, { ...init, redirect: "error" });
}
