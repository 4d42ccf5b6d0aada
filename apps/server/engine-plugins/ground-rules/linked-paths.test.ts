import { mkdir, symlink } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { followLinksIntoFolder } from "./linked-paths.ts";

test("a path that leads into the folder by a link is given as the folder's own, and no other is changed", async () => {
  const root = await temporaryFolder();
  const folder = join(root, "disk/project");
  await mkdir(folder, { recursive: true });
  await mkdir(join(root, "disk/project-2"));
  await symlink(join(root, "disk"), join(root, "link"));
  const cases = {
    "link/project/new/a.md": "disk/project/new/a.md",
    "disk/project/a.md": "disk/project/a.md",
    "link/project-2/a.md": "link/project-2/a.md",
  };
  for (const [path, expected] of Object.entries(cases)) {
    const args = { filePath: join(root, path), content: "x" };
    await followLinksIntoFolder(args, folder);
    expect(args).toEqual({ filePath: join(root, expected), content: "x" });
  }
});
