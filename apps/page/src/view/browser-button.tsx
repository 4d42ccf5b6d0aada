// Opens and closes the browser, and shows when something waits there unseen.
import { returnToComposer } from "../cards/focus.ts";
import { Icon } from "../cards/icons.tsx";
import type { Browser } from "../model/browser.ts";
import type { BrowserView } from "../model/state.ts";

export function BrowserButton({ view, browser }: { view: BrowserView | undefined; browser: Browser }) {
  const isOpen = view?.isOpen === true;
  const isAsked = view?.tabs.some(
    ({ ownerSessionId, browserApproval }) => ownerSessionId === view.visibleSessionId && browserApproval,
  );
  return (
    <button
      type="button"
      class="plain open-browser"
      aria-label={isAsked && !isOpen ? "Browser, with a question for you" : "Browser"}
      aria-pressed={isOpen}
      onClick={({ detail }) => {
        browser.toggle();
        // Whoever opens or closes it goes on with the message. Without a tab, it asks for an address.
        if (isOpen || (detail > 0 && view?.activeTabId)) returnToComposer();
      }}
    >
      <Icon name="globe" />
      {isAsked && !isOpen && <span class="call" />}
    </button>
  );
}
