// State of the built-in browser, as the desktop tells it to its page.

/** Everything that the agent can ask of the browser. Each is an operation of the desktop and a tool of the agent. */
export type BrowserOperation = BrowserTask | BrowserTabTask;

/** Operations that don't look at an open page. */
export type BrowserTask = "tabs" | "open" | "close";

export type BrowserTabTask = "navigate" | "observe" | "click" | "type" | "press" | "site_tools" | "site_tool";

/** A question that holds a tab up. The person answers in the app, never in the tab. */
export interface BrowserApproval {
  id: string;
  title: string;
  message: string;
  /**
   * The site's own name for the thing in question. Kept apart from the message, as it may read like the app's words.
   */
  calledBySite?: { what: "this" | "the field"; name: string };
  /** Text beside the thing on the page, if the site has several things of that name. */
  besideIt?: string;
  detail: string;
  approveLabel: string;
  /** "Deny" if absent. Null for a notice, which can only be closed. */
  denyLabel?: string | null;
  /** First content of the field, if the question wants a text. */
  defaultText?: string;
  /** True if the answer must be a name and a password, with a colon between them. */
  wantsLogin?: boolean;
}

/** The last file that the tab has downloaded. */
export interface BrowserDownload {
  name: string;
  /** Path of the saved file. */
  path: string | null;
  state: "running" | "saved" | "failed";
}

/** A tool that a site offers to the agent. All fields are the site's own claims. */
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
  /** Code of the failure. */
  code?: string;
  at: string;
}

export interface BrowserTabState {
  tabId: string;
  /** The conversation that owns the tab. No other one sees it. */
  ownerSessionId: string;
  title: string;
  url: string;
  /** True if the browser has warned of this site's certificate, and the person wants to see the site all the same. */
  hasBadCertificate: boolean;
  /** A PNG as a data address. */
  favicon: string | null;
  isLoading: boolean;
  canGoBack: boolean;
  canGoForward: boolean;
  /** True if the tab's page is closed. Selecting the tab opens it again. */
  isSuspended: boolean;
  isCrashed: boolean;
  /** True if the person has taken over from the agent. */
  isPaused: boolean;
  /** The agent's present work in this tab. */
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

/** A place in the page, in the page's own pixels at the given zoom. */
export interface BrowserBounds {
  x: number;
  y: number;
  width: number;
  height: number;
}

/** The proxy. Its address may contain credentials, which are never shown again. */
export interface BrowserProxySettings {
  server: string;
  /** Hosts that are reached without the proxy. */
  bypass?: string[];
}
