/*
 * Checks the order of versions, the texts that can't be compared, and what counts as newer or
 * stable.
 */
import { expect, it } from "vitest";
import { compareVersions, isVersionNewer, stableVersion } from "./versions.ts";

it("orders versions, pre-releases before what they lead to", () => {
  const ordered =
    "0.18.0-alpha.2962 0.18.0-alpha.2966 1.0.0-alpha 1.0.0-alpha.1 1.0.0-alpha.beta 1.0.0-beta 1.0.0-beta.2 " +
    "1.0.0-beta.11 1.0.0-rc.1 1.0.0 1.9.0 1.10.0";
  const versions = ordered.split(" ");
  const orders = versions.map((one) => versions.map((other) => compareVersions(one, other)));
  // Each version is compared with all twelve, itself included, in both directions; the places in
  // the list give the expected sign. So 1.9.0 must come before 1.10.0, by number and not by
  // letter.
  const expected = versions.map((_, one) => versions.map((_, other) => Math.sign(one - other)));
  expect(orders).toEqual(expected);
});

it.each([
  ["v1.2.3", " 1.2.3+build.7 ", 0],
  ["1.2", "1.2.0", 0],
  ["1.0.0-alpha-2", "1.0.0-alpha", 0],
  ["1.0.0-01", "1.0.0-1", 0],
  ["unknown", "1.0.0", null],
  ["1.x.0", "1.0.0", null],
  ["", "1.0.0", null],
])("compares %o with %o", (one, other, order) => {
  expect(compareVersions(one, other)).toBe(order);
});

it("counts any difference as newer if versions can't be compared, and only x.y.z as stable", () => {
  // Both calls get null from `compareVersions`, so only the texts that differ count as newer.
  expect([isVersionNewer("unknown", "1.0.0"), isVersionNewer("unknown", "unknown")]).toEqual([true, false]);
  expect([" V1.2.3 ", "1.2.3-beta.1", "1.2", "https://x/1.2.3", 7].map(stableVersion)).toEqual([
    "1.2.3",
    ...[null, null, null, null],
  ]);
});
