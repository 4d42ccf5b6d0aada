// What the panel and the sites' own tools for the agent need from each other.
import type { PageEvents, Partition } from "../shell/index.ts";
import type { BrowserApprovals } from "./approvals.ts";
import type { BrowserTab, BrowserTabs } from "./tabs.ts";

export interface PageToolRequest {
  tabId: string;
  sessionId: string;
  [argument: string]: unknown;
}

export interface PageTools {
  listTools(request: PageToolRequest): Promise<unknown>;
  executeTool(request: PageToolRequest, options: { signal: AbortSignal }): Promise<unknown>;
  /** Called when a navigation has begun in the tab, or the tab has closed. */
  invalidateTab(tabId: string): void;
  /** Called when the tab's page has stopped loading. */
  pageStopped(tabId: string): void;
  /** Takes a message from our own script in the tab's page. */
  hear(tab: BrowserTab, message: PageEvents["message"]): void;
}

export interface PageToolsHost {
  /** The partition of all tabs. It has no pages yet. */
  partition: Partition;
  tabs: BrowserTabs;
  confirmBrowserAction: BrowserApprovals["confirm"];
  /** Whether another document is on its way. The tab's question is then withdrawn. */
  isLeaving(tab: BrowserTab): boolean;
  /** Returns the tab. Fails with "wrong_conversation" or "website_blocked". */
  assertTabAccess(tabId: string, sessionId: string): Promise<BrowserTab>;
  /** Whether the agent may use this address. */
  isAllowed(url: string): Promise<boolean>;
}

/** For a browser without the tools of sites. */
export const NO_PAGE_TOOLS: PageTools = {
  listTools: async ({ tabId }) => ({ ok: true, tabId, tools: [] }),
  executeTool: async () => ({ ok: false, code: "tool_not_found", error: "This site offers no tools." }),
  invalidateTab: () => {},
  pageStopped: () => {},
  hear: () => {},
};
