/*
 * Checks that snapshots need both an explicit true and the top of the repository; otherwise the
 * setting becomes false, even if it was missing.
 */
import { expect, it } from "vitest";
import { limitSnapshots } from "./snapshots.ts";

it.each([
  [{}, "/repository", false],
  [{ snapshot: true }, "/repository", true],
  [{ snapshot: true }, "/repository/texts", false],
])("with the settings %j, takes pictures of %s: %s", (config, directory, snapshot) => {
  limitSnapshots(config, { directory, worktree: "/repository" });
  expect(config).toEqual({ snapshot });
});
