/*
 * Checks which characters, endings and lengths `portableFileName` changes.
 */
import { expect, test } from "vitest";
import { portableFileName } from "./file-name.ts";

// The last row keeps 250 bytes: 4 for ".pdf" and 246 for 123 letters.
test.each([
  ["Offer for Müller & Co (final).txt", "Offer for Müller & Co (final).txt"],
  ["minutes etc.", "minutes etc"],
  ["../10:30.png", ".._10_30.png"],
  ["aux.tex", "_aux.tex"],
  [".. ", "file"],
  [`${"ü".repeat(200)}.pdf`, `${"ü".repeat(123)}.pdf`],
])("%s is stored as %s", (own, name) => expect(portableFileName(own)).toBe(name));
