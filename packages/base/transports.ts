// How the server leaves the process: to other hosts, to loopback services, and for diagnostics.
import { Agent, type RequestInit as UndiciRequestInit, fetch as undiciFetch } from "undici";
import { outboundDispatcher } from "./outbound.ts";

export type Transport = (input: string | URL | Request, init?: RequestInit) => Promise<Response>;

/**
 * For engines and other loopback services, also for callers that use its `request` or `dispatch` directly.
 * It never gives up on a quiet answer: event streams and long prompts take as long as they take.
 */
export const loopbackDispatcher = new Agent({ headersTimeout: 0, bodyTimeout: 0 });

/** To another host. */
export const externalFetch: Transport = async (input, init) => {
  // Typed loosely: Node's own types know an older release of the same client.
  const options: object = { ...init, dispatcher: await outboundDispatcher() };
  return fetch(input, options);
};

/** To 127.0.0.1, localhost or an engine. */
export const loopbackFetch: Transport = async (input, init) => {
  if (typeof input === "string" || input instanceof URL) return undiciFetch(input, loopbackOptions(init));
  const { url, method, headers, body, redirect, signal } = input;
  return undiciFetch(url, loopbackOptions({ method, headers, body, redirect, signal, ...init }));
};

/** Never through the engine: diagnostics compare this way with its own. */
export const runtimeDiagnosticFetch: Transport = externalFetch;

/** A company's proxy and a hotel's network answer for a server with pages of their own. Ours speaks JSON. */
export function isWebPage({ headers }: Response): boolean {
  return /\bhtml\b/i.test(headers.get("content-type") ?? "");
}

let runtimeFamily = "node";

/** Called by the desktop app, whose main process has the server inside. */
export function nameRuntime(family: string): void {
  runtimeFamily = family;
}

/** Which runtime and client `runtimeDiagnosticFetch` runs on. */
export function runtimeDiagnosticTransportInfo(): { runtimeFamily: string; transport: string } {
  if (!process.versions.node) return { runtimeFamily: "unknown", transport: "unknown" };
  return { runtimeFamily, transport: "node-fetch" };
}

/** The client takes forms and requests of its own classes only; the platform's would go out as "[object …]". */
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
