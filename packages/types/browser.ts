// The built-in browser as the desktop tells it to its page.

/** What the agent can ask of the browser: each is an operation of the desktop's and a tool of the agent's. */
export type BrowserOperation = BrowserTask | BrowserTabTask;

/** Without a look at a page that is there already. */
export type BrowserTask = "tabs" | "open" | "close";

export type BrowserTabTask = "navigate" | "observe" | "click" | "type" | "press" | "site_tools" | "site_tool";

/** A question that a tab waits with; the person answers it in the app, never in the tab. */
export interface BrowserApproval {
  id: string;
  title: string;
  message: string;
  /** What the site calls the thing that the question is about. Kept apart: it may read like the app's own words. */
  calledBySite?: { what: "this" | "the field"; name: string };
  /** What the site shows beside it, where it has several of that name. */
  besideIt?: string;
  detail: string;
  approveLabel: string;
  /** "Deny" when absent; null for a notice, which can only be closed. */
  denyLabel?: string | null;
  /** What stands in the field of a question that wants a text for an answer. */
  defaultText?: string;
  /** The answer is a name and a password, with a colon between them. */
  wantsLogin?: boolean;
}

/** The last file that the tab has handed over. */
export interface BrowserDownload {
  name: string;
  /** Where it lies, once it is saved. */
  path: string | null;
  state: "running" | "saved" | "failed";
}

/** A tool that a site offers the agent; all of it is the site's own claim. */
export interface SiteTool {
  /** Absent until the agent has listed the tools. */
  toolId?: string;
  name: string;
  title: string;
  origin: string;
  readOnly: boolean;
}

/** One use of a site's tool. */
export interface SiteToolActivity {
  tabId: string;
  name: string;
  origin: string;
  readOnly: boolean;
  status: "completed" | "failed";
  /** Why it failed. */
  code?: string;
  at: string;
}

export interface BrowserTabState {
  tabId: string;
  /** The conversation that the tab belongs to; no other sees it. */
  ownerSessionId: string;
  title: string;
  url: string;
  /** The browser has warned of this site, and the person wants to see it all the same. */
  hasBadCertificate: boolean;
  /** A PNG as a data address. */
  favicon: string | null;
  isLoading: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
  /** Its page is closed; selecting the tab brings it back. */
  isSuspended: boolean;
  isCrashed: boolean;
  /** The person has taken over from the agent. */
  isPaused: boolean;
  /** What the agent is doing here. */
  working: string | null;
  siteToolCount: number;
  siteTools: SiteTool[];
  siteToolActivity: SiteToolActivity[];
  browserApproval: BrowserApproval | null;
  download: BrowserDownload | null;
}

export interface BrowserState {
  activeTabId: string | null;
  activeTabIdByOwner: Record<string, string>;
  visibleSessionId: string | null;
  tabs: BrowserTabState[];
}

/** A place in the page, in its own pixels at the given zoom. */
export interface BrowserBounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** One server; credentials may stand in its address and are never shown again. */
export interface BrowserProxySettings {
  server: string;
  /** Hosts that are reached without it. */
  bypass?: string[];
}
