/** One profile of a browser on this computer. */
export interface LoginSource {
  /** The same at every search. */
  id: string;
  /** "firefox", or a browser of the Chromium family. */
  browser: string;
  /** The browser's name, for people. */
  label: string;
  profile: string;
  /** The cookie database. */
  path: string;
  /** Where the macOS keychain has the password of the cookies. */
  keychainService?: string;
}

export interface LoginCookie {
  /** With a leading dot, the cookie also belongs to the hosts below; without, to this one alone. */
  host: string;
  name: string;
  /** Missing where only the rest was asked for. */
  value?: string;
  path: string;
  secure: boolean;
  httpOnly: boolean;
  /** Missing for one that leaves it to the browser. */
  sameSite?: "None" | "Lax" | "Strict";
  /** Seconds since 1970; null for a cookie that ends with the browser. */
  expiresAt: number | null;
  /** Seconds since 1970. */
  lastAccessedAt: number;
}
