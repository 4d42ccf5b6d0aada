// Tells whether an IP address belongs to the public internet.
import { isIP } from "node:net";

type Octets = readonly [number, number, number, number];

const RESERVED_IPV4: readonly ((octets: Octets) => boolean)[] = [
  ([a]) => a === 0 || a === 10 || a === 127,
  ([a, b]) => a === 100 && b >= 64 && b <= 127, // carrier-grade NAT
  ([a, b]) => a === 169 && b === 254, // link-local, with the metadata services of clouds
  ([a, b]) => a === 172 && b >= 16 && b <= 31,
  ([a, b, c]) => a === 192 && b === 0 && (c === 0 || c === 2),
  ([a, b, c]) => a === 192 && b === 88 && c === 99,
  ([a, b]) => a === 192 && b === 168,
  ([a, b]) => a === 198 && (b === 18 || b === 19), // benchmarks
  ([a, b, c]) => a === 198 && b === 51 && c === 100, // documentation, as the next
  ([a, b, c]) => a === 203 && b === 0 && c === 113,
  ([a]) => a >= 224, // multicast, reserved, broadcast
];

/** Whether the address is not public. Also true for a text that is no IP address. */
export function isLocalManagedMcpPrivateAddress(address: string): boolean {
  const family = isIP(address);
  if (family === 4) return isReservedIPv4(address);
  if (family !== 6) return true;
  const words = ipv6Words(address.toLowerCase());
  // An address that can't be split into words counts as reserved, so a parsing gap never makes an
  // address public.
  return !words || isReservedIPv6(words);
}

function isReservedIPv4(address: string): boolean {
  const octets = ipv4Octets(address);
  return !octets || RESERVED_IPV4.some((isReserved) => isReserved(octets));
}

function ipv4Octets(address: string): Octets | undefined {
  // A part that isn't one to three digits becomes NaN, which fails the comparison with 255 below.
  const parts = address.split(".").map((part) => (/^\d{1,3}$/.test(part) ? Number(part) : Number.NaN));
  const [a, b, c, d] = parts;
  if (parts.length !== 4 || !parts.every((part) => part <= 255)) return undefined;
  if (a === undefined || b === undefined || c === undefined || d === undefined) return undefined;
  return [a, b, c, d];
}

function isReservedIPv6(words: readonly number[]): boolean {
  const [w0 = 0, w1 = 0, w2 = 0, w3 = 0, w4 = 0, w5 = 0] = words;
  const isZero = (from: number, to: number) => words.slice(from, to).every((word) => word === 0);
  // Check the IPv4 address inside an IPv6 address.
  if (isZero(0, 5) && w5 === 0xffff) return isReservedIPv4(embeddedIPv4(words, 6));
  if (isZero(0, 4) && w4 === 0xffff && w5 === 0) return isReservedIPv4(embeddedIPv4(words, 6));
  if (isZero(0, 6)) return true;
  if (w0 === 0x64 && w1 === 0xff9b && isZero(2, 6)) return isReservedIPv4(embeddedIPv4(words, 6));
  // Here the IPv4 address sits in words 1 and 2: 2002:a00:1:: holds 0xa00 and 0x1, hence 10.0.0.1.
  if (w0 === 0x2002) return isReservedIPv4(embeddedIPv4(words, 1));

  // Each mask keeps just the prefix bits: 0xfdff & 0xfe00 is 0xfc00, so fdff::1 matches.
  if ((w0 & 0xfe00) === 0xfc00 || (w0 & 0xffc0) === 0xfe80 || (w0 & 0xffc0) === 0xfec0) return true;
  if ((w0 & 0xff00) === 0xff00) return true;
  if (w0 === 0x100 && w1 === 0 && w2 === 0 && w3 === 0) return true;
  if (w0 !== 0x2001) return false;
  if (w1 === 0xdb8 || (w1 === 2 && w2 === 0)) return true;
  // Dropping the low four bits covers 0x10 to 0x1f and 0x20 to 0x2f, so 2001:2f:ffff::1 is
  // reserved and 2001:4860:: is not.
  return (w1 & 0xfff0) === 0x10 || (w1 & 0xfff0) === 0x20;
}

function embeddedIPv4(words: readonly number[], at: number): string {
  return [words[at] ?? 0, words[at + 1] ?? 0].flatMap((word) => [word >> 8, word & 0xff]).join(".");
}

/**
 * Returns the eight words of an address. Returns undefined for one with a zone ("fe80::1%eth0") or in another unusual
 * form.
 */
function ipv6Words(address: string): number[] | undefined {
  const lastColon = address.lastIndexOf(":");
  const tail = address.slice(lastColon + 1);
  if (tail.includes(".")) {
    const octets = ipv4Octets(tail);
    if (!octets) return undefined;
    const [a, b, c, d] = octets;
    const hex = `${((a << 8) | b).toString(16)}:${((c << 8) | d).toString(16)}`;
    return ipv6Words(address.slice(0, lastColon + 1) + hex);
  }
  const sides = address.split("::").map((side) => (side === "" ? [] : side.split(":")));
  const [head = [], rest] = sides;
  const missing = 8 - sides.flat().length;
  // With "::" there are two sides, and the gap must stand for at least one group. Without it, rest
  // is undefined and all eight groups must be written out. For "2002:a00:1::" the sides hold three
  // groups, so five zeros are missing.
  const fits = rest ? sides.length === 2 && missing >= 1 : missing === 0;
  // A zone fails here, since "1%eth0" is no hex group.
  if (!fits || !sides.flat().every((group) => /^[\da-f]{1,4}$/.test(group))) return undefined;
  const gap = rest ? Array<string>(missing).fill("0") : [];
  return [...head, ...gap, ...(rest ?? [])].map((group) => Number.parseInt(group, 16));
}
