// Keys by the names that sites use: "Enter", "a", "Control+Shift+ArrowLeft".
import type { KeyInput } from "../../shell/index.ts";

const SHIFT = 8;
const MODIFIERS: Record<string, number> = { alt: 1, control: 2, ctrl: 2, meta: 4, command: 4, shift: SHIFT };
const NAMED: Record<string, { code: number; text?: string }> = {
  Backspace: { code: 8 },
  Tab: { code: 9 },
  Enter: { code: 13, text: "\r" },
  Escape: { code: 27 },
  PageUp: { code: 33 },
  PageDown: { code: 34 },
  End: { code: 35 },
  Home: { code: 36 },
  ArrowLeft: { code: 37 },
  ArrowUp: { code: 38 },
  ArrowRight: { code: 39 },
  ArrowDown: { code: 40 },
  Delete: { code: 46 },
  ...Object.fromEntries(Array.from({ length: 12 }, (_, index) => [`F${index + 1}`, { code: 112 + index }])),
};

/** Whether these keys paste, as the browser itself understands them. */
export function pastes([press]: readonly KeyInput[]): boolean {
  const { control = 0, meta = 0 } = MODIFIERS;
  return press?.key.toLowerCase() === "v" && ((press.modifiers ?? 0) & (control | meta)) !== 0;
}

/** Returns the events of a press and its release, or undefined if there is no such key. */
export function keyPress(name: string): KeyInput[] | undefined {
  const parts = name === "+" ? ["+"] : name.split(/\+(?!$)/);
  let key = parts.pop() ?? "";
  let modifiers = 0;
  for (const part of parts) {
    const modifier = Object.hasOwn(MODIFIERS, part.toLowerCase()) ? MODIFIERS[part.toLowerCase()] : undefined;
    if (!modifier) return undefined;
    modifiers |= modifier;
  }
  // People write "Control+A", but sites hear the letter "a" unless Shift is held.
  if (modifiers !== 0 && !(modifiers & SHIFT) && key.length === 1) key = key.toLowerCase();
  const named =
    key === "Space" ? { code: 32, text: " " } : Object.hasOwn(NAMED, key) ? NAMED[key] : undefined;
  const isSign = [...key].length === 1 && !/\p{C}/u.test(key);
  if (!named && !isSign) return undefined;
  // With a modifier other than Shift, a letter is a command and writes no text.
  const text = (modifiers & ~SHIFT) === 0 ? (named ? named.text : key) : undefined;
  const facts = {
    key: key === "Space" ? " " : key,
    code: /^[a-z]$/i.test(key) ? `Key${key.toUpperCase()}` : /^\d$/.test(key) ? `Digit${key}` : key,
    modifiers,
    windowsVirtualKeyCode: named?.code ?? (/^[a-z\d]$/i.test(key) ? key.toUpperCase().charCodeAt(0) : 0),
  };
  return [
    { type: text ? "keyDown" : "rawKeyDown", text, ...facts },
    { type: "keyUp", ...facts },
  ];
}
