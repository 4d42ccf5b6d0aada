// Keys that belong to the browser while it has the focus, the same as in other browsers.
import { SHORTCUTS } from "@tidewell/types/shortcuts.ts";
import type { AppWindow } from "../shell/index.ts";

export type BrowserShortcut =
  "reopen" | "reload" | "address" | "back" | "forward" | "find" | "next-tab" | "previous-tab";

const isMac = process.platform === "darwin";

/** Shortcuts by names that are unique in the window. */
const BY_NAME: Record<string, { keys: string; does: BrowserShortcut }> = {
  "browser:reopen": { keys: SHORTCUTS.reopenTab, does: "reopen" },
  "browser:reload": { keys: SHORTCUTS.reload, does: "reload" },
  "browser:reload-too": { keys: SHORTCUTS.reloadToo, does: "reload" },
  "browser:address": { keys: SHORTCUTS.address, does: "address" },
  "browser:back": { keys: isMac ? SHORTCUTS.backOnMac : SHORTCUTS.back, does: "back" },
  "browser:forward": { keys: isMac ? SHORTCUTS.forwardOnMac : SHORTCUTS.forward, does: "forward" },
  "browser:find": { keys: SHORTCUTS.findInPage, does: "find" },
  "browser:next-tab": { keys: SHORTCUTS.nextTab, does: "next-tab" },
  "browser:previous-tab": { keys: SHORTCUTS.previousTab, does: "previous-tab" },
};

export interface BrowserKeys {
  /** Says whether the keys are the browser's for now. */
  claim(isFocused: boolean): void;
}

export function hearBrowserKeys(window: AppWindow, act: (shortcut: BrowserShortcut) => void): BrowserKeys {
  window.on("shortcut", (name) => {
    const shortcut = Object.hasOwn(BY_NAME, name) ? BY_NAME[name] : undefined;
    if (shortcut) act(shortcut.does);
  });
  const keys = Object.fromEntries(Object.entries(BY_NAME).map(([name, { keys }]) => [name, keys]));
  return { claim: (isFocused) => window.setShortcuts(isFocused ? keys : {}, "browser") };
}
