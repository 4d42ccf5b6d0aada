// The icons of the page, drawn in the colour of the text around them.

const PATHS = {
  plus: "M10 4v12M4 10h12",
  send: "M10 16V4M5 9l5-5 5 5",
  stop: "M6 6h8v8H6z",
  folder:
    "M3 6.5A1.5 1.5 0 0 1 4.5 5H8l2 2h5.5A1.5 1.5 0 0 1 17 8.5v6A1.5 1.5 0 0 1 15.5 16h-11A1.5 1.5 0 0 1 3 14.5z",
  back: "M12 5.5L7.5 10l4.5 4.5",
  reload: "M15.5 10a5.5 5.5 0 1 1-1.7-4M15.5 3.5v3h-3",
  more: "M4.6 10h.8M9.6 10h.8M14.6 10h.8",
  tools: "M12.5 3.5a4 4 0 0 0-4.7 5.2L3.5 13v3.5H7l4.3-4.3a4 4 0 0 0 5.2-4.7L14 10l-2.5-1.5L10 6z",
  globe: "M3.5 10a6.5 6.5 0 1 0 13 0a6.5 6.5 0 1 0-13 0M3.5 10h13M10 3.5c4.5 4 4.5 9 0 13c-4.5-4-4.5-9 0-13",
  down: "M5.5 8l4.5 4.5L14.5 8",
  right: "M8 5.5l4.5 4.5L8 14.5",
  check: "M4.5 10.5l3.5 3.5 7.5-8",
  cross: "M5.5 5.5l9 9M14.5 5.5l-9 9",
  terminal: "M3.5 4.5h13v11h-13zM6.5 8l2 2-2 2M10.5 12.5h3",
  sidebar: "M3.5 5h13v10h-13zM8 5v10",
  attach:
    "M15.5 9.5l-5.6 5.6a3.3 3.3 0 0 1-4.7-4.7l6-6a2.2 2.2 0 0 1 3.1 3.1l-6 6a1.1 1.1 0 0 1-1.5-1.5l5.4-5.5",
  settings: "M3.5 6.5h7M14.5 6.5h2M3.5 13.5h2M9.5 13.5h7M12.5 4.5v4M7.5 11.5v4",
};

/**
 * Derived from the keys of `PATHS`, so a new drawing there is at once a valid name, and a misspelt
 * one fails the type check.
 */
export type IconName = keyof typeof PATHS;

/**
 * Hidden from screen readers, so a button that holds nothing else needs a label of its own, as
 * "Dismiss" in the notices.
 */
export function Icon({ name }: { name: IconName }) {
  // The paths are drawn for this 20 by 20 grid. Lines such as those of `plus` enclose no area and
  // show only with a stroke, which must come from the styles, as none is set here.
  return (
    <svg class={`icon icon-${name}`} viewBox="0 0 20 20" width="20" height="20" aria-hidden="true">
      <path d={PATHS[name]} />
    </svg>
  );
}
