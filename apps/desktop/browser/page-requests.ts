// Requests of the app's page to the browser. The bridge accepts them only from the window's main frame while it shows
// the app, so no site can send any.
import { asText, ensurePlainObject, nonBlank, textsIn } from "@tidewell/base/values.ts";
import { runDetachedTask } from "../app/process-resilience.ts";
import type { Bridge, BridgeHandler } from "../shell/index.ts";
import { isWebLink } from "./addresses.ts";
import type { BrowserPanel } from "./panel.ts";
import type { ProxyControl } from "./proxy/proxy-control.ts";
import type { ShortcutFocus } from "./shortcut-focus.ts";
import { describeTab } from "./tabs.ts";

export interface BrowserRequestNeeds {
  panel: BrowserPanel;
  proxy: ProxyControl;
  focus: ShortcutFocus;
}

/**
 * Puts every handler under the common prefix, so a key of the record below is also the last part
 * of the channel's name: `show` answers "tidewell:browser:show". Renaming a key changes what the
 * app's page must call.
 */
export function registerBrowserRequests(bridge: Bridge, needs: BrowserRequestNeeds): void {
  for (const [name, handler] of Object.entries(browserRequests(needs))) {
    bridge.handle(`tidewell:browser:${name}`, handler);
  }
}

/**
 * Arguments arrive as unknown values, so each handler converts or checks what it takes before
 * using it. The helpers at the top look up tabs and owners anew at each request, because both
 * change between requests.
 */
