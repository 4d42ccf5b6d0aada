// Settings for the built-in browser's proxy: reads them, and makes a copy that may be shown.

import { isRecord, nonBlank, parseList, textsIn } from "@tidewell/base/values.ts";
import type { BrowserProxySettings } from "@tidewell/types";

export interface Upstream {
  scheme: "http" | "socks5";
  host: string;
  port: number;
  /** Absent if the proxy needs no login. */
  credentials?: { username: string; password: string };
  bypass: string[];
}

const PORTS = { http: 80, socks5: 1080 };

/** Reads the settings. Returns null for no proxy. A name stands for the address in `TIDEWELL_BROWSER_PROXY_<NAME>`. */
export function readProxySettings(settings: unknown, env: NodeJS.ProcessEnv): Upstream | null {
  if (settings === null || settings === undefined) return null;
  const { name, server, bypass } = isRecord(settings) ? settings : {};
  const address = nonBlank(server) ?? namedProxy(nonBlank(name), env);
  const url = address && URL.canParse(address) ? new URL(address) : undefined;
  const scheme = url?.protocol === "http:" ? "http" : url?.protocol === "socks5:" ? "socks5" : undefined;
  if (!url?.hostname || !scheme) {
    throw new Error('A proxy is {"server": "http://host:port"} or {"server": "socks5://host:port"}.');
  }
  const username = decodeURIComponent(url.username);
  const password = decodeURIComponent(url.password);
  return {
    scheme,
    host: url.hostname,
    port: Number(url.port) || PORTS[scheme],
    credentials: username || password ? { username, password } : undefined,
    bypass: typeof bypass === "string" ? parseList(bypass) : textsIn(bypass),
  };
}

/** Returns the settings without the login. */
export function shownProxy(upstream: Upstream | null): BrowserProxySettings | null {
  if (!upstream) return null;
  const { scheme, host, port, bypass } = upstream;
  return { server: `${scheme}://${host}:${port}`, bypass };
}

function namedProxy(name: string | undefined, env: NodeJS.ProcessEnv): string | undefined {
  if (!name) return undefined;
  const variable = `TIDEWELL_BROWSER_PROXY_${name.toUpperCase().replace(/[^A-Z\d]+/g, "_")}`;
  const address = nonBlank(env[variable]);
  if (!address) throw new Error(`There is no proxy named "${name}".`);
  return address;
}
