// The profiles and cookies of installed browsers, in one form for all browsers.

/** One profile of a browser on this computer. */
export interface LoginSource {
  /** Stays the same at every search. */
  id: string;
  /** "firefox", or a browser of the Chromium family. */
  browser: string;
  /** The browser's name, for people. */
  label: string;
  profile: string;
  /** Path of the cookie database. */
  path: string;
  /** Name under which the macOS keychain has the password of the cookies. */
  keychainService?: string;
}

export interface LoginCookie {
  /** The host. With a leading dot, the cookie is also for the hosts below it. */
  host: string;
  name: string;
  /** The value. Missing if only the rest was asked for. */
  value?: string;
  path: string;
  secure: boolean;
  httpOnly: boolean;
  /** Missing for a cookie that leaves this to the browser. */
  sameSite?: "None" | "Lax" | "Strict";
  /** Seconds since 1970; null for a cookie that ends with the browser. */
  expiresAt: number | null;
  /** Seconds since 1970. */
  lastAccessedAt: number;
}
