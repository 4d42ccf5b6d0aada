// The tools that sites themselves offer the agent: what the panel tells them, asks of them and lends them.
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
  /** A navigation has begun in the tab, or it has closed. */
  invalidateTab(tabId: string): void;
  /** The tab's page has stopped loading. */
  pageStopped(tabId: string): void;
  /** What a world apart in the tab's page says. */
  hear(tab: BrowserTab, message: PageEvents["message"]): void;
}

export interface PageToolsHost {
  /** Has no pages yet. */
  partition: Partition;
  tabs: BrowserTabs;
  confirmBrowserAction: BrowserApprovals["confirm"];
  /** Whether another document is on its way, which takes the tab's question back. */
  isLeaving(tab: BrowserTab): boolean;
  /** Fails with "wrong_conversation" or "website_blocked". */
  assertTabAccess(tabId: string, sessionId: string): Promise<BrowserTab>;
  /** Whether the agent may have to do with this address. */
  isAllowed(url: string): Promise<boolean>;
}

/** Of a browser whose sites have none. */
export const NO_PAGE_TOOLS: PageTools = {
  listTools: async ({ tabId }) => ({ ok: true, tabId, tools: [] }),
  executeTool: async () => ({ ok: false, code: "tool_not_found", error: "This site offers no tools." }),
  invalidateTab: () => {},
  pageStopped: () => {},
  hear: () => {},
};
