/*
 * Pins down how plainText and plainName make hidden signs visible and shrink blank space, by exact
 * results. The first table also holds text that must pass unchanged, such as code with two empty
 * lines in a row.
 */
import { expect, test } from "vitest";
import { plainName, plainText } from "./plain-text.ts";

test.each([
  ["cat ä.txt\n\tüber 日本 🙂", "cat ä.txt\n\tüber 日本 🙂"],
  ["rm \u202etxt.a", "rm ⟨U+202E⟩txt.a"],
  ["ls\u200b\u0000\r", "ls⟨U+200B⟩⟨U+0000⟩⟨U+000D⟩"],
  ["a\u{e0041}", "a⟨U+E0041⟩"],
  ["+def a():\n+    pass\n+\n+\n+b()\n \n \n c", "+def a():\n+    pass\n+\n+\n+b()\n \n \n c"],
  // In many tabs before a text, each could be read in several ways, which would take without end.
  [`${"\t".repeat(40)}x`, `${"\t".repeat(40)}x`],
])("what a person decides on shows every sign: %j", (text, shown) => {
  expect(plainText(text)).toBe(shown);
});

test.each([
  ..." \t\u00a0\u2003\u200b\u200e\u202e\u2028\u2029\v\f\r\u2800\u3164\u115f\uffa0\ufeff\u034f\ufe0f",
])("no number of %j pushes a command out of sight", (blank) => {
  const lines = `\n${blank}`.repeat(80);
  expect(plainText(`ls${lines}\n  rm a`)).toBe("ls\n\n  rm a");
  // In a change each blank line carries its sign, so the shrunken run keeps one bare "+".
  expect(plainText(`+ ls${lines.replaceAll("\n", "\n+ ")}\n+ rm a`)).toBe("+ ls\n+\n+ rm a");
  // The run is counted before its signs could be written out one by one.
  expect(plainText(`ls;${blank.repeat(8000)}rm a`)).toBe("ls;⟨8000 blanks⟩rm a");
  expect(plainName(`a.txt${blank.repeat(300)}.sh`)).toBe("a.txt⟨300 blanks⟩.sh");
});

test("a name stands on one line", () => {
  expect(plainName("a\n\tb")).toBe("a⟨U+000A⟩⟨U+0009⟩b");
});
