// Decides who gets the client token inside the web app's page: only a browser of the same user on this computer, since
// the token runs programs here. A foreign site can give its own name this computer's address, and would then read the
// page as its own. The Host header shows that name.
import { BlockList, isIP } from "node:net";
import { networkInterfaces } from "node:os";
import { isFromOwnUser } from "@tidewell/base/connection-owner.ts";
import { ANY_ADDRESS } from "@tidewell/base/http-url.ts";
import { IncomingRequest, isFromThisComputer } from "../platform/http/incoming-request.ts";

/** Headers that proxies add. Behind a proxy, the real sender may be any computer. */
const FORWARDING_HEADERS = ["forwarded", "via", "x-forwarded-for", "x-forwarded-host", "x-real-ip"];

const loopback = new BlockList();
loopback.addSubnet("127.0.0.0", 8, "ipv4");
loopback.addAddress("::1", "ipv6");

export function isFromOwnBrowser(request: Request): boolean {
  if (!(request instanceof IncomingRequest)) return false;
  if (FORWARDING_HEADERS.some((name) => request.headers.has(name))) return false;
  // Browsers send this header with each request. It holds for one connection only, so a proxy doesn't pass it on.
  if (request.headers.get("connection")?.toLowerCase() !== "keep-alive") return false;
  // Most proxies on a computer run as a user of their own.
  if (!isFromOwnUser(request.connection)) return false;
  const host = hostName(request.headers.get("host") ?? "");
  // A request to an address of the network has a sender in that network, too. If it comes from here, a program passes
  // it on.
  if (host && isIP(host) && !isLoopbackHost(host)) return false;
  return isFromThisComputer(request.connection);
}

/** Whether only this computer can reach the given host. */
export function isLoopbackHost(host: string): boolean {
  return bare(host) === "localhost" || isWithin(loopback, bare(host));
}

/** Whether the Host header names this computer, or the host that the server was configured for. */
export function maySeeBootstrapToken(hostHeader: string | null, configuredHost: string): boolean {
  // Browsers always send the header. A program without one has no page that would need protection.
  if (hostHeader === null) return true;
  const host = hostName(hostHeader);
  if (!host) return false;
  const configured = bare(configuredHost);
  if (host === configured || isLoopbackHost(host)) return true;
  return ANY_ADDRESS.has(configured) && isOwnAddress(host);
}

/** Returns the name or address in a Host header, in its normal form, without port and brackets. */
function hostName(header: string): string | undefined {
  if (!/^[^/?#@\\\s]+$/.test(header) || !URL.canParse(`http://${header}`)) return undefined;
  return bare(new URL(`http://${header}`).hostname);
}

function bare(host: string): string {
  return host
    .trim()
    .toLowerCase()
    .replace(/^\[|\]$/g, "");
}

function isWithin(addresses: BlockList, host: string): boolean {
  const version = isIP(host);
  return version !== 0 && addresses.check(host, version === 6 ? "ipv6" : "ipv4");
}

function isOwnAddress(host: string): boolean {
  const own = new BlockList();
  for (const { address, family } of Object.values(networkInterfaces()).flatMap((entries) => entries ?? [])) {
    own.addAddress(address, family === "IPv6" ? "ipv6" : "ipv4");
  }
  return isWithin(own, host);
}
