// Tells which user of this computer has opened a connection to this process. All users share the loopback addresses.
import { readFileSync } from "node:fs";
import type { Socket } from "node:net";

export type ConnectionEnds = Pick<Socket, "remoteAddress" | "remotePort" | "localAddress" | "localPort">;

/** An address of the fourth version, in the form of the sixth, begins like this. */
const SHORT_FORM = "0000000000000000FFFF0000";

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
  // Not "/proc/net": services are often started without all of "/proc" that isn't about processes.
  const rows = ["/proc/self/net/tcp", "/proc/self/net/tcp6"].flatMap(readRows);
  if (rows.length === 0) return true;
  // A closed connection has no ends any more.
  if (!remoteAddress || !localAddress) return false;
  const [client, server] = [endInTable(remoteAddress, remotePort), endInTable(localAddress, localPort)];
  const row = rows.find(([, from = "", to = ""]) => inLongForm(from) === client && inLongForm(to) === server);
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
 * The form in the table is that of the client's socket, which a server doesn't see: a program can reach 127.0.0.1 by
 * the name "::ffff:127.0.0.1" as well.
 */
function inLongForm(end: string): string {
  return end.indexOf(":") === 8 ? SHORT_FORM + end : end;
}

/** Returns how the system's tables write an address with its port, in the long form. */
export function endInTable(address: string, port = 0): string {
  const bytes = longBytes(address.includes(":") ? address : `::ffff:${address}`);
  // Each four bytes stand as one number of the processor, whose lowest byte comes first.
  const words = Buffer.from(bytes).swap32().toString("hex");
  return `${words}:${port.toString(16).padStart(4, "0")}`.toUpperCase();
}

function longBytes(address: string): number[] {
  const [named = ""] = address.split("%");
  // The parser writes all parts as numbers, also those of an address of the fourth version.
  const [head = "", tail = ""] = new URL(`http://[${named}]`).hostname.slice(1, -1).split("::");
  const parts = (text: string) =>
    text === "" ? [] : text.split(":").map((part) => Number.parseInt(part, 16));
  const [start, end] = [parts(head), parts(tail)];
  const zeros = new Array<number>(8 - start.length - end.length).fill(0);
  return [...start, ...zeros, ...end].flatMap((part) => [part >> 8, part & 255]);
}
