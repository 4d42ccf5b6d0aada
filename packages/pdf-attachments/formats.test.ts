/*
 * Pins down the names and texts stored for an attached PDF by comparing literal input with literal
 * output. The marked text is also read back page by page, so its headers must suit both the writer
 * and the parser.
 */
import { expect, test } from "vitest";
import { materializedNames, pageFileName, pageMarkedText, pageTextFrom, safePdfFilename } from "./formats.ts";

// Only the last ending is replaced, and an empty stem becomes "attachment". Of 300 letters 116
// stay, as the limit of 120 includes ".pdf".
test.each([
  ["../../etc/passwd", "passwd.pdf"],
  ["Résumé — 2026.PDF", "R_sum_ _ 2026.pdf"],
  ["Q3 Report (final).pdf", "Q3 Report _final_.pdf"],
  ["notes.tar.gz", "notes.tar.pdf"],
  ["..hidden\u0007.", "hidden.pdf"],
  ["", "attachment.pdf"],
  ["..", "attachment.pdf"],
  ["x".repeat(300), `${"x".repeat(116)}.pdf`],
])("the file name %j becomes %j", (given, safe) => {
  expect(safePdfFilename(given)).toBe(safe);
});

test("page images are numbered so that they sort, and named by their kind", () => {
  expect([
    pageFileName(1, "image/png"),
    pageFileName(2, "image/jpeg"),
    pageFileName(1234, "image/png"),
  ]).toEqual(["page-001.png", "page-002.jpg", "page-1234.png"]);
});

test("the attachment's copy has a short name and a full one", () => {
  const digest = "0123456789abcdef".repeat(4);
  expect(materializedNames(digest, "a.pdf")).toEqual(["0123456789abcdef-a.pdf", `${digest}-a.pdf`]);
});

test("a page-marked document says what it holds and gives back each page", () => {
  // The eight blanks are pages 4 to 11, so the 13 texts match `pageCount` and no line about
  // missing text appears.
  const pages = ["First", "", "Two\nlines", ...Array<string>(8).fill(""), "Twelfth", ""];
  const text = pageMarkedText({ filename: "a.pdf", pageCount: 13, sha256: "d1" }, pages);

  expect(text.startsWith("# a.pdf\n\npages: 13\nsha256: d1\n\n--- page 1 ---\nFirst\n\n--- page 2 (no")).toBe(
    true,
  );
  expect(text.endsWith("\n--- page 13 (no text layer) ---\n")).toBe(true);
  // A page without text gives an empty string, but page 14, which has no header, gives null.
  expect([1, 2, 3, 12, 13, 14].map((page) => pageTextFrom(text, page))).toEqual([
    "First",
    "",
    "Two\nlines",
    "Twelfth",
    "",
    null,
  ]);
});

test("a document whose text was cut short says so", () => {
  const text = pageMarkedText({ filename: "a.pdf", pageCount: 3, sha256: "d1" }, ["First"]);
  expect(text).toContain("sha256: d1\ntext_extracted_for_pages: 1-1 (of 3)\n\n--- page 1 ---");
});