function browserRequests({ panel, proxy, focus }: BrowserRequestNeeds): Record<string, BridgeHandler> {
  const { tabs, control, tasks } = panel;
  // A request that names no conversation counts for the visible one, and for the empty id if none
  // is visible.
  const ownerOf = (sessionId: unknown) => nonBlank(sessionId) ?? panel.visibleSession ?? "";
  const tabOf = (tabId: unknown) => {
    // A missing id becomes the text "undefined" here, so it ends in the error below unless a tab
    // has that very id.
    const tab = tabs.get(String(tabId));
    if (!tab) throw new Error("There is no such tab.");
    return tab;
  };
  const ownedTab = (tabId: unknown, sessionId: unknown) => {
    const tab = tabOf(tabId);
    // The id is compared as it came, without falling back to the visible conversation. A request
    // that leaves it out is refused.
    if (tab.ownerSessionId !== sessionId) throw new Error("This tab belongs to another conversation.");
    return tab;
  };
  const handleOf = (tabId: unknown) => {
    const tab = tabOf(tabId);
    return describeTab(tab, control.isPaused(tab.ownerSessionId));
  };
  const siteTools = (operation: string, args: unknown) =>
    tasks.run({ sessionId: panel.visibleSession, operation, args: ensurePlainObject(args) });

  return {
    show: (_, bounds, sessionId) => panel.show(bounds, nonBlank(sessionId)),
    hide: (_, options) => {
      // Anything but exactly `true` clears the focus, a missing options object included.
      if (ensurePlainObject(options).preserveShortcutFocus !== true) focus.clear();
      panel.hide();
    },
    setBounds: (_, bounds) => panel.setBounds(bounds),
    setVisibleSession: (_, sessionId, options) => {
      const { from, running } = ensurePlainObject(options);
      tasks.setRunning(textsIn(running));
      panel.setVisibleSession(nonBlank(sessionId) ?? null, nonBlank(from));
    },
    openUrl: async (_, address, _provider, options) => {
      const owner = ownerOf(ensurePlainObject(options).sessionId);
      const { tabId } = await panel.openUrl(String(address ?? ""), owner);
      return { ok: true, tabId };
    },
    navigate: (_, address) => panel.navigate(String(address ?? "")),
    // `void` drops what `go` returns, so the app's page gets no value. A front tab without a page
    // is left as it is.
    back: async () => void (await panel.requireFront().page?.go(-1)),
    forward: async () => void (await panel.requireFront().page?.go(1)),
    reload: () => panel.reload(panel.requireFront()),
    // The counts are spread last and win if both objects have a key of the same name.
    getState: () => ({ ...panel.state, ...panel.counts() }),
    createTab: async (_, address, sessionId) => {
      const { tabId } = await panel.createTab(nonBlank(address), ownerOf(sessionId));
      return { tabId };
    },
    // Null and undefined both mean the front tab. An id that is given but unknown fails, so a late
    // request can't close a different tab by mistake.
    closeTab: (_, tabId) => panel.closeTab(tabId == null ? panel.requireFront() : tabOf(tabId)),
    suspendTab: (_, tabId) => panel.suspendTab(tabOf(tabId)),
    restoreTab: async (_, tabId, sessionId) => {
      await panel.restoreTab(ownedTab(tabId, sessionId));
      // The tab is described after the restoring has ended, so the answer shows its new state.
      return handleOf(tabId);
    },
    releaseTab: async (_, tabId, sessionId) => {
      const tab = ownedTab(tabId, sessionId);
      // Checked before suspending, so a tab in use by a task keeps its page. Ownership has been
      // checked already, and another conversation learns nothing about whether the tab is busy.
      if (tasks.isBusy(tab)) throw new Error("Browser tab is busy.");
      await panel.suspendTab(tab);
      return { tabId: tab.tabId, released: true };
    },
    closeAllTabs: () => panel.closeAllTabs(),
    closeSessionTabs: (_, sessionId) => panel.closeSessionTabs(String(sessionId ?? "")),
    selectTab: async (_, tabId) => {
      const tab = tabOf(tabId);
      await panel.selectTab(tab);
      return tab.tabId;
    },
    reorderTabs: (_, tabIds) => tabs.reorder(textsIn(tabIds)),
    approve: (_, tabId, approvalId, allowed, text) =>
      panel.approve(panel.requireVisible(tabId), approvalId, allowed === true, asText(text)),
    taskControl: (_, tabId, action) => {
      const { ownerSessionId } = panel.requireVisible(tabId);
      // Pausing applies to the conversation that owns the tab, not to this tab alone.
      if (action === "pause") control.pause(ownerSessionId);
      else if (action === "resume") control.resume(ownerSessionId);
      else throw new Error("Unsupported browser control.");
    },
    listTabs: () => panel.state.tabs,
    listWebMcpTools: (_, args) => siteTools("site_tools", args),
    executeWebMcpTool: (_, args) => siteTools("site_tool", args),
    setProxy: (_, settings) => proxy.set(settings),
    getProxy: () => proxy.current,
    setControlEnabled: (_, isEnabled) => {
      // A conversation with three tabs is in this list three times.
      const owners = tabs.all.map(({ ownerSessionId }) => ownerSessionId);
      control.setEnabled(isEnabled === true, owners);
      // Answers with the state that the control now has, which need not be the one asked for.
      return control.isEnabled;
    },
    showTabContextMenu: (_, tabId, point) => panel.menus.forTab(tabOf(tabId), pointOf(point)),
    find: (_, text, backwards) => panel.find(String(text ?? ""), backwards === true),
    destroy: () => panel.closeAllTabs(),
    "link-route": async (sender, message) => {
      const { url, sessionId } = ensurePlainObject(message);
      // Other addresses are dropped silently, whereas an unknown tab elsewhere in this record is
      // an error.
      if (!isWebLink(url)) return;
      await panel.checkPolicy({ url });
      // If the document has changed, the link that the person clicked on is no longer there.
      if (sender.documentId === sender.page.mainFrame.documentId)
        await panel.openUrl(url, ownerOf(sessionId));
    },
    "link-context-menu": (_, message) => {
      const { url, sessionId, point } = ensurePlainObject(message);
      if (!isWebLink(url)) return;
      // The handler doesn't wait for the menu, so the request is answered while the person is
      // still choosing.
      runDetachedTask("show link menu", () => panel.menus.forLink(url, ownerOf(sessionId), pointOf(point)));
    },
    "shortcut-focus": (_, tabId) => focus.set(nonBlank(tabId)),
  };
}

function pointOf(point: unknown): { x: number; y: number } {
  const { x, y } = ensurePlainObject(point);
  // What is missing or no number becomes 0: { x: "12" } gives { x: 12, y: 0 }.
  return { x: Number(x) || 0, y: Number(y) || 0 };
}
