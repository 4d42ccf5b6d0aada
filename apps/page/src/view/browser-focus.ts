// The keyboard between the tab, which the desktop draws into the page, and what stands in its place meanwhile.
import type { RefObject } from "preact";
import { useLayoutEffect } from "preact/hooks";

/** Where the person reads and types once nothing else needs the keyboard. */
export const shownTab = () => document.querySelector<HTMLElement>("tidewell-tab");

/** For what covers the tab: takes the keyboard if the tab had it or nobody, and gives it back. */
export function useFocusOfTab(place: RefObject<HTMLElement | null>): void {
  useLayoutEffect(() => {
    const { activeElement, body } = document;
    if (activeElement === body || activeElement === shownTab()) {
      // Not a button: the next Enter was meant for the site.
      (place.current?.querySelector("input") ?? place.current)?.focus();
    }
    return () => {
      // A tab that comes later takes the keyboard itself.
      if (place.current?.contains(document.activeElement)) shownTab()?.focus();
    };
  }, []);
}
