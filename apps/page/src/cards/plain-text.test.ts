import { expect, test } from "vitest";
import { plainName, plainText } from "./plain-text.ts";

test.each([
  ["cat ä.txt\n\tüber 日本 🙂", "cat ä.txt\n\tüber 日本 🙂"],
  ["rm \u202etxt.a", "rm ⟨U+202E⟩txt.a"],
  ["ls\u200b\u0000\r", "ls⟨U+200B⟩⟨U+0000⟩⟨U+000D⟩"],
  ["a\u{e0041}", "a⟨U+E0041⟩"],
])("what a person decides on shows every sign: %j", (text, shown) => {
  expect(plainText(text)).toBe(shown);
});

test("a name stands on one line", () => {
  expect(plainName("a\n\tb")).toBe("a⟨U+000A⟩⟨U+0009⟩b");
});
