// The browser beside the conversation. This panel keeps a place free, into which the desktop draws the tab.
import type { BrowserTabState } from "@tidewell/types";
import { useEffect, useLayoutEffect, useRef, useState } from "preact/hooks";
import { keepFocus, returnFirst, turnToSite } from "../cards/focus.ts";
import { plainText } from "../cards/plain-text.ts";
import type { Browser } from "../model/browser.ts";
import type { BrowserView } from "../model/state.ts";
import { BrowserCard } from "./browser-card.tsx";
import { BrowserTabs } from "./browser-tabs.tsx";
import { BrowserToolbar } from "./browser-toolbar.tsx";

interface Props {
  view: BrowserView;
  browser: Browser;
  /** Whether something of the page lies over the panel. */
  isCovered: boolean;
}

export function BrowserPanel({ view, browser, isCovered }: Props) {
  const tabs = view.tabs.filter((tab) => tab.ownerSessionId === view.visibleSessionId);
  const tab = tabs.find(({ tabId }) => tabId === view.activeTabId);
  const { isComing, toolbarKey, openTab } = useNewTab(browser, tab?.tabId);
  return (
    <section class="browser" aria-label="Browser" data-browser-tab-id={tab?.tabId}>
      <BrowserTabs tabs={tabs} front={tab} openTab={openTab} browser={browser} />
      <BrowserToolbar key={toolbarKey} tab={isComing ? undefined : tab} browser={browser} />
      {tab && <TaskLine tab={tab} browser={browser} />}
      {tab?.download && <DownloadLine download={tab.download} />}
      <Place browser={browser} isCovered={isCovered}>
        <Content tab={tab} browser={browser} />
      </Place>
    </section>
  );
}

/** A new tab has its address field at once, and keeps it when the tab is there: the person types on meanwhile. */
function useNewTab(browser: Browser, frontId: string | undefined) {
  /** The last one that was asked for; without an id until the desktop has made it. */
  const [last, setLast] = useState<{ count: number; tabId?: string }>({ count: 0, tabId: "" });
  const openTab = async () => {
    const count = last.count + 1;
    setLast({ count });
    const tabId = (await browser.openTab()) ?? "";
    setLast((now) => (now.count === count ? { count, tabId } : now));
  };
  useLayoutEffect(() => {
    // Before the next key: it would go to the tab that is still shown.
    if (last.count > 0) document.querySelector<HTMLInputElement>(".browser .address input")?.select();
  }, [last.count]);
  const isComing = last.tabId === undefined;
  const isNew = isComing || last.tabId === frontId;
  return { isComing, toolbarKey: isNew ? `new ${last.count}` : frontId, openTab: () => void openTab() };
}

/** Fills the place while there is no picture of a tab. */
function Content({ tab, browser }: { tab: BrowserTabState | undefined; browser: Browser }) {
  if (tab?.browserApproval) {
    return (
      <BrowserCard key={tab.browserApproval.id} tab={tab} card={tab.browserApproval} browser={browser} />
    );
  }
  if (tab?.isCrashed) {
    return (
      <div class="browser-message">
        <p>This page has stopped working.</p>
        <button type="button" onClick={() => void browser.attempt((bridge) => bridge.reload())}>
          Load it again
        </button>
      </div>
    );
  }
  const { practiceSites } = browser;
  if (!tab || tab.url === "about:blank") {
    return (
      <div class="browser-message">
        <p>Type an address above, or ask the agent to look something up.</p>
        {practiceSites && (
          <button type="button" onClick={() => void browser.go(practiceSites)}>
            Open the practice sites
          </button>
        )}
      </div>
    );
  }
  return null;
}

function TaskLine({ tab, browser }: { tab: BrowserTabState; browser: Browser }) {
  const { tabId, working, isPaused } = tab;
  if (!working && !isPaused) return null;
  const control = (action: "pause" | "resume") =>
    void browser.attempt((bridge) => bridge.taskControl(tabId, action));
  const takeOver = () => {
    control("pause");
    turnToSite(tabId);
  };
  return (
    <p class="browser-line">
      {!isPaused && <span class="working-dot" aria-hidden="true" />}
      <span>{isPaused ? "You have taken over." : "The agent is working here"}</span>
      <button
        type="button"
        // The second half of a double click must not take back the first, nor take the keys from where that has put them.
        onMouseDown={keepFocus}
        onClick={({ detail }) => detail > 1 || (isPaused ? returnFirst(() => control("resume")) : takeOver())}
      >
        {isPaused ? "Let the agent go on" : "Take over"}
      </button>
    </p>
  );
}

const DOWNLOAD_STATES = { running: "Downloading", saved: "Saved", failed: "Could not save" };

function DownloadLine({ download }: { download: NonNullable<BrowserTabState["download"]> }) {
  const { name, path, state } = download;
  return (
    <p class="browser-line" title={path ?? undefined}>
      <span>
        {DOWNLOAD_STATES[state]} <bdi>{plainText(name)}</bdi>
      </span>
    </p>
  );
}

/**
 * Pause before the place is measured again. The desktop refuses one that was measured while the window's zoom was
 * changing.
 */
const RETRY_MS = 100;

interface PlaceProps {
  browser: Browser;
  isCovered: boolean;
  children: preact.ComponentChildren;
}

/** Tells the desktop where to draw the tab, whenever that may have changed. */
function Place({ browser, isCovered, children }: PlaceProps) {
  const place = useRef<HTMLDivElement>(null);
  const [, measureAgain] = useState(0);
  const again = () => measureAgain((count) => count + 1);
  useLayoutEffect(() => {
    const { x = 0, y = 0, width = 0, height = 0 } = place.current?.getBoundingClientRect() ?? {};
    const isSeen = !isCovered && width >= 1 && height >= 1;
    void browser.place(isSeen ? { x, y, width, height } : undefined).then((isTaken) => {
      if (!isTaken) setTimeout(again, RETRY_MS);
    });
  });
  useEffect(() => {
    const watcher = new ResizeObserver(again);
    if (place.current) watcher.observe(place.current);
    window.addEventListener("resize", again);
    window.addEventListener("tidewell:browser:bounds-invalidated", again);
    return () => {
      watcher.disconnect();
      window.removeEventListener("resize", again);
      window.removeEventListener("tidewell:browser:bounds-invalidated", again);
      void browser.place(undefined);
    };
  }, []);
  return (
    <div class="browser-place" ref={place}>
      {children}
    </div>
  );
}
