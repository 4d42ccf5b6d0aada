/*
 * Checks which address is opened for an organisation, depending on what the desktop's
 * configuration names and whether it came from a file.
 */
import { expect, it, vi } from "vitest";
import { openPeoplePage } from "./people-page.ts";

const linked = { baseUrl: "https://app.mine.example/org", apiBaseUrl: "https://api.mine.example/v1" };

// An `undefined` in the last column makes the default apply: the organisation's own address is
// expected.
it.each([
  [
    "the page that the link has named",
    "https://api.mine.example",
    { ...linked, fromFile: true },
    linked.baseUrl,
  ],
  ["no page of another organisation", "https://api.other.example", { ...linked, fromFile: true }, undefined],
  ["no page that nobody has named", "https://api.mine.example", { ...linked, fromFile: false }, undefined],
])("opens %s", async (_case, address, config, expected = address) => {
  const openLink = vi.fn();
  const invokeDesktop = async () => config;
  const needs = { workbench: { openLink }, desktop: { invokeDesktop } };
  await openPeoplePage(Object(needs), { address });
  // Comparing all calls also proves that just one page is opened.
  expect(openLink.mock.calls).toEqual([[expected]]);
});
