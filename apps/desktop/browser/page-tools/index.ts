// The tools that sites offer the agent.
//
//   frame-policy.ts   which frames may offer any
//   discovery.ts      reads them; descriptor.ts and schema.ts let through only what is safe to hold
//   broker.ts         lists them to the agent; tool-run.ts uses one, with the person's yes
//   frame-scripts.ts  everything that is run in a site's frames; its texts lie in `page-scripts/site-tools`
import { sleep } from "@tidewell/base/deadline.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { callOf, SHELL_WORLD } from "../../shell/index.ts";
import type { PageTools, PageToolsHost } from "../page-tools.ts";
import { createWebMcpBroker } from "./broker.ts";
import { createWebMcpFramePolicy } from "./frame-policy.ts";

const REFRESH_AFTER_MS = 250;
const MAX_ACTIVITY = 20;

export function createPageTools(host: PageToolsHost): PageTools {
  const { partition, tabs, isAllowed, assertTabAccess, confirmBrowserAction } = host;
  const policy = createWebMcpFramePolicy(partition);
  policy.install();
  partition.setScript("site-tools-world", { world: SHELL_WORLD, source: callOf("site-tools/world.js") });
  partition.setScript("site-tools", { world: "page", source: callOf("site-tools/runtime.js") });

  const broker = createWebMcpBroker({
    getTab: (tabId) => tabs.get(tabId),
    getActiveTabId: (sessionId) => tabs.active(sessionId)?.tabId,
    assertTabAccess,
    isFrameAllowed: async (frame) => (await isAllowed(frame.url)) && policy.checkFrame(frame),
    async confirmExecution({ tabId, signal, tool, inputSummary }) {
      const isAgreed = await confirmBrowserAction({
        tabId,
        signal,
        title: "Allow website action?",
        message: `Allow ${tool.origin} to run “${tool.name}”?`,
        detail: `This website tool may change data. Arguments: ${inputSummary}`,
        approveLabel: "Allow once",
      });
      const tab = tabs.get(tabId);
      return !isAgreed && tab && host.isLeaving(tab) ? "page-left" : isAgreed;
    },
    async confirmResultDisclosure({ tabId, signal, tool, resultText }) {
      const tab = tabs.get(tabId);
      const front = tab && tabs.active(tab.ownerSessionId);
      // The tool may have opened a window, which now covers the tab that has to ask.
      const opened = front?.opener === tab ? front : undefined;
      if (tab && opened) tabs.select(tab);
      const isAgreed = await confirmBrowserAction({
        tabId,
        signal,
        title: "Share website result?",
        message: `Share the result from ${tool.origin} with this conversation and its model provider?`,
        detail: `${BEFORE_SHARING}\n\n${resultText}`,
        approveLabel: "Share result",
      });
      if (opened && tabs.get(opened.tabId) && tabs.active(opened.ownerSessionId) === tab) tabs.select(opened);
      return isAgreed;
    },
    onActivity(activity) {
      const tab = tabs.get(activity.tabId);
      if (!tab) return;
      tabs.update(tab, { webMcpActivity: [activity, ...tab.webMcpActivity].slice(0, MAX_ACTIVITY) });
    },
    onToolsChanged(tabId, webMcpTools) {
      const tab = tabs.get(tabId);
      if (tab) tabs.update(tab, { webMcpTools, webMcpToolCount: webMcpTools.length });
    },
  });

  const refreshes = new KeyedChain();
  const waiting = new Set<string>();
  /** Read a tab's tools once at a time, however often the site changes them. */
  const refreshLater = (tabId: string) => {
    if (waiting.has(tabId)) return;
    waiting.add(tabId);
    void sleep(REFRESH_AFTER_MS).then(() =>
      refreshes.run(tabId, () => {
        waiting.delete(tabId);
        return broker.refreshTabToolCount(tabId);
      }),
    );
  };

  return {
    listTools: (request) => broker.listTools(request),
    executeTool: (request, options) => broker.executeTool(request, options),
    invalidateTab: (tabId) => broker.invalidateTab(tabId),
    pageStopped: refreshLater,
    hear({ tabId, page }, { world, frame, name }) {
      if (world !== SHELL_WORLD) return;
      if (name === "site-tools-changed") refreshLater(tabId);
      if (name === "frame-check") {
        const tell = (verdict: unknown) => page?.tell(SHELL_WORLD, "frame-verdict", verdict, frame);
        // The frame may be gone by now.
        void policy
          .checkFrame(frame)
          .then(tell)
          .catch(() => {});
      }
    },
  };
}

const BEFORE_SHARING =
  "The website action has already run. Review this complete result for passwords, session cookies, tokens or other private data before sharing. Denying keeps the result out of the conversation and does not undo the action.";
