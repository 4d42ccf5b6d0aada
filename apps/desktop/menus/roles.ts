// What the menus of every program offer: how it is called, its keys, and what it does to a window.
import { SHORTCUTS } from "@tidewell/types/shortcuts.ts";
import type { AppWindow, EditCommand, WindowState } from "../shell/index.ts";

export type MenuRole = WindowRole | SystemRole;

type WindowRole =
  EditCommand | "reload" | "forceReload" | "toggleDevTools" | "togglefullscreen" | "minimize" | "zoom";

/** Only the menu bar of macOS has these, and carries them out itself. */
type SystemRole =
  | "about"
  | "services"
  | "hide"
  | "hideOthers"
  | "unhide"
  | "quit"
  | "startSpeaking"
  | "stopSpeaking"
  | "front"
  | "window";

export interface RoleAction {
  label: string;
  /** Keys that the app listens for. */
  accelerator?: string;
  /** Keys that pages act on by themselves. */
  ownKeys?: string;
  run(window: AppWindow): unknown;
}

export const WINDOW_ROLES: Record<WindowRole, RoleAction> = {
  undo: edit("Undo", "undo", "CommandOrControl+Z"),
  redo: edit("Redo", "redo", "CommandOrControl+Shift+Z"),
  cut: edit("Cut", "cut", "CommandOrControl+X"),
  copy: edit("Copy", "copy", "CommandOrControl+C"),
  paste: edit("Paste", "paste", "CommandOrControl+V"),
  pasteAndMatchStyle: edit("Paste and Match Style", "pasteAndMatchStyle", "CommandOrControl+Shift+V"),
  delete: edit("Delete", "delete"),
  selectAll: edit("Select All", "selectAll", "CommandOrControl+A"),
  reload: { label: "Reload", accelerator: SHORTCUTS.reload, run: ({ page }) => page.reload() },
  forceReload: {
    label: "Force Reload",
    accelerator: SHORTCUTS.forceReload,
    run: ({ page }) => page.reload({ ignoreCache: true }),
  },
  toggleDevTools: {
    label: "Toggle Developer Tools",
    accelerator: SHORTCUTS.developerTools,
    run: (window) => window.toggleDevTools(),
  },
  togglefullscreen: {
    label: "Toggle Full Screen",
    accelerator: SHORTCUTS.fullScreen,
    run: toggle("fullscreen"),
  },
  minimize: { label: "Minimize", run: (window) => window.minimize() },
  zoom: { label: "Maximize", run: toggle("maximized") },
};

const ACTIONS = new Map<string, RoleAction>(Object.entries(WINDOW_ROLES));

/** Returns undefined for what only the system itself can do. */
export function roleAction(role: MenuRole): RoleAction | undefined {
  return ACTIONS.get(role);
}

function edit(label: string, command: EditCommand, ownKeys?: string): RoleAction {
  return { label, ownKeys, run: ({ page }) => page.input.edit(command) };
}

function toggle(state: "fullscreen" | "maximized") {
  /** The state to which each window returns. One that was maximised is so again after the full screen. */
  const before = new WeakMap<AppWindow, WindowState>();
  return async (window: AppWindow) => {
    const current = await window.state();
    if (current === state) return window.setState(before.get(window) ?? "normal");
    before.set(window, current === "maximized" ? current : "normal");
    return window.setState(state);
  };
}
