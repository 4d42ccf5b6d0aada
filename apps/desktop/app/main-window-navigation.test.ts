/*
 * Checks, address by address, whether the main window may move on from the page it shows.
 */
import { describe, expect, it } from "vitest";
import { isMainWindowAllowedNavigation } from "./main-window-navigation.ts";

describe("the main window's navigations", () => {
  const page = "file:///app/index.html";
  // Where neither address has an exemption, scheme and host must match. The file page and
  // "mailto:" both have the origin "null", which must not count as a match.
  it.each([
    ["", page, true],
    ["file:///other.html", page, true],
    ["data:text/html,x", page, true],
    ["http://localhost:5173/x", page, true],
    ["http://[::1]/", page, true],
    ["not an address", page, true],
    ["https://example.org/", page, false],
    ["https://localhost.example.org/", page, false],
    ["mailto:a@b.example", page, false],
    ["https://example.org/", "about:blank", true],
    ["https://example.org/b", "https://example.org/a", true],
    ["http://example.org/b", "https://example.org/a", false],
  ])("to %j from %s: %s", (url, from, isAllowed) => {
    expect(isMainWindowAllowedNavigation(url, from)).toBe(isAllowed);
  });
});
