/*
 * Changes files at the moments when a write or read is most easily misled, and checks that the
 * change is noticed. The mocked `node:fs/promises` calls two hooks, which the tests share and set
 * only after their own preparations. Those preparations use the synchronous `node:fs`, which isn't
 * mocked and so doesn't set off a hook.
 */
import { mkdirSync, readFileSync, renameSync, symlinkSync, utimesSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { openWithin } from "./real-place.ts";
import { checkReplaceable, replaceWithContent, replaceWithFile } from "./replace-file.ts";

/** Runs when the new content is being written, as another program might. */
let meanwhile = () => {};
/** Runs between the check of a file's place and its opening. */
let beforeReading = () => {};

vi.mock(import("node:fs/promises"), async (load) => {
  const real = await load();
  const open: typeof real.open = async (path, flags, mode) => {
    // The flag "wx" creates a file that must not exist yet, so it marks the start of a write.
    // Other flags count as reading.
    if (flags === "wx") meanwhile();
    else beforeReading();
    return real.open(path, flags, mode);
  };
  // A finished file is moved without opening a new one, so the hook also runs once its folder is
  // ready, just before the recheck.
  const mkdir = ((path: string, options: object) =>
    real.mkdir(path, options).finally(meanwhile)) as typeof real.mkdir;
  return { ...real, open, mkdir };
});

test.each(["content", "a finished file"])("%s takes no place that has changed since", async (kind) => {
  const root = await temporaryFolder();
  const [path, finished] = [join(root, "docs/a.md"), join(root, "finished")];
  mkdirSync(join(root, "docs"));
  writeFileSync(path, "seen");
  // An old time, as the file system's clock may not tick between two writes.
  utimesSync(path, 1, 1);
  writeFileSync(finished, "new");
  const baseUpdatedAt = (await checkReplaceable({ root, path }))?.mtimeMs;
  const replace = () => {
    const replacement = { root, path, baseUpdatedAt };
    return kind === "content"
      ? replaceWithContent(replacement, "new")
      : replaceWithFile(replacement, finished);
  };

  // The first check still sees the time 1,000 ms and passes. This write sets the present time, so
  // only the recheck before replacing can find the conflict.
  meanwhile = () => writeFileSync(path, "saved by an editor");
  await expect(replace()).rejects.toMatchObject({ status: 409, code: "conflict" });
  expect(readFileSync(path, "utf8")).toBe("saved by an editor");
});

test("content goes to no other folder that took the place of its own", async () => {
  const root = await temporaryFolder();
  const path = join(root, "docs/a.md");
  for (const folder of ["docs", "other"]) {
    mkdirSync(join(root, folder));
    writeFileSync(join(root, folder, "a.md"), folder);
  }
  // The link stays inside the root, so the containment check alone would accept it. What differs
  // is the real place of the entry. The hook disarms itself, as a second run would fail on the
  // rename.
  meanwhile = () => {
    renameSync(join(root, "docs"), join(root, "moved"));
    symlinkSync(join(root, "other"), join(root, "docs"));
    meanwhile = () => {};
  };
  await expect(replaceWithContent({ root, path }, "new")).rejects.toThrow();
  expect(readFileSync(join(root, "other/a.md"), "utf8")).toBe("other");
});

test("no file is read from another folder that took the place of its own", async () => {
  const [root, outside] = [await temporaryFolder(), await temporaryFolder()];
  mkdirSync(join(root, "docs"));
  // Both folders hold the file, as a missing one would give undefined instead of an error.
  for (const folder of [join(root, "docs"), outside]) writeFileSync(join(folder, "a.md"), "");
  // Runs after `openWithin` has found the real path, whose unchanged text now leads outside the
  // root.
  beforeReading = () => {
    renameSync(join(root, "docs"), join(root, "moved"));
    symlinkSync(outside, join(root, "docs"));
    beforeReading = () => {};
  };
  await expect(openWithin(root, join(root, "docs/a.md"))).rejects.toThrow("Path traversal is not allowed");
});
