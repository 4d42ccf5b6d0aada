/*
 * Checks that snapshots are switched off only where the configuration says nothing about them.
 */
import { expect, it } from "vitest";
import { compareNoFolders } from "./compared-folders.ts";

it("leaves the pictures of a folder to whoever wants them", () => {
  const configs = [{}, { snapshot: true }];
  configs.forEach(compareNoFolders);
  expect(configs).toEqual([{ snapshot: false }, { snapshot: true }]);
});
