// Limits the traffic to MCP providers and their authorization servers to HTTPS and public addresses.
import { promises as dns, type LookupAddress, type LookupAllOptions } from "node:dns";
import { isIP, type LookupFunction } from "node:net";
import { withDeadline } from "@tidewell/base/deadline.ts";
import { parseUrl } from "@tidewell/base/http-url.ts";
import { OutboundDispatcher } from "@tidewell/base/outbound.ts";
import { proxyFor } from "@tidewell/base/proxy-settings.ts";
import { trustedAuthorities } from "@tidewell/base/system-authorities.ts";
import { fetch as undiciFetch } from "undici";
import { isCredentialName } from "../../platform/redaction/secret-shapes.ts";
import { isLocalManagedMcpPrivateAddress } from "./private-address.ts";

export { isLocalManagedMcpPrivateAddress } from "./private-address.ts";

/** Names only protocol and host, as viewers can read the message: the rest of an address may hold a key. */
export class LocalManagedMcpPrivateUrlError extends Error {
  constructor(url: string, detail: string) {
    const parsed = parseUrl(url);
    const shown = parsed ? `${parsed.protocol}//${parsed.host}/` : url;
    super(`URL "${shown}" is not allowed: ${detail}`);
    this.name = "LocalManagedMcpPrivateUrlError";
  }
}

export type AddressResolver = (
  hostname: string,
  options: LookupAllOptions & { order: "verbatim" },
) => Promise<LookupAddress[]>;

const PRIVATE_EGRESS_SWITCHES = ["TIDEWELL_DEV_MODE", "TIDEWELL_ALLOW_PRIVATE_MCP_URLS"];
const REDIRECT_STATUSES = new Set([301, 302, 303, 307, 308]);
const MAX_REDIRECTS = 5;
/** How long to look up a name behind a proxy, where the resolver may not answer for any outside name. */
const PROXIED_LOOKUP_MS = 1_000;
const CREDENTIAL_HEADERS = [
  "authorization",
  "cookie",
  "proxy-authorization",
  "mcp-session-id",
  "last-event-id",
  "x-api-key",
  "x-auth-token",
];

const systemResolver: AddressResolver = (hostname, options) => dns.lookup(hostname, options);

let guarded: Promise<OutboundDispatcher> | undefined;

/**
 * Returns the dispatcher. It connects only to the address that was checked, so a name can't lead to another one in
 * between.
 */
function guardedDispatcher(): Promise<OutboundDispatcher> {
  const lookup = createLocalManagedMcpPublicLookup();
  guarded ??= trustedAuthorities().then((secureContext) => new OutboundDispatcher({ secureContext, lookup }));
  return guarded;
}

/** Checks whether an address may be stored as a provider's. Looks up the name, but doesn't connect. */
export async function assertLocalManagedMcpUrl(rawUrl: string): Promise<void> {
  if (!URL.canParse(rawUrl)) throw new LocalManagedMcpPrivateUrlError(rawUrl, "not a valid URL");
  const url = new URL(rawUrl);
  assertUrlItself(url);
  await assertPublicName(url, rawUrl);
}

/**
 * Checks the addresses of a name. Behind a proxy, this computer may not know outside names, and the proxy looks them up
 * itself. If it finds a computer inside the network, that one has no certificate for the foreign name, so no data is
 * sent to it.
 */
async function assertPublicName(url: URL, shownUrl: string): Promise<void> {
  const host = bareHostname(url);
  if (allowPrivateUrls() || isIP(host)) return;
  const resolve = () => systemResolver(host, { all: true, order: "verbatim" });
  if (proxyFor(url)) {
    const known = await withDeadline(PROXIED_LOOKUP_MS, resolve).catch(() => undefined);
    if (known) validateResolvedAddresses(host, known);
    return;
  }
  const addresses = await resolve().catch(() => {
    throw new LocalManagedMcpPrivateUrlError(shownUrl, "the hostname does not resolve");
  });
  validateResolvedAddresses(host, addresses);
}

/** Makes a fetch that checks every address. It follows redirects itself, so that each step is checked as well. */
export function createLocalManagedMcpGuardedFetch(): (
  input: string | URL,
  init?: RequestInit,
) => Promise<Response> {
  return async (input, init = {}) => {
    let url = new URL(input);
    let options = init;
    for (let followed = 0; ; followed++) {
      assertUrlItself(url);
      if (proxyFor(url)) await assertPublicName(url, url.href);
      const answer = await send(url, options);
      const location = REDIRECT_STATUSES.has(answer.status) ? answer.headers.get("location") : null;
      if (!location) return answer;

      await answer.body?.cancel();
      if (followed === MAX_REDIRECTS) {
        throw new Error("Managed MCP outbound request exceeded the guarded redirect limit.");
      }
      const next = new URL(location, url);
      options = redirectedRequestInit(options, answer.status, url, next);
      url = next;
    }
  };
}

