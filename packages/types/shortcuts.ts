// The app's keys, each named once: the menu, the built-in browser, the page and the manual's test read them here.

export const SHORTCUTS = {
  newConversation: "CommandOrControl+N",
  findInConversation: "CommandOrControl+F",
  terminal: "Control+`",
  settings: "Control+,",
  settingsOnMac: "Command+,",
  sidebar: "CommandOrControl+B",
  actualSize: "CommandOrControl+0",
  zoomIn: "CommandOrControl+Plus",
  zoomOut: "CommandOrControl+-",
  fullScreen: "F11",
  close: "CommandOrControl+W",
  // While a site has the keyboard.
  reopenTab: "CommandOrControl+Shift+T",
  nextTab: "Control+Tab",
  previousTab: "Control+Shift+Tab",
  address: "CommandOrControl+L",
  findInPage: "CommandOrControl+F",
  reload: "CommandOrControl+R",
  reloadToo: "F5",
  back: "Alt+Left",
  backOnMac: "Command+[",
  forward: "Alt+Right",
  forwardOnMac: "Command+]",
  // For those who develop the app.
  forceReload: "CommandOrControl+Shift+R",
  developerTools: "CommandOrControl+Shift+I",
} as const;

/** As people read it: "Ctrl+N". */
export function shortcutLabel(keys: string): string {
  return keys.replace(/^(CommandOr)?Control/, "Ctrl").replace("Plus", "+");
}

/** What a keyboard event says of its keys. */
export interface KeyPress {
  key: string;
  code: string;
  ctrlKey: boolean;
  altKey: boolean;
  metaKey: boolean;
  shiftKey: boolean;
}

/** Whether the event's keys are those of the shortcut. On a Mac, Command counts as Ctrl. */
export function isShortcut(event: KeyPress, keys: string): boolean {
  return pressedKeys(event).replace("meta+", "ctrl+") === shortcutLabel(keys).toLowerCase();
}

/**
 * The pressed keys, as "ctrl+shift+k" or "escape". The shell also runs the text of this function in pages, so it uses
 * nothing that stands outside it.
 */
export function pressedKeys({ key, code, ctrlKey, altKey, metaKey, shiftKey }: KeyPress): string {
  // A letter of another alphabet stands for what its key has on an English keyboard.
  const signs: Record<string, string> = { Comma: ",", BracketLeft: "[", BracketRight: "]" };
  const isPlain = key.length > 1 || /[ -~]/.test(key);
  const letter = isPlain ? key : (signs[code] ?? code.replace(/^(Key|Digit)/, ""));
  // The key above Tab is "`" on every keyboard; on many it waits for a letter to put its accent on.
  const name = code === "Backquote" ? "`" : letter.toLowerCase();
  const sign = name === "=" ? "+" : name === " " ? "space" : name;
  // Shift is part of how a sign is typed, not of the combination.
  const isSign = sign.length === 1 && !/[a-z]/.test(sign);
  const held = [ctrlKey && "ctrl", altKey && "alt", metaKey && "meta", shiftKey && !isSign && "shift"];
  return [...held.filter(Boolean), sign].join("+");
}
