// Decides which addresses the built-in browser opens, and what a person means by what they type.

export const NEW_TAB_URL = "about:blank";
const MAX_LINK_LENGTH = 32_768;
const LOOPBACK = /^(localhost|.+\.localhost|127(\.\d+){3}|\[::1\])$/;

export class AddressRefused extends Error {}

/** Returns an address of the web, and refuses all others: files and the browser's own pages don't open here. */
export function webAddress(text: string): string {
  if (text === NEW_TAB_URL) return text;
  const url = URL.canParse(text) ? new URL(text) : undefined;
  if (!url || !isWeb(url)) throw new AddressRefused("Only addresses of the web open here.");
  return url.href;
}

/**
 * Reads what a person types. Names without a scheme count as addresses; there is no search engine to ask about the
 * rest.
 */
export function typedAddress(text: string): string {
  const typed = text.trim();
  if (typed === NEW_TAB_URL || /^[a-z][a-z\d+.-]*:\/\//i.test(typed)) return webAddress(typed);
  const url = URL.canParse(`https://${typed}`) ? new URL(`https://${typed}`) : undefined;
  const isName = url && !url.username && !url.password && /[.:]|^localhost$/.test(url.hostname);
  if (!isName || /\s/.test(typed))
    throw new AddressRefused("That is no address. Type one such as example.org.");
  if (LOOPBACK.test(url.hostname)) url.protocol = "http:";
  return url.href;
}

/** Checks a link that the app's page hands over. */
export function isWebLink(value: unknown): value is string {
  if (typeof value !== "string" || value.length > MAX_LINK_LENGTH || /[\u0000-\u001f\u007f]/.test(value))
    return false;
  const url = URL.canParse(value) ? new URL(value) : undefined;
  return url !== undefined && isWeb(url) && !url.username && !url.password;
}

/** Removes user name and password from an address. They are for the site alone. */
export function withoutLogin(address: string): string {
  const url = URL.canParse(address) ? new URL(address) : undefined;
  if (!url?.username && !url?.password) return address;
  url.username = "";
  url.password = "";
  return url.href;
}

/** Names the place on a card, by its origin alone: a long address could hide the site's name. */
export function originOf(url: string): string {
  const { origin } = URL.canParse(url) ? new URL(url) : { origin: "null" };
  return origin === "null" ? "a page without an address" : origin;
}

export function portOf(url: string): number {
  if (!URL.canParse(url)) return 0;
  const { port, protocol } = new URL(url);
  return Number(port) || { "https:": 443, "http:": 80 }[protocol] || 0;
}

function isWeb({ protocol }: URL): boolean {
  return protocol === "https:" || protocol === "http:";
}
