/*
 * Checks which new texts refuseUnmeantText rejects in place of a file's old one, and which it lets
 * through. A bare call of write is a check too, as a throw would fail the test.
 */
import { expect, test } from "vitest";
import { refuseUnmeantText } from "./stand-ins.ts";

const LEASE = Array.from({ length: 60 }, (_, at) => `Paragraph ${at + 1}\n`).join("\n");
const write = (text: string, old = LEASE) => refuseUnmeantText(old, text);
const NOTHING = "nothing was changed";

test.each([
  ...["…", "...", "[...]", "(…)", "// ...", "<!-- ... -->", "...;...;...", "| ... | ... |", "……"],
  ...["… rest unchanged …", "...rest unchanged...", "# ...existing code...", "/* … */"],
  ...["[... paragraphs 2 to 59 ...]", "... (suite inchangée)", "… reszta bez zmian …"],
  ...["……（其余条款保持不变）……", "// ... 残りのコードは変更なし", "... остальное без изменений"],
])("in a much shorter text, dots stand for the rest in any language: %s", (standIn) => {
  // Lines are trimmed before they are compared, so "\r" doesn't hide the dots.
  for (const first of ["Paragraph 1", "Something new"])
    expect(() => write(`${first}\r\n\r\n${standIn}\r\nParagraph 60`)).toThrow(NOTHING);
  // This keeps 730 of 830 characters, and above three quarters dots aren't looked for.
  write(`${LEASE.slice(0, -100)}\n${standIn}`);
  write(`${standIn}\nShorter\n`, `${standIn}\n${LEASE}`);
});

// The lease is repeated tenfold so that even the line of 4003 characters stays below three
// quarters.
test.each([
  "{ label, ...rest }",
  "  ...rest,",
  "  ...(existing as Row),",
  "  ...(",
  "  ...[",
  "def rent(self) -> int: ...",
  "And then the night …",
  "[…] the rest of the rent […]",
  "1. Rent ........ 3",
  "........................",
  "………………………, den ………………",
  "[The rest of this page is intentionally left blank.]",
  `${"-…".repeat(2000)}Ada`,
])("a much shorter text may have the line %s", (line) => write(`Paragraph 1\n${line}\n`, LEASE.repeat(10)));

test("a file gets neither an empty text nor the numbers that reading shows", () => {
  const letter = "Dear Ada,\n\nThe rent is due.\n";
  const numbered = "1: Dear Ada,\n2: \n3: The rent is due on the third.\n";
  for (const text of ["", " \n", numbered]) expect(() => write(text, letter)).toThrow(NOTHING);
  // One line without its number is enough to pass.
  write("1: Dear Ada,\nThe rent is due.\n", letter);
  write("1. Rent\n2. Garden\n", letter);
  // A blank old text has nothing to lose, and one numbered itself may stay so.
  for (const old of ["\n", "1: Rent\n2: Garden\n"]) write(numbered, old);
});
