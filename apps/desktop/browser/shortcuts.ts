// Keys that belong to the browser while it has the focus, the same as in other browsers.
import type { AppWindow } from "../shell/index.ts";

export type BrowserShortcut =
  "reopen" | "reload" | "address" | "back" | "forward" | "find" | "next-tab" | "previous-tab";

const isMac = process.platform === "darwin";

/** Shortcuts by names that are unique in the window. */
const SHORTCUTS: Record<string, { keys: string; does: BrowserShortcut }> = {
  "browser:reopen": { keys: "CommandOrControl+Shift+T", does: "reopen" },
  "browser:reload": { keys: "CommandOrControl+R", does: "reload" },
  "browser:reload-too": { keys: "F5", does: "reload" },
  "browser:address": { keys: "CommandOrControl+L", does: "address" },
  "browser:back": { keys: isMac ? "Command+[" : "Alt+Left", does: "back" },
  "browser:forward": { keys: isMac ? "Command+]" : "Alt+Right", does: "forward" },
  "browser:find": { keys: "CommandOrControl+F", does: "find" },
  "browser:next-tab": { keys: "Control+Tab", does: "next-tab" },
  "browser:previous-tab": { keys: "Control+Shift+Tab", does: "previous-tab" },
};

export interface BrowserKeys {
  /** Says whether the keys are the browser's for now. */
  claim(isFocused: boolean): void;
}

export function hearBrowserKeys(window: AppWindow, act: (shortcut: BrowserShortcut) => void): BrowserKeys {
  window.on("shortcut", (name) => {
    const shortcut = Object.hasOwn(SHORTCUTS, name) ? SHORTCUTS[name] : undefined;
    if (shortcut) act(shortcut.does);
  });
  const keys = Object.fromEntries(Object.entries(SHORTCUTS).map(([name, { keys }]) => [name, keys]));
  return { claim: (isFocused) => window.setShortcuts(isFocused ? keys : {}, "browser") };
}
