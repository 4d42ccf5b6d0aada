// Which tabs there are, whose they are, in which order, and which of them is in front. Knows nothing of how a page is
// made or shown.
import { randomUUID } from "node:crypto";
import type {
  BrowserApproval,
  BrowserDownload,
  BrowserState,
  BrowserTabState,
  SiteTool,
  SiteToolActivity,
} from "@tidewell/types";
import type { Page } from "../shell/index.ts";
import { withoutLogin } from "./addresses.ts";

/** So many pages at a time; there may be more tabs. */
const TAB_LIMIT = 20;
/** Longer ones are cut where they are shown; the page keeps them whole. */
const MAX_SHOWN_URL = 4_000;

export interface BrowserTab extends TabFacts {
  readonly tabId: string;
  /** The conversation that the tab belongs to. */
  ownerSessionId: string;
}

interface TabFacts {
  /** The tab whose site opened this one. */
  opener?: BrowserTab;
  /** Absent while the tab is suspended. */
  page: Page | undefined;
  title: string;
  url: string;
  favicon: string | null;
  isLoading: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
  isCrashed: boolean;
  /** Nothing has been opened in it yet; the app's page draws what stands there. */
  isNew: boolean;
  /** The agent has opened it, perhaps while the person writes in another. */
  isUnasked: boolean;
  /** What the agent is doing here; nobody closes or suspends such a tab for lack of room. */
  working: string | null;
  approval: BrowserApproval | null;
  download: BrowserDownload | null;
  /** The site has asked for files, and the person is choosing some. */
  isPicking: boolean;
  /** What the site has said in boxes of the browser and how they were answered, until the agent has heard it. */
  dialogs: { says: string; answer: string }[];
  /** Where a suspended page was read. */
  scroll: { x: number; y: number };
  /** Raised by every navigation: what was learnt of the page before no longer holds. */
  webMcpRevision: number;
  webMcpToolCount: number;
  webMcpTools: SiteTool[];
  webMcpActivity: SiteToolActivity[];
}

export class BrowserTabs {
  readonly limit: number;
  readonly #changed: () => void;
  /** In the order of the strip. */
  #tabs: BrowserTab[] = [];
  readonly #activeByOwner = new Map<string, string>();
  /** The tab used last at the end. */
  readonly #used = new Set<BrowserTab>();

  /** `changed` is called after every change that somebody could see. */
  constructor(changed: () => void, limit = TAB_LIMIT) {
    this.#changed = changed;
    this.limit = limit;
  }

  get all(): readonly BrowserTab[] {
    return this.#tabs;
  }

  get live(): BrowserTab[] {
    return this.#tabs.filter(({ page }) => page);
  }

  get(tabId: string | null | undefined): BrowserTab | undefined {
    return this.#tabs.find((tab) => tab.tabId === tabId);
  }

  ofPage(page: Page): BrowserTab | undefined {
    return this.#tabs.find((tab) => tab.page === page);
  }

  ownedBy(sessionId: string): BrowserTab[] {
    return this.#tabs.filter(({ ownerSessionId }) => ownerSessionId === sessionId);
  }

