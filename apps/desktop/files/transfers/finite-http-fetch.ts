// Requests of the desktop whose answers come to an end, unlike event streams.

import { readBoundedBody } from "@tidewell/base/bounded-body.ts";
import { LOOPBACK_HOSTS } from "@tidewell/base/http-url.ts";
import { loopbackFetch, type Transport } from "@tidewell/base/transports.ts";
import { AGENT_CONTEXT_DIAGNOSTICS_RESPONSE_MAX_BYTES } from "../../server/diagnostics-fetch.ts";

/** Sends the request. One to this computer goes there directly, whatever proxy is set. Redirects are never followed. */
export async function fetchFiniteDesktopHttp(
  url: string,
  init: RequestInit,
  externalFetch: Transport,
): Promise<Response> {
  const { protocol, hostname } = new URL(url);
  if (protocol !== "http:" || !LOOPBACK_HOSTS.has(hostname)) return externalFetch(url, init);
  return loopbackFetch(url, { ...init, redirect: "error" });
}

/** Reads an answer up to the size of a diagnostics report, the longest that a page asks for. */
export async function readFiniteAnswer({ body }: Response): Promise<string> {
  const bytes = await readBoundedBody(body, AGENT_CONTEXT_DIAGNOSTICS_RESPONSE_MAX_BYTES);
  if (!bytes) throw new Error("The server's answer is too large.");
  return new TextDecoder().decode(bytes);
}
