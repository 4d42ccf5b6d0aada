// Moves the focus between the tab, which the desktop draws into the page, and whatever covers it.
import type { RefObject } from "preact";
import { useLayoutEffect, useRef } from "preact/hooks";
import { isForBrowser, returnToComposer, tabWithKeys, turnToSite } from "../cards/focus.ts";

/**
 * For an element that covers the tab: takes the focus if the tab or nothing had it. At the end, or once the returned
 * function is called, whoever has come into the element goes on where they were. The site gets the keys back only from
 * those who were there, as it must not read what is written for the agent.
 */
export function useFocusOfTab(place: RefObject<HTMLElement | null>, tabId: string): () => void {
  const giveBack = useRef(() => {});
  useLayoutEffect(() => {
    const { activeElement: before, body } = document;
    // The question may have come in front of another site, for which the person still writes.
    let siteTab = tabWithKeys();
    const isFree = before === body || siteTab !== undefined;
    // Who turns to the message in between comes from there.
    const note = () => {
      if (!isForBrowser()) siteTab = undefined;
    };
    document.addEventListener("focusin", note);
    // Who writes into its field writes for the site. A wrong password is asked for again, and the next try is no message.
    place.current?.addEventListener("input", () => {
      siteTab = tabId;
    });
    if (isFree) {
      // Never focus a button: the next Enter was meant for the site.
      const field = place.current?.querySelector("input");
      (field ?? place.current)?.focus();
      // Select the suggested answer, so that typing replaces it.
      field?.select();
    }
    const hasFocus = () => place.current?.contains(document.activeElement);
    giveBack.current = () => {
      if (!hasFocus()) return;
      if (siteTab !== undefined) return turnToSite(siteTab);
      if (!isFree && before instanceof HTMLElement) before.focus();
      // It may be gone, or switched off.
      if (hasFocus()) returnToComposer();
    };
    return () => {
      document.removeEventListener("focusin", note);
      giveBack.current();
    };
  }, []);
  return () => giveBack.current();
}
