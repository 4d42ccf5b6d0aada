// Shows beside the address which tools the site in the tab offers the agent, and how the agent has used such tools.
import type { BrowserTabState, SiteToolActivity } from "@tidewell/types";
import { Icon } from "../cards/icons.tsx";
import { plainText } from "../cards/plain-text.ts";
import { shownAddress } from "./address.ts";

/**
 * Words for calls that didn't complete, by their code. A code without an entry is shown as
 * "failed", so new codes work without a change here.
 */
const OUTCOMES: Record<string, string> = {
  user_denied: "you didn't allow it",
  result_withheld: "ran, and its result was kept from the agent",
};

/**
 * Renders a button and the popover that it opens. The two are tied by the id "site-tools" alone,
 * without any state, so only one of these may be in the page at a time.
 */
export function SiteTools({ tab }: { tab: BrowserTabState }) {
  const { siteTools, siteToolActivity } = tab;
  // The button stays as long as one of the lists has an entry. With no tools and two past uses, it
  // has no number beside its icon, and the popover shows the second list only.
  if (siteTools.length + siteToolActivity.length === 0) return null;
  return (
    <>
      <button
        type="button"
        class="plain"
        aria-label={`Tools of this site: ${siteTools.length}`}
        popovertarget="site-tools"
      >
        <Icon name="tools" />
        {siteTools.length > 0 && <small>{siteTools.length}</small>}
      </button>
      <section id="site-tools" class="menu site-tools" popover="auto" aria-label="Tools of this site">
        {siteTools.length > 0 && (
          <>
            <h2>Offered to the agent</h2>
            <ul>
              {siteTools.map(({ name, title, origin, readOnly }) => (
                <li key={`${origin} ${name}`}>
                  <bdi>{plainText(title || name)}</bdi>
                  <small>
                    {hostOf(origin)}
                    {readOnly && ", says that it changes nothing"}
                  </small>
                </li>
              ))}
            </ul>
            <p>You are asked before each use.</p>
          </>
        )}
        {siteToolActivity.length > 0 && (
          <>
            <h2>Used in this tab</h2>
            <ul>
              {siteToolActivity.map((activity) => (
                <li key={activity.at}>
                  <bdi>{activity.name}</bdi>
                  <small>
                    {new Date(activity.at).toLocaleTimeString([], { timeStyle: "short" })},{" "}
                    {hostOf(activity.origin)}: {outcomeOf(activity)}
                  </small>
                </li>
              ))}
            </ul>
          </>
        )}
      </section>
    </>
  );
}

/**
 * The status is looked at first: a completed call "ran", whatever its code. Otherwise the code
 * decides, so "user_denied" gives "you didn't allow it", and a call without a code gives "failed".
 */
function outcomeOf({ status, code = "" }: SiteToolActivity): string {
  return status === "completed" ? "ran" : (OUTCOMES[code] ?? "failed");
}

/**
 * Falls back to the whole origin if no address can be made of it, so that a line never lacks its
 * source.
 */
function hostOf(origin: string): string {
  return shownAddress(origin)?.host ?? origin;
}
