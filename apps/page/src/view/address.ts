// Prepares an address so that a person can judge it: in its real characters, with the end of the host's name always in
// sight.

export interface ShownAddress {
  /** The host in ASCII, so that no letter passes for another. */
  host: string;
  rest: string;
  isSecure: boolean;
}

export function shownAddress(address: string): ShownAddress | undefined {
  if (!URL.canParse(address)) return undefined;
  const { protocol, host, pathname, search, hash } = new URL(address);
  if (!/^https?:$/.test(protocol)) return undefined;
  const rest = `${pathname === "/" ? "" : pathname}${search}${hash}`;
  return { host, rest, isSecure: protocol === "https:" };
}
