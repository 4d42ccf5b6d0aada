// Tells which user of this computer has opened a connection to this process. All users share the loopback addresses.
import { readFileSync } from "node:fs";
import type { Socket } from "node:net";

export type ConnectionEnds = Pick<Socket, "remoteAddress" | "remotePort" | "localAddress" | "localPort">;

/** Whether the connection comes from this process's own user, or the system doesn't tell. */
export function isFromOwnUser(ends: ConnectionEnds): boolean {
  return (userBehind(ends) ?? process.getuid?.()) === process.getuid?.();
}

/**
 * Returns the user whose program has opened the connection on this computer, or undefined where the system doesn't
 * tell.
 */
function userBehind({ remoteAddress, remotePort, localAddress, localPort }: ConnectionEnds) {
  if (!remoteAddress || !localAddress) return undefined;
  const [client, server] = [endsInTable(remoteAddress, remotePort), endsInTable(localAddress, localPort)];
  for (const table of ["/proc/net/tcp", "/proc/net/tcp6"]) {
    const isClient = (row: string[]) => client.includes(row[1] ?? "") && server.includes(row[2] ?? "");
    const user = readRows(table).find(isClient)?.[7];
    if (user !== undefined) return Number(user);
  }
  return undefined;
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
 * Returns how the system's tables may write an address with its port. A server for both kinds of addresses sees one of
 * the fourth version in the form of the sixth.
 */
export function endsInTable(address: string, port = 0): string[] {
  const bytes = address.includes(":") ? longBytes(address) : address.split(".").map(Number);
  const forms = address.toLowerCase().startsWith("::ffff:") ? [bytes, bytes.slice(12)] : [bytes];
  const end = port.toString(16).padStart(4, "0").toUpperCase();
  return forms.map((form) => `${inWords(form)}:${end}`);
}

/** Each four bytes stand as one number of the processor, whose lowest byte comes first. */
function inWords(bytes: readonly number[]): string {
  const reversed = bytes.map((_, index) => bytes[index - (index % 4) + 3 - (index % 4)] ?? 0);
  return Buffer.from(reversed).toString("hex").toUpperCase();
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
