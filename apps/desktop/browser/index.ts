// The built-in browser, for the person beside the conversation and for the agent.
//
//   panel.ts      joins everything below, and speaks to the app's page
//   tabs.ts       `BrowserTabs`: who owns which tab, in which order, which one is in front. A `BrowserTab` is a plain
//                 record; change it with `tabs.update(tab, facts)`, so that the page hears of it. `tab.page` is the shell's
//                 `Page`, absent while the tab is suspended: keep `tab`, and ask for its page each time.
//   session.ts    `BrowserSession`: the partition of all tabs, and the only way to a page in it.
//                 `ensureBrowserSession()` answers the same `Partition` every time; its `cookies`, `clear` and
//                 `onResponseHeaders` are for other users of it. `prepare` runs before the first page is made.
//   tab-pages.ts  pages of tabs: opened, followed, suspended, restored, closed
//   placement.ts  where the tab in front is seen
//   spoken-page.ts  what a screen reader finds there, where others see a picture
//   fields.ts     calendars and suggestions of a site's fields
//   site-requests.ts  what sites want from the person: answers, files, other programs, downloads
//   approvals.ts  the one question that a tab may wait with: `confirm` for the agent, `ask` for the site
//   agent/        all that the agent can do here: `task-host.ts` checks and runs what it asks
//   page-tools.ts the one place for tools that sites offer. `BrowserPanelOptions.createPageTools` gets a `PageToolsHost`
//                 and gives the `PageTools`; the tab's fields for them are `webMcpRevision`, `webMcpToolCount`,
//                 `webMcpTools` and `webMcpActivity`.
//   page-tools/   those tools: which frames may offer them, how one is checked, run and answered
//   logins/       sign-ins copied from the person's own browser
//   proxy/        the browser's proxy, with its login
import { isRecord } from "@tidewell/base/values.ts";
import type { AppWindow, Bridge } from "../shell/index.ts";
import { registerBrowserRequests } from "./page-requests.ts";
import { BrowserPanel, type BrowserPanelOptions } from "./panel.ts";
import { ProxyControl } from "./proxy/proxy-control.ts";
import { ShortcutFocus } from "./shortcut-focus.ts";

export { watchOwnPorts } from "./own-ports.ts";
export type { BrowserPanelOptions } from "./panel.ts";
export { createPolicyCheck } from "./policy-check.ts";
export { BROWSER_PARTITION } from "./session.ts";

type TaskRequest = (request: unknown, options: { signal: AbortSignal }) => Promise<unknown>;

export interface Browser {
  panel: BrowserPanel;
  /** Prepares the page of a new main window, before that page is loaded. */
  registerIpc(bridge: Bridge): void;
  registerWindowShortcuts(window: AppWindow): void;
  /**
   * Closes the tab that has the keyboard. Returns false when the keyboard is elsewhere: then "Close" means the window.
   */
  closeFocusedBrowserTab(host?: AppWindow): boolean;
  browserTask: TaskRequest;
  listWebMcpTools: TaskRequest;
  executeWebMcpTool: TaskRequest;
}

export function createBrowserPanel(options: BrowserPanelOptions): Browser {
  const panel = new BrowserPanel(options);
  const focus = new ShortcutFocus(panel);
  const proxy = new ProxyControl(() => panel.session.ensureBrowserSession());
  const siteTools =
    (operation: string): TaskRequest =>
    async (args, { signal }) => {
      if (!isRecord(args)) throw new Error("A request for site tools is a record");
      return panel.tasks.run({ sessionId: args.sessionId, operation, args }, { signal });
    };
  return {
    panel,
    registerIpc(bridge) {
      panel.connect(bridge);
      registerBrowserRequests(bridge, { panel, proxy, focus });
    },
    registerWindowShortcuts(window) {
      focus.register(window);
      panel.follow(window);
    },
    closeFocusedBrowserTab: (host) => focus.closeFocusedBrowserTab(host),
    browserTask: (request, { signal }) => panel.tasks.run(request, { signal }),
    listWebMcpTools: siteTools("site_tools"),
    executeWebMcpTool: siteTools("site_tool"),
  };
}
