// Addresses of HTTP listeners as URL texts, and URL texts that others give.

/** A listener on one of these takes connections to every address of the computer. */
export const ANY_ADDRESS = new Set(["0.0.0.0", "::"]);

/** Names of this computer alone, as URLs spell them. */
export const LOOPBACK_HOSTS = new Set(["127.0.0.1", "localhost", "[::1]"]);

export function serverUrl(host: string, port: number): string {
  const name = host.includes(":") && !host.startsWith("[") ? `[${host}]` : host;
  return `http://${name}:${port}`;
}

/** How a program on this computer reaches a listener, also one that listens on every address. */
export function loopbackServerUrl(host: string, port: number): string {
  return serverUrl(ANY_ADDRESS.has(host) ? "127.0.0.1" : host, port);
}

/** Returns undefined if it is not an absolute URL. */
export function parseUrl(value: unknown): URL | undefined {
  return typeof value === "string" && URL.canParse(value) ? new URL(value) : undefined;
}
