// Opens and closes the browser, and shows when something waits there unseen.
import { isMessageBegun, returnToComposer, turnByMouse } from "../cards/focus.ts";
import { Icon } from "../cards/icons.tsx";
import type { Browser } from "../model/browser.ts";
import type { BrowserView } from "../model/state.ts";

export function BrowserButton({ view, browser }: { view: BrowserView | undefined; browser: Browser }) {
  const isOpen = view?.isOpen === true;
  const isAsked = view?.tabs.some(
    ({ ownerSessionId, browserApproval }) => ownerSessionId === view.visibleSessionId && browserApproval,
  );
  const front = view?.tabs.find(({ tabId }) => tabId === view.activeTabId);
  return (
    <button
      type="button"
      class="plain open-browser"
      aria-label={isAsked && !isOpen ? "Browser, with a question for you" : "Browser"}
      aria-pressed={isOpen}
      onClick={(event) => {
        browser.toggle();
        // Whoever is writing a message, or lets the agent work, only looks at the site.
        const isAgentThere = front !== undefined && front.working !== null && !front.isPaused;
        if (isOpen) returnToComposer();
        else turnByMouse(event, null, front !== undefined && (isMessageBegun() || isAgentThere));
      }}
    >
      <Icon name="globe" />
      {isAsked && !isOpen && <span class="call" />}
    </button>
  );
}
