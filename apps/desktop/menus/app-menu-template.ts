// The application menu of each system.
import { SHORTCUTS } from "@tidewell/types/shortcuts.ts";
import type { AppWindow } from "../shell/index.ts";
import type { MenuRole } from "./roles.ts";

/**
 * An item brings its own label and action. A role is only a name here: `buildMenus` looks up its
 * label, keys and action, and leaves the entry out if the role has no action.
 */
export type MenuEntry =
  | { type: "separator" }
  | { type: "role"; role: MenuRole }
  | { type: "item"; label: string; accelerator?: string; run: MenuAction }
  | { type: "submenu"; label: string; entries: MenuEntry[] };

/** Gets the window that the menu belongs to. */
export type MenuAction = (host: AppWindow | undefined) => void;

export interface Menu {
  label: string;
  entries: MenuEntry[];
}

export interface MenuActions {
  openSettings: MenuAction;
  checkForUpdates: MenuAction;
  toggleSidebar: MenuAction;
  resetZoom: MenuAction;
  zoomIn: MenuAction;
  zoomOut: MenuAction;
  openDocs: MenuAction;
  close: MenuAction;
}

/**
 * Only `darwin` is told apart; `win32`, `linux` and the rest share one set of menus, in which the
 * app's name does not appear.
 */
export function applicationMenuTemplate(
  platform: NodeJS.Platform,
  appName: string,
  actions: MenuActions,
): Menu[] {
  return platform === "darwin" ? macMenus(appName, actions) : menus(actions);
}

/**
 * One object stands in many places of the menus, so it must not be changed in place.
 */
const SEPARATOR: MenuEntry = { type: "separator" };

function menus(actions: MenuActions): Menu[] {
  // The same entry stands under File and Window. `buildMenus` gives an id to each occurrence, so
  // both work and both carry the shortcut.
  const close = closeItem(actions);
  return [
    {
      label: "File",
      entries: [item("Settings", actions.openSettings, SHORTCUTS.settings), SEPARATOR, close],
    },
    {
      label: "Edit",
      entries: roles("undo", "redo", "-", "cut", "copy", "paste", "delete", "-", "selectAll"),
    },
    viewMenu(actions),
    { label: "Window", entries: [...roles("minimize", "zoom"), close] },
    {
      label: "Help",
      entries: [updatesItem(actions), SEPARATOR, item("Docs", actions.openDocs)],
    },
  ];
}

/**
 * The first menu is labelled with the app's name, so a new name takes effect only when the
 * template is built again, as `setAppName` does through `install`.
 */
function macMenus(appName: string, actions: MenuActions): Menu[] {
  // Built apart because `roles` yields only roles and separators, not submenus.
  const speech: MenuEntry = {
    type: "submenu",
    label: "Speech",
    entries: roles("startSpeaking", "stopSpeaking"),
  };
  // Settings is offered twice, under the app's name and under Edit. Only the first has the
  // accelerator, so the key combination is registered once.
  return [
    {
      label: appName,
      entries: [
        ...roles("about"),
        updatesItem(actions),
        SEPARATOR,
        item("Settings...", actions.openSettings, SHORTCUTS.settingsOnMac),
        ...roles("-", "services", "-", "hide", "hideOthers", "unhide", "-", "quit"),
      ],
    },
    { label: "File", entries: [closeItem(actions)] },
    {
      label: "Edit",
      entries: [
        ...roles(
          "undo",
          "redo",
          "-",
          "cut",
          "copy",
          "paste",
          "pasteAndMatchStyle",
          "delete",
          "selectAll",
          "-",
        ),
        speech,
        SEPARATOR,
        item("Settings...", actions.openSettings),
      ],
    },
    viewMenu(actions),
    { label: "Window", entries: roles("minimize", "zoom", "-", "front", "-", "window") },
    { label: "Help", entries: [item("Docs", actions.openDocs)] },
  ];
}

/** Zoom commands go to the page: it keeps what the person has chosen, and the built-in browser isn't zoomed with it. */
function viewMenu(actions: MenuActions): Menu {
  return {
    label: "View",
    entries: [
      item("Toggle Sidebar", actions.toggleSidebar, SHORTCUTS.sidebar),
      ...roles("-", "reload", "forceReload", "toggleDevTools", "-"),
      item("Actual Size", actions.resetZoom, SHORTCUTS.actualSize),
      item("Zoom In", actions.zoomIn, SHORTCUTS.zoomIn),
      item("Zoom Out", actions.zoomOut, SHORTCUTS.zoomOut),
      ...roles("-", "togglefullscreen"),
    ],
  };
}

/** "Close" has no role: the system's own would close the window, not the tab of the built-in browser. */
function closeItem({ close }: MenuActions): MenuEntry {
  return item("Close", close, SHORTCUTS.close);
}

function updatesItem({ checkForUpdates }: MenuActions): MenuEntry {
  return item("Check for Updates...", checkForUpdates);
}

/**
 * Without an accelerator the entry shows no keys and no shortcut is registered for it; a click
 * still runs it.
 */
function item(label: string, run: MenuAction, accelerator?: string): MenuEntry {
  return { type: "item", label, accelerator, run };
}

/**
 * A dash stands for a separator: `roles("-", "reload")` gives a separator followed by the role
 * `reload`. This lets a call be spread between items without naming `SEPARATOR`.
 */
function roles(...names: (MenuRole | "-")[]): MenuEntry[] {
  return names.map((role) => (role === "-" ? SEPARATOR : { type: "role", role }));
}
