/*
 * Builds a folder with links that stay inside, lead outside or never end, and checks which paths
 * are accepted below it. The tree is made once and shared, and the last test adds a link of its
 * own.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, it } from "vitest";
import { resolveWithinRoot, writtenPath } from "./contain.ts";

let base: string;
let root: string;
beforeAll(() => {
  base = realpathSync(mkdtempSync(join(tmpdir(), "tidewell-contain-")));
  root = join(base, "root");
  mkdirSync(join(root, "inner"), { recursive: true });
  // Begins with the root's own name, so a comparison of beginnings without a separator would let
  // it through.
  mkdirSync(join(base, "root-beside"));
  writeFileSync(join(root, "file"), "");
  symlinkSync(join(root, "inner"), join(root, "in"));
  symlinkSync(base, join(root, "out"));
  symlinkSync("inner/new", join(root, "in-to-nothing"));
  symlinkSync("../nothing", join(root, "out-to-nothing"));
  symlinkSync("loop", join(root, "loop"));
  // The system fails at "missing", but as text the target shortens to "spin" itself, so only the
  // count of links ends the search.
  symlinkSync("missing/../spin", join(root, "spin"));
});
afterAll(() => rmSync(base, { recursive: true, force: true }));

// The path comes back as joined, with its links kept: "in/new" doesn't become "inner/new".
it.each(["", "file", "file/below", "new/deep/file", "in/new", "in-to-nothing", "new/../file"])(
  "%j stays inside",
  async (path) => {
    expect(await resolveWithinRoot(root, path)).toBe(join(root, path));
  },
);

it.each([
  "..",
  "../root-beside",
  "/etc",
  "out",
  "out/new/deep",
  "out-to-nothing",
  "out-to-nothing/new",
  "loop",
  "spin",
])("%j escapes", async (path) => {
  await expect(resolveWithinRoot(root, path)).rejects.toMatchObject({ status: 400, code: "path_escape" });
});

it("a root that does not exist fails as the system says", async () => {
  await expect(resolveWithinRoot(join(base, "none"), "a")).rejects.toMatchObject({ code: "ENOENT" });
});

it("tells where a file comes to lie, whatever links lead to the root", async () => {
  const linked = join(root, "in");
  // Lands in "inner", where "in" leads, so its target counts from there: two folders up is the
  // base.
  symlinkSync("../../root-beside", join(linked, "out"));
  expect(await writtenPath(linked, join(linked, "new/file"))).toBe(join(linked, "new/file"));
  expect(await writtenPath(linked, join(linked, "out/file"))).toBe(join(base, "root-beside/file"));
});