  active(sessionId: string): BrowserTab | undefined {
    return this.get(this.#activeByOwner.get(sessionId));
  }

  /** Goes in front of the others, unless it is to wait `behind` the one that is there. */
  add(
    ownerSessionId: string,
    facts: Pick<TabFacts, "page" | "url"> & Partial<TabFacts>,
    options: { behind?: boolean } = {},
  ): BrowserTab {
    const tab: BrowserTab = {
      tabId: randomUUID(),
      ownerSessionId,
      title: "",
      favicon: null,
      isLoading: false,
      canGoBack: false,
      canGoForward: false,
      isCrashed: false,
      isNew: false,
      isUnasked: false,
      working: null,
      approval: null,
      download: null,
      isPicking: false,
      dialogs: [],
      scroll: { x: 0, y: 0 },
      webMcpRevision: 0,
      webMcpToolCount: 0,
      webMcpTools: [],
      webMcpActivity: [],
      ...facts,
    };
    this.#tabs.push(tab);
    if (options.behind && this.active(ownerSessionId)) {
      this.touch(tab);
      this.#changed();
    } else this.select(tab);
    return tab;
  }

  update(tab: BrowserTab, facts: Partial<TabFacts>): void {
    Object.assign(tab, facts);
    this.#changed();
  }

  /** Puts it in front of the other tabs of its conversation. */
  select(tab: BrowserTab): void {
    this.#activeByOwner.set(tab.ownerSessionId, tab.tabId);
    this.touch(tab);
    this.#changed();
  }

  touch(tab: BrowserTab): void {
    this.#used.delete(tab);
    this.#used.add(tab);
  }

  /** Itself, or where it was opened from once it has closed. */
  remaining(tab: BrowserTab): BrowserTab | undefined {
    let one: BrowserTab | undefined = tab;
    while (one && !this.#tabs.includes(one)) one = one.opener;
    return one;
  }

  /** The tab that it was opened from comes to the front, or its neighbour. */
  remove(tab: BrowserTab): void {
    const siblings = this.ownedBy(tab.ownerSessionId);
    const at = siblings.indexOf(tab);
    if (at < 0) return;
    this.#tabs = this.#tabs.filter((other) => other !== tab);
    this.#used.delete(tab);
    if (this.#activeByOwner.get(tab.ownerSessionId) === tab.tabId) {
      const opener = siblings.find((one) => one === tab.opener);
      const next = opener ?? siblings[at + 1] ?? siblings[at - 1];
      if (next) this.#activeByOwner.set(tab.ownerSessionId, next.tabId);
      else this.#activeByOwner.delete(tab.ownerSessionId);
    }
    this.#changed();
  }

  /** The named ones in this order; the places of all others stay. */
  reorder(tabIds: readonly string[]): void {
    const named = [...new Set(tabIds)].flatMap((id) => this.get(id) ?? []);
    const isNamed = new Set(named);
    this.#tabs = this.#tabs.map((tab) => (isNamed.has(tab) ? (named.shift() ?? tab) : tab));
    this.#changed();
  }

  /** A conversation that begins takes along what was opened while it had no name yet. */
  adopt(from: string, to: string): void {
    const front = this.#activeByOwner.get(from);
    for (const tab of this.ownedBy(from)) tab.ownerSessionId = to;
    this.#activeByOwner.delete(from);
    if (front) this.#activeByOwner.set(to, front);
    this.#changed();
  }

  /** Who gives way when there are too many: the one used longest ago that `mayGo`. */
  surplus(mayGo: (tab: BrowserTab) => boolean): BrowserTab | undefined {
    if (this.live.length <= this.limit) return undefined;
    return [...this.#used].find(
      (tab) => tab.page && !tab.isLoading && !tab.working && !tab.approval && mayGo(tab),
    );
  }

  describe(visibleSessionId: string | null, isPaused: (sessionId: string) => boolean): BrowserState {
    return {
      activeTabId: this.active(visibleSessionId ?? "")?.tabId ?? null,
      activeTabIdByOwner: Object.fromEntries(this.#activeByOwner),
      visibleSessionId,
      tabs: this.#tabs.map((tab) => describeTab(tab, isPaused(tab.ownerSessionId))),
    };
  }
}

/** The address of the page on screen; `tab.url` may already name the next one. */
export function currentUrl({ page, url }: BrowserTab): string {
  const current = withoutLogin(page?.url || url);
  if (current.startsWith("about:blank")) return "about:blank";
  // An error of the browser stands in place of the wanted page.
  return current.startsWith("chrome-error:") ? url : current;
}

export function describeTab(tab: BrowserTab, isPaused: boolean): BrowserTabState {
  return {
    tabId: tab.tabId,
    ownerSessionId: tab.ownerSessionId,
    title: tab.title,
    url: tab.url.length > MAX_SHOWN_URL ? `${tab.url.slice(0, MAX_SHOWN_URL)}…` : tab.url,
    hasBadCertificate: tab.page?.hasBadCertificate ?? false,
    favicon: tab.favicon,
    isLoading: tab.isLoading,
    canGoBack: tab.canGoBack,
    canGoForward: tab.canGoForward,
    isSuspended: tab.page === undefined,
    isCrashed: tab.isCrashed,
    isPaused,
    working: tab.working,
    siteToolCount: tab.webMcpToolCount,
    siteTools: tab.webMcpTools,
    siteToolActivity: tab.webMcpActivity,
    browserApproval: tab.approval,
    download: tab.download,
  };
}
