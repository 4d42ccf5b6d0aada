// An address as a person can judge it: in the signs that it is made of, with the end of the host's name always in sight.

export interface ShownAddress {
  /** In ASCII, so that no letter passes for another. */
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
