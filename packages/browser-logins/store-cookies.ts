// Converts cookies to the form in which the built-in browser keeps them, and back.
import type { LoginCookie } from "./records.ts";

export interface StoreCookie {
  name: string;
  value: string;
  domain: string;
  path: string;
  /** Seconds since 1970; negative for a cookie that ends with the browser. */
  expires: number;
  httpOnly: boolean;
  secure: boolean;
  sameSite?: LoginCookie["sameSite"];
}

/** Returns the fields by which the built-in browser finds or replaces a cookie. */
export function cookieAddress({ host, name, path, secure }: CookieKey) {
  const isForDomain = host.startsWith(".");
  return {
    name,
    path,
    url: `${secure ? "https" : "http"}://${isForDomain ? host.slice(1) : host}/`,
    // Without `domain`, the cookie is for the address's host alone.
    domain: isForDomain ? host : undefined,
  };
}

type CookieKey = Pick<LoginCookie, "host" | "name" | "path" | "secure">;

export function toStoreCookie(cookie: LoginCookie) {
  const { value = "", secure, httpOnly, sameSite, expiresAt } = cookie;
  return {
    ...cookieAddress(cookie),
    value,
    secure,
    httpOnly,
    // The store drops a cookie with "None" that may be sent unencrypted.
    sameSite: sameSite === "None" && !secure ? undefined : sameSite,
    expires: expiresAt ?? undefined,
  };
}

export function fromStoreCookie(cookie: StoreCookie): LoginCookie {
  const { name, value, domain, path, expires, httpOnly, secure, sameSite } = cookie;
  return {
    host: domain,
    name,
    value,
    path,
    secure,
    httpOnly,
    sameSite,
    expiresAt: expires < 0 ? null : expires,
    lastAccessedAt: 0,
  };
}
