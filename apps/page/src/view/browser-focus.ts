// The keyboard between the tab, which the desktop draws into the page, and what stands in its place meanwhile.
import type { RefObject } from "preact";
import { useLayoutEffect } from "preact/hooks";
import { shownTab } from "../cards/focus.ts";

/** For what covers the tab: takes the keyboard if the tab had it or nobody, and gives it back. */
export function useFocusOfTab(place: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const { activeElement, body } = document;
    if (activeElement === body || activeElement === shownTab()) {
      // Not a button: the next Enter was meant for the site.
      const field = place.current?.querySelector("input");
      (field ?? place.current)?.focus();
      // What is typed takes the place of a suggested answer.
      field?.select();
    }
    return () => {
      // A tab that comes later takes the keyboard itself.
      if (place.current?.contains(document.activeElement)) shownTab()?.focus();
    };
  }, []);
}
