// The ways for requests to leave the server: to other hosts, to loopback services, and for diagnostics.
import { Agent, type RequestInit as UndiciRequestInit, fetch as undiciFetch } from "undici";
import { outboundDispatcher } from "./outbound.ts";

export type Transport = (input: string | URL | Request, init?: RequestInit) => Promise<Response>;

/**
 * Connects to engines and other loopback services, also for callers that use its `request` or `dispatch` directly. Has
 * no time limits, as event streams and long prompts may be quiet for long.
 */
export const loopbackDispatcher = new Agent({ headersTimeout: 0, bodyTimeout: 0 });

/** Sends a request to another host. */
export const externalFetch: Transport = async (input, init) => {
  // Typed loosely, as Node's own types belong to an older release of the same client.
  const options: object = { ...init, dispatcher: await outboundDispatcher() };
  return fetch(input, options);
};

/** Sends a request to 127.0.0.1, localhost or an engine. */
export const loopbackFetch: Transport = async (input, init) => {
  if (typeof input === "string" || input instanceof URL) return undiciFetch(input, loopbackOptions(init));
  const { url, method, headers, body, redirect, signal } = input;
  return undiciFetch(url, loopbackOptions({ method, headers, body, redirect, signal, ...init }));
};

/** Sends diagnostic requests. Never through the engine, as diagnostics compare this way with the engine's own. */
export const runtimeDiagnosticFetch: Transport = externalFetch;

/**
 * Whether the answer is a web page. Proxies of companies and networks of hotels answer with pages of their own. Our
 * servers answer with JSON.
 */
export function isWebPage({ headers }: Response): boolean {
  return /\bhtml\b/i.test(headers.get("content-type") ?? "");
}

let runtimeFamily = "node";

/** Sets the runtime's name. Called by the desktop app, whose main process contains the server. */
export function nameRuntime(family: string): void {
  runtimeFamily = family;
}

/** Names the runtime and the client that `runtimeDiagnosticFetch` uses. */
export function runtimeDiagnosticTransportInfo(): { runtimeFamily: string; transport: string } {
  if (!process.versions.node) return { runtimeFamily: "unknown", transport: "unknown" };
  return { runtimeFamily, transport: "node-fetch" };
}

/**
 * Converts forms and headers. The client accepts only its own classes, and would send the platform's as "[object …]".
 */
function loopbackOptions(init: RequestInit = {}): UndiciRequestInit {
  const { body, headers: given, dispatcher: _replaced, ...options } = init;
  const headers = new Headers(given);
  if (!(body instanceof FormData)) {
    return {
      ...options,
      headers: [...headers],
      body: body ?? null,
      duplex: "half",
      dispatcher: loopbackDispatcher,
    };
  }
  const form = new Response(body);
  headers.set("content-type", form.headers.get("content-type") ?? "multipart/form-data");
  return {
    ...options,
    headers: [...headers],
    body: form.body,
    duplex: "half",
    dispatcher: loopbackDispatcher,
  };
}
