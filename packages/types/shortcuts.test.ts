/*
 * Checks the matching of key events against the shortcut table, then the table against the manual.
 * Made-up events stand for keyboards of several languages, so no browser is needed. The last test
 * reads the manual's pages from disk, so a change to the table may need one there too.
 */
import { readdirSync, readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { expect, it } from "vitest";
import { isShortcut, type KeyPress, pressedKeys, SHORTCUTS, shortcutLabel } from "./shortcuts.ts";

/**
 * `held` replaces the default as a whole: `{}` means no Ctrl, and a combination with Shift must
 * name Ctrl again.
 */
const press = (key: string, code: string, held: Partial<KeyPress> = { ctrlKey: true }): KeyPress => ({
  ...{ key, code, ctrlKey: false, altKey: false, metaKey: false, shiftKey: false },
  ...held,
});

it.each([
  ["a Russian keyboard", press("т", "KeyN"), SHORTCUTS.newConversation],
  ["a Russian keyboard, whose comma lies elsewhere", press("б", "Comma"), SHORTCUTS.settings],
  ["a Greek keyboard with the capitals on", press("Φ", "KeyF"), SHORTCUTS.findInConversation],
  ["a French keyboard, by its letters", press("w", "KeyZ"), SHORTCUTS.close],
  ["a French keyboard, whose digits need Shift", press("à", "Digit0"), SHORTCUTS.actualSize],
  ["a German keyboard, where an accent waits for its letter", press("Dead", "Backquote"), SHORTCUTS.terminal],
  ["a plus with Shift", press("+", "Equal", { ctrlKey: true, shiftKey: true }), SHORTCUTS.zoomIn],
  ["a Mac", press("n", "KeyN", { metaKey: true }), SHORTCUTS.newConversation],
])("knows a shortcut from %s", (_name, event, keys) => {
  expect(isShortcut(event, keys)).toBe(true);
  const others = Object.values(SHORTCUTS).filter((other) => isShortcut(event, other));
  // Compares labels, since two names may share keys: Ctrl+F finds in the conversation and in a
  // page.
  expect(new Set(others.map(shortcutLabel)).size).toBe(1);
});

it("takes no letter alone for a shortcut, nor one with more keys", () => {
  const { newConversation } = SHORTCUTS;
  expect(isShortcut(press("n", "KeyN", {}), newConversation)).toBe(false);
  expect(isShortcut(press("N", "KeyN", { ctrlKey: true, shiftKey: true }), newConversation)).toBe(false);
  expect(pressedKeys(press("K", "KeyK", { altKey: true, shiftKey: true }))).toBe("alt+shift+k");
});

it("stands in the manual, which names no other keys", () => {
  const folder = fileURLToPath(new URL("../../docs/manual/", import.meta.url));
  const manual = readdirSync(folder).map((name) => readFileSync(folder + name, "utf8"));
  // A single letter or sign, as in "Ctrl+N" or "Ctrl++", is matched by the `\S` at the end.
  const named = manual.join("\n").match(/\b(?:(?:Ctrl|Alt)\+(?:Shift\+)?(?:[A-Z][a-z]+|comma|\S)|F\d+)/g);
  const forDevelopers: string[] = [SHORTCUTS.forceReload, SHORTCUTS.developerTools];
  const keys = Object.entries(SHORTCUTS).filter(
    ([name, shortcut]) => !name.endsWith("OnMac") && !forDevelopers.includes(shortcut),
  );
  // The manual has to write "Ctrl+comma" for "Ctrl+,".
  const labels = keys.map(([, shortcut]) => shortcutLabel(shortcut).replace(/,$/, "comma"));
  // Fails both for keys that only the manual names and for keys that it leaves out.
  expect([...new Set(named)].sort()).toEqual([...new Set(labels)].sort());
});
