// Links addressed to the app. This process only hands them on; the app's page decides what each of them does.

export interface DeepLinkOptions {
  /** The distribution's link scheme. */
  scheme: string;
  isPackaged: boolean;
  /** Sends links to the app's page in the main window; false when there is none. */
  deliver(urls: string[]): boolean;
}

export interface DeepLinks {
  /** The links of a command line, whose first entry is the program. */
  forwardedDeepLinks(argv: readonly string[]): string[];
  queueDeepLinks(urls: readonly string[]): void;
  /** Delivers the waiting links: after the main window's first paint, and after every later page load. */
  flushPendingDeepLinks(): void;
}

const DEVELOPMENT_SCHEME = "tidewell-dev";

export function createDeepLinks({ scheme, isPackaged, deliver }: DeepLinkOptions): DeepLinks {
  const schemes = [scheme, "https", "http", ...(isPackaged ? [] : [DEVELOPMENT_SCHEME])];
  let pending: string[] = [];
  return {
    forwardedDeepLinks: (argv) =>
      argv
        .slice(1)
        .map((entry) => entry.trim())
        .filter((entry) => schemes.some((name) => entry.startsWith(`${name}://`))),
    queueDeepLinks(urls) {
      const links = urls.filter((url) => url !== "");
      if (links.length === 0) return;
      // Delivered links stay in the queue too: a page that is still loading, or about to be reloaded, has not received
      // them.
      pending.push(...links);
      deliver(links);
    },
    flushPendingDeepLinks() {
      if (pending.length > 0 && deliver(pending)) pending = [];
    },
  };
}
