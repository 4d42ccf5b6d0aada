// What of the window stands beside what, and what makes way when there is no room for all. Whoever is writing keeps the
// message field, and the questions above it are seen, whatever the agent opens.
import { useEffect, useState } from "preact/hooks";

/** Where the sidebar has no room of its own and is opened over the rest. */
const NARROW = 720;
const NARROW_WITH_BROWSER = 980;
/** Where browser and conversation have no room side by side: the browser takes the place of the messages. */
const STACKED = 680;

export interface Layout {
  isSidebarToggled: boolean;
  /** The sidebar is hidden, and covers the rest once it is toggled. */
  isNarrow: boolean;
  /** The style sheets go by these. */
  classNames: string;
  toggleSidebar(): void;
  /** Where it covers the rest. */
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
  });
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
    // Whoever holds on to it may do so from when the window was wider.
    hideNarrowSidebar: () => setToggledWhen((when) => (when === "narrow" ? undefined : when)),
  };
}
