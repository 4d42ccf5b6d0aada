// Addresses of HTTP listeners as URL texts, and URL texts that others give.

const ANY_ADDRESS = new Set(["0.0.0.0", "::"]);

export function serverUrl(host: string, port: number): string {
  const name = host.includes(":") && !host.startsWith("[") ? `[${host}]` : host;
  return `http://${name}:${port}`;
}

/** How a program on this computer reaches a listener, also one that listens on every address. */
export function loopbackServerUrl(host: string, port: number): string {
  return serverUrl(ANY_ADDRESS.has(host) ? "127.0.0.1" : host, port);
}

/** Nothing for what is no absolute URL. */
export function parseUrl(value: unknown): URL | undefined {
  return typeof value === "string" && URL.canParse(value) ? new URL(value) : undefined;
}
