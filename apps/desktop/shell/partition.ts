// A browsing partition: one Chromium process with a data folder of its own, started on first need.
import type { Notices } from "./emitter.ts";
import type { Page, PageScript } from "./page.ts";

/** What the layer must know of the program that it serves; `createApp` answers one. */
export interface ShellHost {
  /** The folder that holds everything of this profile. */
  readonly userData: string;
  readonly appName: string;
  /** No display: windows exist, nobody sees them, and dialogs are answered by a script. */
  readonly headless: boolean;
  /** Device pixels of a CSS pixel where the app's windows are, once there is one. */
  displayScale?: number;
  /** Chromium switches for a partition; a value of null is a switch without value. */
  switchesFor(partition: string): ReadonlyMap<string, string | null>;
}

export interface Cookie {
  name: string;
  value: string;
  domain: string;
  path: string;
  /** Seconds since 1970; -1 for a cookie that ends with the process. */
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
  /** The page that began it, when it is still there. */
  page?: Page;
  /** No press or load accounts for it: the site hands it over by itself. */
  isUnasked?: boolean;
  cancel(): Promise<void>;
  /** Where the finished file lies, under a name of the layer's own; fails when it was cancelled. */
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
  /** What the frame's `documentId` will be, should this response become its document. */
  documentId: string;
  url: string;
  status: number;
  /** In their order, repeated ones included. */
  headers: { name: string; value: string }[];
}

export interface CertificateProblem {
  url: string;
  /** Chromium's name of the fault, for instance "net::ERR_CERT_AUTHORITY_INVALID". */
  error: string;
  page: Page;
}

export interface ProxyServer {
  scheme: "http" | "https" | "socks4" | "socks5";
  host: string;
  port: number;
  /** Hosts that are reached directly; loopback addresses always are. */
  bypass?: string[];
}

export interface PartitionEvents {
  /** A page that no one here asked for: a site opened it. */
  "page-opened": { page: Page; opener: Page | undefined };
  download: Download;
  /** The process has ended, wanted or not; the next need starts a new one. Its pages hear it afterwards. */
  closed: undefined;
}

export interface PageOptions {
  url?: string;
  width?: number;
  height?: number;
  /** Scripts of this page alone, after those of the partition. */
  scripts?: Record<string, PageScript>;
}

export type { Page };

export interface Partition extends Notices<PartitionEvents> {
  readonly name: string;
  readonly cookies: CookieStore;
  readonly pages: readonly Page[];
  /** Before the first page needs it; `createPage` starts it too. */
  start(): Promise<void>;
  /** Now or at any time before: it has a data folder. */
  readonly wasStarted: boolean;
  /** Its last process ended with pages that nobody had closed, and none has come since. */
  readonly wasLost: boolean;
  createPage(options?: PageOptions): Promise<Page>;
  /** A script for every page made from now on. A second one under the same key replaces the first. */
  setScript(key: string, script: PageScript): void;
  /** Storage and cookies of one origin, or of all. */
  clear(origin?: string): Promise<void>;
  /** Null: whatever the system uses. */
  setProxy(proxy: ProxyServer | null): Promise<void>;
  /** No page reaches these ports, whatever host the address names and however it gets there. */
  blockPorts(ports: readonly number[]): Promise<void>;
  /** Decides on every single request, redirects included. To be called before the first page is made. */
  onRequest(decide: (request: PageRequest) => Promise<boolean>): void;
  /** Hears the response of every document, redirects included, before the page sees it. */
  onResponseHeaders(handler: (response: ResponseHeaders) => void): () => void;
  /** Decides on certificates that Chromium refuses; without a decider they stay refused. */
  onCertificate(decide: (problem: CertificateProblem) => boolean | Promise<boolean>): void;
  /** For instance "microphone" or "clipboard-read", for the pages of one origin, or of all. */
  setPermission(name: string, setting: "granted" | "denied" | "prompt", origin?: string): Promise<void>;
  /** Ends the process in order, so that everything stored is kept. */
  close(): Promise<void>;
}
