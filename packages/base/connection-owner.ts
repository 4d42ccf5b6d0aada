// Tells which user of this computer has opened a connection to this process. All users share the loopback addresses.
import { readFileSync } from "node:fs";
import type { Socket } from "node:net";

export type ConnectionEnds = Pick<Socket, "remoteAddress" | "remotePort" | "localAddress" | "localPort">;

/** An IPv4 address that is written as an IPv6 address begins like this in the system's tables. */
const IPV4_PREFIX = "0000000000000000FFFF0000";

/**
 * Whether the connection comes from this process's own user. Only where the system has no tables of connections, it
 * counts as one's own without a proof.
 */
export function isFromOwnUser({
  remoteAddress,
  remotePort,
  localAddress,
  localPort,
}: ConnectionEnds): boolean {
  // Not "/proc/net": many services see only the part of "/proc" that is about processes.
  const rows = ["/proc/self/net/tcp", "/proc/self/net/tcp6"].flatMap(readRows);
  if (rows.length === 0) return true;
  // A closed connection has no ends any more.
  if (!remoteAddress || !localAddress) return false;
  const [client, server] = [endInTable(remoteAddress, remotePort), endInTable(localAddress, localPort)];
  const row = rows.find(([, from = "", to = ""]) => asIpv6(from) === client && asIpv6(to) === server);
  const [user, inode] = [row?.[7], row?.[9]];
  // Once its program has closed a socket, the table names the administrator in the user's place, and no inode.
  return inode !== undefined && inode !== "0" && Number(user) === process.getuid?.();
}

function readRows(path: string): string[][] {
  try {
    const lines = readFileSync(path, "utf8").trim().split("\n");
    return lines.map((line) => line.trim().split(/\s+/));
  } catch {
    return [];
  }
}

/**
 * Writes an IPv4 address as IPv6. The client may have connected to "127.0.0.1" or to "::ffff:127.0.0.1", and the table
 * keeps the form that it used, which the server doesn't learn.
 */
function asIpv6(end: string): string {
  return end.indexOf(":") === 8 ? IPV4_PREFIX + end : end;
}

/** Returns how the system's tables write an address with its port, as IPv6. */
export function endInTable(address: string, port = 0): string {
  const bytes = ipv6Bytes(address.includes(":") ? address : `::ffff:${address}`);
  // The tables write four bytes at a time as one number, with the last byte first.
  const words = Buffer.from(bytes).swap32().toString("hex");
  return `${words}:${port.toString(16).padStart(4, "0")}`.toUpperCase();
}

function ipv6Bytes(address: string): number[] {
  const [named = ""] = address.split("%");
  // The parser writes an IPv4 address at the end in the same hex groups as the rest.
  const [head = "", tail = ""] = new URL(`http://[${named}]`).hostname.slice(1, -1).split("::");
  const parts = (text: string) =>
    text === "" ? [] : text.split(":").map((part) => Number.parseInt(part, 16));
  const [start, end] = [parts(head), parts(tail)];
  const zeros = new Array<number>(8 - start.length - end.length).fill(0);
  return [...start, ...zeros, ...end].flatMap((part) => [part >> 8, part & 255]);
}
