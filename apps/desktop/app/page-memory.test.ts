/*
 * Takes the disk away from the page memory and gives it back, to check what `keep` answers
 * meanwhile and that nothing written in between is lost.
 */
import { mkdir, mkdtemp, readFile, rm, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, it, onTestFinished } from "vitest";
import { createPageMemory } from "./page-memory.ts";

it("says when the disk doesn't take what the person writes, and writes all of it once there is room", async () => {
  const folder = await mkdtemp(join(tmpdir(), "page-memory-"));
  onTestFinished(() => rm(folder, { recursive: true }));
  const place = join(folder, "memory");
  const { keep } = await createPageMemory(place);
  // A file in the folder's place refuses every write, like a full disk.
  await writeFile(place, "");
  // This write fails too, but "order" isn't the person's own work.
  expect(keep({ "velmora:order": "a" })).toBe(true);
  expect(keep({ "velmora:draft:w:": "Half a thought" })).toBe(false);
  // Still false, because the earlier draft remains unwritten.
  expect(keep({ "velmora:order": "b" })).toBe(false);
  await rm(place);
  await mkdir(place);
  // Each call also retries the kinds that failed before, so the draft is written along with this
  // change.
  expect(keep({ "velmora:order": "c" })).toBe(true);
  expect(await readFile(join(place, "draft.json"), "utf8")).toContain("Half a thought");
});
