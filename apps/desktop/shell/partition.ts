// A browsing partition: one Chromium process with a data folder of its own, started on first need.
import type { Notices } from "./emitter.ts";
import type { Page, PageScript } from "./page.ts";

/** What this layer needs to know of the program that uses it. `createApp` returns such an object. */
export interface ShellHost {
  /** Folder that holds everything of this profile. */
  readonly userData: string;
  readonly appName: string;
  /** True without a display: windows exist, but nobody sees them, and dialogs are answered from a file. */
  readonly headless: boolean;
  /** Number of device pixels for a CSS pixel on the display of the app's windows. Known once there is a window. */
  displayScale?: number;
  /** Chromium switches for a partition. Null stands for a switch without value. */
  switchesFor(partition: string): ReadonlyMap<string, string | null>;
}

export interface Cookie {
  name: string;
  value: string;
  domain: string;
  path: string;
  /** Seconds since 1970, or -1 for a cookie that ends with the process. */
  expires: number;
  httpOnly: boolean;
  secure: boolean;
  sameSite?: "Strict" | "Lax" | "None";
  partitionKey?: { topLevelSite: string; hasCrossSiteAncestor: boolean };
}

export interface CookieToSet {
  name: string;
  value: string;
  url?: string;
  domain?: string;
  path?: string;
  expires?: number;
  httpOnly?: boolean;
  secure?: boolean;
  sameSite?: "Strict" | "Lax" | "None";
}

export interface CookieStore {
  all(): Promise<Cookie[]>;
  set(cookies: CookieToSet[]): Promise<void>;
  remove(
    cookie: Pick<CookieToSet, "name" | "url" | "domain" | "path"> & Pick<Cookie, "partitionKey">,
  ): Promise<void>;
}

export interface Download {
  id: string;
  url: string;
  suggestedName: string;
  /** The page that began the download, if it still exists. */
  page?: Page;
  /** True if the user neither pressed nor loaded anything: the site hands the file over by itself. */
  isUnasked?: boolean;
  cancel(): Promise<void>;
  /**
   * Settles with the path of the finished file, whose name this layer has chosen. Fails when the download was
   * cancelled.
   */
  finished: Promise<string>;
}

/** What a page, frame or worker is about to send. */
export interface PageRequest {
  url: string;
  method: string;
  hasUpload: boolean;
}

export interface ResponseHeaders {
  page: Page | undefined;
  frameId: string;
  /** The `documentId` that the frame gets if this response becomes its document. */
  documentId: string;
  url: string;
  status: number;
  /** Headers in their order, repeated ones included. */
  headers: { name: string; value: string }[];
}

export interface CertificateProblem {
  url: string;
  /** Chromium's name for the fault, for instance "net::ERR_CERT_AUTHORITY_INVALID". */
  error: string;
  page: Page;
}

export interface ProxyServer {
  scheme: "http" | "https" | "socks4" | "socks5";
  host: string;
  port: number;
  /** Hosts that are reached without the proxy. Loopback addresses always are. */
  bypass?: string[];
}

export interface PartitionEvents {
  /** A site has opened a page by itself. */
  "page-opened": { page: Page; opener: Page | undefined };
  download: Download;
  /**
   * The process has ended, wanted or not. The next call that needs it starts a new one. The partition's pages hear of
   * the end after this notice.
   */
  closed: undefined;
}

export interface PageOptions {
  width?: number;
  height?: number;
  /** Scripts of this page alone. They run after those of the partition. */
  scripts?: Record<string, PageScript>;
}

export type { Page };

export interface Partition extends Notices<PartitionEvents> {
  readonly name: string;
  readonly cookies: CookieStore;
  readonly pages: readonly Page[];
  /** Starts the process early. `createPage` starts it too, if need be. */
  start(): Promise<void>;
  /** True if the partition was ever started, also by an earlier run: it has a data folder. */
  readonly wasStarted: boolean;
  /** True if the last process ended while it had pages, and no new one has been started. */
  readonly wasLost: boolean;
  createPage(options?: PageOptions): Promise<Page>;
  /** Sets a script for all later pages. A second one under the same key replaces the first. */
  setScript(key: string, script: PageScript): void;
  /** Deletes storage and cookies of one origin, or of all. */
  clear(origin?: string): Promise<void>;
  /** Sets the proxy. Null stands for the system's own settings. */
  setProxy(proxy: ProxyServer | null): Promise<void>;
  /** Blocks ports: no page reaches them, whatever host the address names, and whichever way it takes. */
  blockPorts(ports: readonly number[]): Promise<void>;
  /**
   * Sets the function that decides on every single request, redirects included. Must be called before the first page is
   * made.
   */
  onRequest(decide: (request: PageRequest) => Promise<boolean>): void;
  /** Calls the handler with the response of every document, redirects included, before the page sees it. */
  onResponseHeaders(handler: (response: ResponseHeaders) => void): () => void;
  /** Sets the function that decides on certificates that Chromium refuses. Without one they stay refused. */
  onCertificate(decide: (problem: CertificateProblem) => boolean | Promise<boolean>): void;
  /** Sets a permission, for instance "microphone" or "clipboard-read", for the pages of one origin, or of all. */
  setPermission(name: string, setting: "granted" | "denied" | "prompt", origin?: string): Promise<void>;
  /** Ends the process in order, so that it keeps everything stored. */
  close(): Promise<void>;
}
