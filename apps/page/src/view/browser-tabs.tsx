// The tabs of the conversation on screen.
import type { BrowserTabState } from "@tidewell/types";
import { useLayoutEffect, useRef, useState } from "preact/hooks";
import { turnByMouse } from "../cards/focus.ts";
import { Icon } from "../cards/icons.tsx";
import { plainText } from "../cards/plain-text.ts";
import type { Browser } from "../model/browser.ts";

/**
 * `tabs` holds the tabs of the visible conversation only, and `front` is one of these same objects
 * or undefined. The comparison `tab === front` relies on that: a copy would mark no tab.
 */
interface Props {
  tabs: BrowserTabState[];
  front: BrowserTabState | undefined;
  openTab: () => void;
  browser: Browser;
}

/**
 * Each `Tab` only reports what happens to it. The strip remembers which one is dragged and works
 * out the new order, as this takes the whole list.
 */
export function BrowserTabs({ tabs, front, openTab, browser }: Props) {
  const [dragged, setDragged] = useState<string>();
  const strip = useRef<HTMLUListElement>(null);
  // Brings the front tab into view when another one comes to the front, or when tabs are added or
  // closed. "nearest" leaves the strip alone if the tab can be seen already.
  useLayoutEffect(() => {
    strip.current?.querySelector("[data-front]")?.scrollIntoView({ block: "nearest", inline: "nearest" });
  }, [front?.tabId, tabs.length]);
  /** Moves the dragged tab to the place of the tab that it is over. */
  const moveTo = (tabId: string) => {
    // Nothing is dragged if, for example, a file is moved over the strip. The dragged tab also
    // enters itself and its own parts.
    if (!dragged || dragged === tabId) return;
    const ids = tabs.map((tab) => tab.tabId);
    const others = ids.filter((id) => id !== dragged);
    // The index comes from the full list, but is used in the list without the dragged tab, so the
    // tab lands exactly where the other one was. With a, b, c, d, moving a over c gives b, c, a,
    // d, and moving d over b gives a, d, b, c.
    others.splice(ids.indexOf(tabId), 0, dragged);
    // No order is kept here. The tabs move on screen once `tabs` arrives in the new order.
    void browser.attempt((bridge) => bridge.reorderTabs(others));
  };
  return (
    <div class="browser-tabs">
      <ul
        aria-label="Tabs"
        ref={strip}
        onWheel={({ currentTarget, deltaX, deltaY }) => {
          // Turns a plain mouse wheel into sideways scrolling. A movement that has a horizontal
          // part already is left to the list itself.
          if (deltaX === 0) currentTarget.scrollLeft += deltaY;
        }}
      >
        {tabs.map((tab) => (
          <Tab
            key={tab.tabId}
            tab={tab}
            isFront={tab === front}
            browser={browser}
            onDrag={setDragged}
            onDragOver={() => moveTo(tab.tabId)}
          />
        ))}
      </ul>
      <button type="button" class="plain" aria-label="New tab" onClick={openTab}>
        <Icon name="plus" />
      </button>
      <button
        type="button"
        class="plain browser-hide"
        aria-label="Hide the browser"
        onClick={() => browser.toggle()}
      >
        <Icon name="cross" />
      </button>
    </div>
  );
}

interface TabProps {
  tab: BrowserTabState;
  isFront: boolean;
  browser: Browser;
  onDrag: (tabId: string | undefined) => void;
  onDragOver: () => void;
}

function Tab({ tab, isFront, browser, onDrag, onDragOver }: TabProps) {
  const { tabId, title, url, favicon, isLoading, working, isPaused } = tab;
  // An empty title falls through to the address, and an empty tab is called "New tab" instead of
  // "about:blank".
  const name = plainText(title) || (url === "about:blank" ? "New tab" : url);
  // Shared by the cross and the middle mouse button, which is button 1 in `onAuxClick`.
  const close = () => void browser.attempt((bridge) => bridge.closeTab(tabId));
  return (
    <li
      class="browser-tab"
      data-front={isFront || undefined}
      title={name}
      draggable
      onDragStart={() => onDrag(tabId)}
      onDragEnd={() => onDrag(undefined)}
      onDragEnter={onDragOver}
      onAuxClick={(event) => event.button === 1 && close()}
      onContextMenu={(event) => {
        // Keeps the page's own context menu away, as the desktop is asked to show one at the
        // pointer.
        event.preventDefault();
        const point = { x: event.clientX, y: event.clientY };
        void browser.attempt((bridge) => bridge.showTabContextMenu(tabId, point));
      }}
    >
      <button
        type="button"
        class="browser-tab-name"
        aria-current={isFront || undefined}
        onClick={(event) => {
          void browser.attempt((bridge) => bridge.selectTab(tabId));
          turnByMouse(event, tab);
        }}
      >
        {isLoading || (working && !isPaused) ? (
          <span class="working-dot" role="img" aria-label={working ?? "Loading"} />
        ) : (
          favicon && <img src={favicon} alt="" width="16" height="16" />
        )}
        <bdi class="title">{name}</bdi>
      </button>
      <button type="button" class="plain" aria-label={`Close ${name}`} onClick={close}>
        <Icon name="cross" />
      </button>
    </li>
  );
}
