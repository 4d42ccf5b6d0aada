// How the server leaves the process: to other hosts, to loopback services, and for diagnostics.
import { Agent, type RequestInit as UndiciRequestInit, fetch as undiciFetch } from "undici";

export type Transport = (input: string | URL | Request, init?: RequestInit) => Promise<Response>;

/**
 * For engines and other loopback services, also for callers that use its `request` or `dispatch` directly.
 * It never gives up on a quiet answer: event streams and long prompts take as long as they take.
 */
export const loopbackDispatcher = new Agent({ headersTimeout: 0, bodyTimeout: 0 });

/** Loads the desktop shell's network stack, which knows the system's certificates and proxy settings. */
export type DesktopNetworkLoader = () => Promise<{ fetch?: Transport }>;

let loadDesktopNetwork: DesktopNetworkLoader | undefined;
let externalTransport: Promise<Transport> | undefined;

/** Called by the desktop app before it starts the server in its main process. */
export function provideDesktopNetwork(load: DesktopNetworkLoader): void {
  loadDesktopNetwork = load;
}

/** To another host. The first call chooses the way for the life of the process. */
export const externalFetch: Transport = async (input, init) => {
  externalTransport ??= chooseExternalTransport();
  const send = await externalTransport;
  return send(input, init);
};

/** To 127.0.0.1, localhost or an engine. */
export const loopbackFetch: Transport = async (input, init) => {
  if (typeof input === "string" || input instanceof URL) return undiciFetch(input, loopbackOptions(init));
  const { url, method, headers, body, redirect, signal } = input;
  return undiciFetch(url, loopbackOptions({ method, headers, body, redirect, signal, ...init }));
};

/** Never through the desktop's network stack: diagnostics compare this way with the others. */
export const runtimeDiagnosticFetch: Transport = (input, init) => fetch(input, init);

/** Which runtime and client `runtimeDiagnosticFetch` runs on. */
export function runtimeDiagnosticTransportInfo(): { runtimeFamily: string; transport: string } {
  if (!process.versions.node) return { runtimeFamily: "unknown", transport: "unknown" };
  return { runtimeFamily: loadDesktopNetwork ? "desktop-main-node" : "node", transport: "node-fetch" };
}

async function chooseExternalTransport(): Promise<Transport> {
  const desktop = await loadDesktopNetwork?.().catch(() => undefined);
  if (!desktop?.fetch) return (input, init) => fetch(input, init);
  return desktop.fetch.bind(desktop);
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
