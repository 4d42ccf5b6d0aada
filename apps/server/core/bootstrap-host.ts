// Who may be handed the client token inside the web app's page. A foreign site can point a name of its own
// at this computer and would then read the page as its own; the Host header gives that name away.
import { BlockList, isIP } from "node:net";
import { networkInterfaces } from "node:os";
import { ANY_ADDRESS } from "@tidewell/base/http-url.ts";

const loopback = new BlockList();
loopback.addSubnet("127.0.0.0", 8, "ipv4");
loopback.addAddress("::1", "ipv6");

/** Whether the Host header names this computer, or the host that the server was configured for. */
export function maySeeBootstrapToken(hostHeader: string | null, configuredHost: string): boolean {
  // Browsers always send the header; a program without one has no page to protect from.
  if (hostHeader === null) return true;
  const host = hostName(hostHeader);
  if (!host) return false;
  const configured = bare(configuredHost);
  if (host === "localhost" || host === configured || isWithin(loopback, host)) return true;
  return ANY_ADDRESS.has(configured) && isOwnAddress(host);
}

/** The name or address of a Host header, without port and brackets, in its normal form. */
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
