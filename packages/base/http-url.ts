// Makes addresses of HTTP listeners, and reads addresses that others give.

/** With one of these hosts, a listener accepts connections to every address of the computer. */
export const ANY_ADDRESS = new Set(["0.0.0.0", "::"]);

/** The usual names of this computer, as URLs spell them. */
export const LOOPBACK_HOSTS = new Set(["127.0.0.1", "localhost", "[::1]"]);

/**
 * Whether the host of a URL is this computer, by a usual name or by another one of its addresses. The URL parser has
 * already converted numeric addresses into four numbers.
 */
export function isLoopbackName(hostname: string): boolean {
  return LOOPBACK_HOSTS.has(hostname) || /^127(\.\d+){3}$/.test(hostname);
}

export function serverUrl(host: string, port: number): string {
  const name = host.includes(":") && !host.startsWith("[") ? `[${host}]` : host;
  return `http://${name}:${port}`;
}

/** Returns the address at which programs on this computer reach a listener, even one for all addresses. */
export function loopbackServerUrl(host: string, port: number): string {
  return serverUrl(ANY_ADDRESS.has(host) ? "127.0.0.1" : host, port);
}

/** Returns undefined for a value that is no absolute URL. */
export function parseUrl(value: unknown): URL | undefined {
  return typeof value === "string" && URL.canParse(value) ? new URL(value) : undefined;
}
