/*
 * Checks which link addresses and which words count as files, by two tables of inputs and expected
 * names. An expected undefined means that no file is named.
 */
import { expect, test, vi } from "vitest";

// The tested module reads `window` while it loads, so the stub has to stand before a dynamic
// import. A static import would run first and fail.
vi.stubGlobal("window", {});
const { fileLinkedBy, fileNamedBy } = await import("./file-marks.ts");
vi.unstubAllGlobals();

test.each([
  ["src/main.ts", "src/main.ts"],
  ["./docs/my%20plan.md#L10", "./docs/my plan.md"],
  ["src/main.ts:12:3", "src/main.ts"],
  ["Makefile", "Makefile"],
  ["/home/me/a.md", "/home/me/a.md"],
  ["file:///home/me/a%C3%A4.md", "/home/me/aä.md"],
  ["file:///C:/notes.md", "C:/notes.md"],
  ["https://example.org/a.md", undefined],
  ["javascript:alert(1)", undefined],
  ["mailto:a@b.example", undefined],
  ["file://server/share/a.md", undefined],
  ["//server/share/a.md", undefined],
  ["%5C%5Cserver%5Cshare", undefined],
  ["java%0Ascript:x", undefined],
  ["#heading", undefined],
  ["%", undefined],
])("a link to %s leads to the file %s", (address, file) => {
  expect(fileLinkedBy(address)).toBe(file);
});

// Blanks are fine in a document's name, but not before a source ending.
test.each([
  ["my plan.md", "my plan.md"],
  ["/home/me/My Files/my plan.md", "/home/me/My Files/my plan.md"],
  ["src/main.ts:12", "src/main.ts"],
  ["/read notes.md", undefined],
  ["node main.ts", undefined],
])("the words %s name the file %s", (text, file) => {
  expect(fileNamedBy(text)).toBe(file);
});
