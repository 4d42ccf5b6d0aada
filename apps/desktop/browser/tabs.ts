// Keeps the tabs: whose they are, their order, and which of them is in front. How a page is made or shown is decided
// elsewhere.
import { randomUUID } from "node:crypto";
import type {
  BrowserApproval,
  BrowserDownload,
  BrowserState,
  BrowserTabState,
  SiteTool,
  SiteToolActivity,
} from "@tidewell/types";
import type { Frame, Page } from "../shell/index.ts";
import { withoutLogin } from "./addresses.ts";

/** Limit for open pages, beside those that hold something of the person's. There may be more tabs. */
const TAB_LIMIT = 20;
/** Length at which a shown address is cut. The page itself keeps all of it. */
const MAX_SHOWN_URL = 4_000;

export interface BrowserTab extends TabFacts {
  readonly tabId: string;
  /** The conversation that the tab belongs to. */
  ownerSessionId: string;
}

interface TabFacts {
  /** The tab whose site opened this one. */
  opener?: BrowserTab;
  /** The tab in which the person was writing when the agent opened this one behind it. */
  behind?: BrowserTab | undefined;
  /** Undefined while the tab is suspended. */
  page: Page | undefined;
  title: string;
  url: string;
  favicon: string | null;
  isLoading: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
  isCrashed: boolean;
  /** True until something is opened in the tab. The app's page draws its content meanwhile. */
  isNew: boolean;
  /** True if the agent has opened the tab, perhaps while the person writes in another, until they turn to it. */
  isUnasked: boolean;
  /** What the agent is doing in the tab. Such a tab is neither closed nor suspended for lack of room. */
  working: string | null;
  approval: BrowserApproval | null;
  download: BrowserDownload | null;
  /** Whether the person is choosing files for the site. */
  isPicking: boolean;
  /** Dialogs of the site and their answers, until the agent has heard of them. */
  dialogs: { says: string; answer: string }[];
  /** Frames in which the person has entered something, each with the document that held it then. */
  entries: Map<Frame, string>;
  /** Scroll position of a suspended page. */
  scroll: { x: number; y: number };
  /** Number that rises with every navigation: what was learnt of the page before no longer holds. */
  webMcpRevision: number;
  webMcpToolCount: number;
  webMcpTools: SiteTool[];
  webMcpActivity: SiteToolActivity[];
}

export class BrowserTabs {
  readonly limit: number;
  readonly #changed: () => void;
  /** The tabs in the order in which they are shown. */
  #tabs: BrowserTab[] = [];
  readonly #activeByOwner = new Map<string, string>();
  /** The tabs by last use, the latest at the end. */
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

  /** Adds a tab in front of the others, or with `behind` behind the one that is there. */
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
      entries: new Map(),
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

  /** Puts the tab in front of the others of its conversation. */
  select(tab: BrowserTab): void {
    this.#activeByOwner.set(tab.ownerSessionId, tab.tabId);
    this.touch(tab);
    this.#changed();
  }

  touch(tab: BrowserTab): void {
    this.#used.delete(tab);
    this.#used.add(tab);
  }

  /** Returns the tab, or if it has closed, the one that it was opened from. */
  remaining(tab: BrowserTab): BrowserTab | undefined {
    let one: BrowserTab | undefined = tab;
    while (one && !this.#tabs.includes(one)) one = one.opener;
    return one;
  }

  /** Removes the tab. The one that it was opened from comes to the front, else its neighbour. */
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

  /** Sorts the named tabs in this order. All others keep their places. */
  reorder(tabIds: readonly string[]): void {
    const named = [...new Set(tabIds)].flatMap((id) => this.get(id) ?? []);
    const isNamed = new Set(named);
    this.#tabs = this.#tabs.map((tab) => (isNamed.has(tab) ? (named.shift() ?? tab) : tab));
    this.#changed();
  }

  /**
   * Gives all tabs of one conversation to another. The caller reports the change, once the other conversation is on
   * screen. If that happened here, the tab in front would go for a moment, and with it what is being typed there.
   */
  adopt(from: string, to: string): void {
    const front = this.#activeByOwner.get(from);
    for (const tab of this.ownedBy(from)) tab.ownerSessionId = to;
    this.#activeByOwner.delete(from);
    if (front) this.#activeByOwner.set(to, front);
  }

  /**
   * Returns the page to suspend if there are too many: the one used longest ago for which `mayGo` is true. A page in
   * which the person has entered something stays, as it would be lost, and takes no room from the others.
   */
  surplus(mayGo: (tab: BrowserTab) => boolean): BrowserTab | undefined {
    const free = [...this.#used].filter((tab) => tab.page && !holdsEntries(tab));
    if (free.length <= this.limit) return undefined;
    return free.find((tab) => !tab.isLoading && !tab.working && !tab.approval && mayGo(tab));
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

/** Whether the person has entered something in the tab that could be lost. It goes with its document. */
export function holdsEntries({ entries }: BrowserTab): boolean {
  return [...entries].some(([frame, documentId]) => {
    const holder = holderOfText(frame);
    return !holder.detached && holder.documentId === documentId;
  });
}

/** A frame without an address of its own is a part of the document around it, as in editors of formatted text. */
export function holderOfText(frame: Frame): Frame {
  return frame.parent && /^(about:|$)/.test(frame.url) ? holderOfText(frame.parent) : frame;
}

/** Returns the address of the page on screen. `tab.url` may already be the next one. */
export function currentUrl({ page, url }: BrowserTab): string {
  const current = withoutLogin(page?.url || url);
  if (current.startsWith("about:blank")) return "about:blank";
  // In place of the wanted page, the browser shows an error with an address of its own.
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
