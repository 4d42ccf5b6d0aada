import { expect, test } from "vitest";
import { processorTime } from "../../tests/support/processor-time.ts";
import { matchesPermissionPattern } from "./wildcard.ts";

test.each([
  ["/shared/report.md", "/shared/*", true],
  ["/shared2/report.md", "/shared/*", false],
  ["C:\\shared\\a", "C:/shared/*", true],
  ["git status", "git status *", true],
  ["git status --porcelain", "git status *", true],
  ["git push", "git status *", false],
  ["a\nb/c", "a*c", true],
  ["abc", "a?c", true],
  ["ac", "a?c", false],
  ["xxaXbYb", "*a?b*b", true],
  ["aba", "ab*ba", false],
  ["(a)", "(a)", true],
  ["", "*", true],
])("%j under the pattern %j: %s", (text, pattern, matches) => {
  expect(matchesPermissionPattern(text, pattern, "linux")).toBe(matches);
});

test("letter case counts except on Windows", () => {
  expect(matchesPermissionPattern("Dir", "dir", "linux")).toBe(false);
  expect(matchesPermissionPattern("Dir", "dir", "win32")).toBe(true);
});

test("a pattern full of stars costs no more than its length", async () => {
  const match = () =>
    expect(matchesPermissionPattern(`${"a".repeat(100_000)}c`, `${"a*".repeat(500)}b`)).toBe(false);
  expect(await processorTime(match)).toBeLessThan(1000);
});
