// Moves the focus between the tab, which the desktop draws into the page, and whatever covers it.
import type { RefObject } from "preact";
import { useLayoutEffect } from "preact/hooks";
import { shownTab } from "../cards/focus.ts";

/** For an element that covers the tab: takes the focus if the tab or nothing had it, and gives it back at the end. */
export function useFocusOfTab(place: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const { activeElement, body } = document;
    if (activeElement === body || activeElement === shownTab()) {
      // Never focus a button: the next Enter was meant for the site.
      const field = place.current?.querySelector("input");
      (field ?? place.current)?.focus();
      // Select the suggested answer, so that typing replaces it.
      field?.select();
    }
    return () => {
      // If there is no tab now, one that comes later takes the focus itself.
      if (place.current?.contains(document.activeElement)) shownTab()?.focus();
    };
  }, []);
}
