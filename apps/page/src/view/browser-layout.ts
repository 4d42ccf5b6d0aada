// Decides which parts of the window stand side by side, and which one makes way without room for all. Whatever the
// agent opens, a person who is writing keeps the message field, and sees the questions above it.
import { useEffect, useState } from "preact/hooks";

/** Widths up to which the sidebar has no room of its own, and opens over the rest. */
const NARROW = 720;
const NARROW_WITH_BROWSER = 980;
/**
 * Width up to which browser and conversation can't stand side by side. The browser then takes the place of the
 * messages.
 */
const STACKED = 680;

export interface Layout {
  isSidebarToggled: boolean;
  /** True if the window is narrow. The sidebar is then hidden, and covers the rest once it is toggled. */
  isNarrow: boolean;
  /** Class names for the style sheets. */
  classNames: string;
  toggleSidebar(): void;
  /** Hides the sidebar if it covers the rest. */
  hideNarrowSidebar(): void;
}

export function useLayout(hasBrowser: boolean): Layout {
  const [width, setWidth] = useState(innerWidth);
  const isNarrow = width <= (hasBrowser ? NARROW_WITH_BROWSER : NARROW);
  /** Toggling shows the sidebar in a narrow window and hides it in a wide one, so it holds for one of the two. */
  const [toggledWhen, setToggledWhen] = useState<"narrow" | "wide">();
  const now = isNarrow ? "narrow" : "wide";
  const isSidebarToggled = toggledWhen === now;
  const toggleSidebar = () => setToggledWhen(isSidebarToggled ? undefined : now);
  useEffect(() => {
    const measure = () => setWidth(innerWidth);
    measure();
    window.addEventListener("resize", measure);
    return () => window.removeEventListener("resize", measure);
  }, []);
  useEffect(() => {
    window.addEventListener("tidewell:app:toggle-sidebar", toggleSidebar);
    return () => window.removeEventListener("tidewell:app:toggle-sidebar", toggleSidebar);
  }, [isSidebarToggled, now]);
  const names = [
    isNarrow && "narrow",
    isSidebarToggled && "sidebar-toggled",
    hasBrowser && (width < STACKED ? "stacked" : "with-browser"),
  ];
  return {
    isSidebarToggled,
    isNarrow,
    classNames: names.filter(Boolean).join(" "),
    toggleSidebar,
    // Look at the present state: the caller may have got this function when the window was wider.
    hideNarrowSidebar: () => setToggledWhen((when) => (when === "narrow" ? undefined : when)),
  };
}