/**
 * Makes the lookup for a connector. It resolves a name once and checks all addresses, and the connection uses exactly
 * these.
 */
export function createLocalManagedMcpPublicLookup(
  resolver: AddressResolver = systemResolver,
): LookupFunction {
  return (hostname, options, callback) => {
    const resolved = resolver(hostname, { ...options, all: true, order: "verbatim" }).then((addresses) =>
      validateResolvedAddresses(hostname, addresses),
    );
    resolved.then(
      (addresses) => {
        if (options.all) callback(null, addresses);
        else callback(null, addresses[0].address, addresses[0].family);
      },
      (error: unknown) =>
        callback(error instanceof Error ? error : new Error("Managed MCP hostname lookup failed."), []),
    );
  };
}

/** Reads the switch at every check, so that a change counts from the next request on. */
function allowPrivateUrls(): boolean {
  return PRIVATE_EGRESS_SWITCHES.some((name) => process.env[name] === "1");
}

function assertUrlItself(url: URL): void {
  const refuse = (detail: string) => {
    throw new LocalManagedMcpPrivateUrlError(url.href, detail);
  };
  if (url.protocol !== "https:" && url.protocol !== "http:") {
    refuse(`protocol "${url.protocol}" is not allowed`);
  }
  if (url.username || url.password) refuse("embedded URL credentials are not allowed");
  if (allowPrivateUrls()) return;
  if (url.protocol !== "https:") refuse("managed MCP egress requires HTTPS");
  const host = bareHostname(url);
  if (isIP(host) && isLocalManagedMcpPrivateAddress(host)) refuse("the address is private or reserved");
}

function bareHostname(url: URL): string {
  return url.hostname.replace(/^\[|\]$/g, "");
}

function validateResolvedAddresses(
  hostname: string,
  addresses: LookupAddress[],
): [LookupAddress, ...LookupAddress[]] {
  const [first, ...others] = addresses;
  const refuse = (detail: string) => new LocalManagedMcpPrivateUrlError(`https://${hostname}/`, detail);
  if (!first) throw refuse("the hostname does not resolve");
  const inside = allowPrivateUrls()
    ? undefined
    : addresses.find(({ address }) => isLocalManagedMcpPrivateAddress(address));
  if (inside) throw refuse(`the hostname resolves to a private or reserved address (${inside.address})`);
  return [first, ...others];
}

/** Sends a request. The answer belongs to the platform's own class, which libraries test for. */
async function send(
  url: URL,
  { dispatcher: _replaced, body: given, ...init }: RequestInit,
): Promise<Response> {
  // Convert forms, as this client only accepts forms of its own class.
  const body = given instanceof FormData ? await new Response(given).blob() : given;
  const answer = await undiciFetch(url, {
    ...init,
    body: body ?? null,
    headers: [...new Headers(init.headers)],
    duplex: "half",
    redirect: "manual",
    dispatcher: await guardedDispatcher(),
  });
  const { status, statusText, headers } = answer;
  return new Response(answer.body, { status, statusText, headers: [...headers] });
}

/** Returns the request for the next step of a redirect. */
export function redirectedRequestInit(init: RequestInit, status: number, from: URL, to: URL): RequestInit {
  if (from.protocol === "https:" && to.protocol !== "https:") {
    throw new LocalManagedMcpPrivateUrlError(
      to.href,
      "an HTTPS request cannot redirect to a less secure protocol",
    );
  }
  const method = (init.method ?? "GET").toUpperCase();
  const headers = new Headers(init.headers);
  if (from.origin !== to.origin) {
    const isPlainRead = (method === "GET" || method === "HEAD") && init.body == null;
    if (!isPlainRead) {
      throw new LocalManagedMcpPrivateUrlError(
        to.href,
        "a request body cannot be redirected to another origin",
      );
    }
    // Also remove headers that people chose themselves, such as "X-Acme-Token".
    for (const name of [...headers.keys()]) {
      if (CREDENTIAL_HEADERS.includes(name) || isCredentialName(name)) headers.delete(name);
    }
  }
  const becomesGet = status === 303 ? method !== "HEAD" : status < 303 && method === "POST";
  if (!becomesGet) return { ...init, method, headers };
  for (const name of ["content-length", "content-type"]) headers.delete(name);
  return { ...init, method: "GET", headers, body: null };
}
