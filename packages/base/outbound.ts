// Sends requests to other computers in the way that this one is set up for: with the authorities that its system
// trusts, and through the proxy that its environment names.
import type { LookupFunction } from "node:net";
import { unescape as decodeLoosely } from "node:querystring";
import type { Duplex } from "node:stream";
import type { SecureContext } from "node:tls";
import { Agent, Client, Dispatcher, ProxyAgent } from "undici";
import { proxyFor } from "./proxy-settings.ts";
import { trustedAuthorities } from "./system-authorities.ts";

export interface OutboundOptions {
  secureContext: SecureContext;
  /** Looks up hosts that are reached without a proxy. Can refuse some of their addresses. */
  lookup?: LookupFunction;
}

/** Chooses proxy or direct connection for each request anew, as a redirect may lead to another host. */
export class OutboundDispatcher extends Dispatcher {
  readonly #secureContext: SecureContext;
  readonly #direct: Agent;
  readonly #proxies = new Map<string, ProxyAgent>();

  constructor({ secureContext, lookup }: OutboundOptions) {
    super();
    this.#secureContext = secureContext;
    const connect = {
      secureContext,
      ...(lookup && { lookup }),
      autoSelectFamily: true,
      // The default of 250 ms would give up on an address family in the middle of its TLS handshake.
      autoSelectFamilyAttemptTimeout: 1000,
    };
    this.#direct = new Agent({ connect });
  }

  override dispatch(options: Dispatcher.DispatchOptions, handler: Dispatcher.DispatchHandler): boolean {
    const proxy = proxyFor(new URL(String(options.origin)));
    return (proxy ? this.#through(proxy) : this.#direct).dispatch(options, handler);
  }

  #through(proxy: URL): ProxyAgent {
    const { href } = proxy;
    const known = this.#proxies.get(href);
    if (known) return known;
    const tls = { secureContext: this.#secureContext };
    // Proxies open tunnels only for TLS. They want to read unencrypted requests.
    const options = { uri: href, requestTls: tls, proxyTls: tls, proxyTunnel: false };
    const agent = new ProxyAgent({ ...options, token: loginAt(proxy) });
    this.#proxies.set(href, agent);
    return agent;
  }
}

/**
 * Reads name and password. Passwords are often written without the escapes of an address, so a "%" may stand for
 * itself.
 */
function loginAt({ username, password }: URL): string | undefined {
  const login = [username, password].map(decodeLoosely).join(":");
  return username ? `Basic ${Buffer.from(login).toString("base64")}` : undefined;
}

let shared: Promise<OutboundDispatcher> | undefined;

export function outboundDispatcher(): Promise<OutboundDispatcher> {
  shared ??= trustedAuthorities().then((secureContext) => new OutboundDispatcher({ secureContext }));
  return shared;
}

/** Opens a connection through the proxy, on which nothing has been sent yet. */
export async function openTunnel(
  proxy: URL,
  target: { host: string; port: number },
  signal: AbortSignal,
): Promise<Duplex> {
  const host = target.host.includes(":") ? `[${target.host}]` : target.host;
  const login = loginAt(proxy);
  const client = new Client(proxy.origin, { connect: { secureContext: await trustedAuthorities() } });
  const headers = { ...(login && { "proxy-authorization": login }) };
  const { socket, statusCode } = await client.connect({ path: `${host}:${target.port}`, headers, signal });
  if (statusCode === 200) return socket;
  socket.on("error", () => {}).destroy();
  throw Object.assign(new Error(`The proxy answered ${statusCode}`), { code: "ECONNREFUSED" });
}
