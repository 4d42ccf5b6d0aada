import { expect, test } from "vitest";
import { refuseUnmeantText } from "./stand-ins.ts";

const LEASE = Array.from({ length: 60 }, (_, at) => `Paragraph ${at + 1}\n`).join("\n");
const write = (text: string, old = LEASE) => refuseUnmeantText(old, text);
const NOTHING = "nothing was changed";

test.each([
  "… rest unchanged …",
  "… (Rest unverändert) …",
  "            // ... existing code ...",
  "<!-- ... the rest of the page ... -->",
  "# … restlicher Code …",
  "[The rest of the text stays the same]",
  "*[Der Rest des Vertrags bleibt unverändert.]*",
])("a file keeps the text for which a new one only has %s", (standIn) => {
  expect(() => write(`Paragraph 1\r\n${standIn}\r\nParagraph 60`)).toThrow(NOTHING);
  expect(() => write(`${LEASE.slice(0, -100)}\n${standIn}`)).toThrow(NOTHING);
  write(`${LEASE}${standIn}\n`);
  write(`${standIn}\nShorter\n`, `${standIn}\n${LEASE}`);
});

test.each([
  ...["…", "...", "[...]", "(…)", "// ...", "<!-- ... -->", "...;...;...", "| ... | ... |", "……"],
  ...[
    "...rest unchanged...",
    "[... paragraphs 2 to 59 ...]",
    "... (suite inchangée)",
    "… reszta bez zmian …",
  ],
  ...["……（其余条款保持不变）……", "// ... 残りのコードは変更なし", "... остальное без изменений"],
])("in a much shorter text, dots stand for the rest in any language: %s", (standIn) => {
  expect(() => write(`Paragraph 1a\n\n${standIn}\n`)).toThrow(NOTHING);
  write(`${LEASE.slice(0, -100)}\n${standIn}`);
});

test.each([
  "{ label, ...rest }",
  "  ...rest,",
  "  ...(existing as Row),",
  "...rest = 1",
  "  [changed, unchanged],",
  "The remaining provisions of the lease remain unchanged.",
  "# The rest stays the same",
  "[The rest of this page is intentionally left blank.]",
  "[Rest der Seite frei]",
  "[[Existing customers]]",
  "[…] the rest of the rent […]",
  "........................",
  "- [ ] Rent unchanged",
])("a shorter text may have the line %s", (line) => write(line));

test("a file gets neither an empty text nor the numbers that reading shows", () => {
  const letter = "Dear Ada,\n\nThe rent is due.\n";
  const numbered = "1: Dear Ada,\n2: \n3: The rent is due on the third.\n";
  for (const text of ["", " \n", numbered]) expect(() => write(text, letter)).toThrow(NOTHING);
  write("1: Dear Ada,\nThe rent is due.\n", letter);
  write("1. Rent\n2. Garden\n", letter);
  for (const old of ["\n", "1: Rent\n2: Garden\n"]) write(numbered, old);
});
