// Finds the proxy that the environment names for an address, if any.
import { BlockList, isIP } from "node:net";
import { envText } from "./env.ts";
import { isLoopbackName, parseUrl } from "./http-url.ts";

/** Variables by protocol. The first one that is set counts. Many networks name a single proxy for both. */
const VARIABLES = {
  "https:": ["https_proxy", "HTTPS_PROXY", "http_proxy", "HTTP_PROXY"],
  "http:": ["http_proxy", "HTTP_PROXY"],
};
const DEFAULT_PORTS: Record<string, number> = { "https:": 443, "http:": 80 };

export function proxyFor(url: URL, env: NodeJS.ProcessEnv = process.env): URL | undefined {
  const names = url.protocol === "https:" ? VARIABLES["https:"] : VARIABLES["http:"];
  const [address] = names.flatMap((name) => envText(name, env) ?? []);
  if (!address || isThisComputer(url)) return undefined;
  const exceptions = envText("no_proxy", env) ?? envText("NO_PROXY", env) ?? "";
  if (exceptions.split(/[\s,]+/).some((exception) => isMeant(url, exception))) return undefined;
  // "proxy.example:3128" is common, too. Without a scheme, its host would be read as one.
  const proxy = parseUrl(address.includes("://") ? address : `http://${address}`);
  return proxy && /^(https?|socks5?):$/.test(proxy.protocol) ? proxy : undefined;
}

/**
 * Whether the address means this computer, in any spelling. Requests to programs here, with their tokens, must not go
 * to a proxy.
 */
function isThisComputer({ hostname }: URL): boolean {
  return isLoopbackName(hostname) || /^(0\.0\.0\.0|\[::\]|(.*\.)?localhost\.?)$/.test(hostname);
}

/**
 * Whether an exception covers the address. Forms: "example.org" and ".example.org" with all names below them,
 * "example.org:8443", "10.1.2.3", "10.0.0.0/8", "*".
 */
function isMeant({ protocol, hostname, port }: URL, exception: string): boolean {
  if (exception === "*") return true;
  const host = hostname.replace(/^\[|\]$/g, "");
  const [, range = "", prefix = ""] = /^([\da-f.:]+)\/(\d+)$/i.exec(exception) ?? [];
  if (prefix) return isWithin(host, range, Number(prefix));
  if (isIP(exception)) return isWithin(host, exception, isIP(exception) === 4 ? 32 : 128);
  const [, name = "", itsPort] = /^(.*?)(?::(\d+))?$/.exec(exception.toLowerCase()) ?? [];
  if (itsPort && Number(itsPort) !== (Number(port) || DEFAULT_PORTS[protocol])) return false;
  const plain = name.replace(/^\*?\.|^\[|\]$/g, "");
  return plain !== "" && (host === plain || host.endsWith(`.${plain}`));
}

function isWithin(host: string, range: string, prefix: number): boolean {
  const family = isIP(range);
  if (family === 0 || isIP(host) !== family || prefix > (family === 4 ? 32 : 128)) return false;
  const type = family === 4 ? "ipv4" : "ipv6";
  const block = new BlockList();
  block.addSubnet(range, prefix, type);
  return block.check(host, type);
}
