// The desktop's way of asking for answers that end.

import { readBoundedBody } from "@tidewell/base/bounded-body.ts";
import { LOOPBACK_HOSTS } from "@tidewell/base/http-url.ts";
import { loopbackFetch, type Transport } from "@tidewell/base/transports.ts";
import { AGENT_CONTEXT_DIAGNOSTICS_RESPONSE_MAX_BYTES } from "../../server/diagnostics-fetch.ts";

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

/** Nothing that a page asks for is longer than a diagnostics report. */
export async function readFiniteAnswer({ body }: Response): Promise<string> {
  const bytes = await readBoundedBody(body, AGENT_CONTEXT_DIAGNOSTICS_RESPONSE_MAX_BYTES);
  if (!bytes) throw new Error("The server's answer is too large.");
  return new TextDecoder().decode(bytes);
}
