import { mkdir, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { refuseEndlessFile } from "./endless-files.ts";

test("no tool reads a device, or a file with a device in the place of its instructions", async () => {
  const folder = await temporaryFolder();
  const read = (filePath: string, tool = "read") => refuseEndlessFile(tool, { filePath }, folder);
  await mkdir(join(folder, "off/deep"), { recursive: true });
  await writeFile(join(folder, "off/deep/a.txt"), "");
  // People switch a file off with a link to the null device.
  await symlink("/dev/null", join(folder, "off/AGENTS.md"));
  await read("off/deep/a.txt");
  await read(join(folder, "off"));
  await read("off/new.txt", "write");

  await symlink("/dev/zero", join(folder, "off/data.txt"));
  await expect(read("off/data.txt", "edit")).rejects.toThrow("off/data.txt is a pipe or a device");
  await read("off/data.txt", "bash");
  const patchText = "*** Begin Patch\n*** Add File: new.txt\n+a\n*** Update File: off/data.txt\n@@\n-a\n+b\n";
  await expect(refuseEndlessFile("apply_patch", { patchText }, folder)).rejects.toThrow("off/data.txt is");
  await symlink("/dev/zero", join(folder, "off/CLAUDE.md"));
  await expect(read(join(folder, "off/deep/a.txt"))).rejects.toThrow("off/CLAUDE.md is a pipe or a device");

  // A search reads all lists of what it has to leave out.
  const search = (path?: string) => refuseEndlessFile("grep", { pattern: "a", path }, folder);
  await search();
  await symlink("/dev/zero", join(folder, "off/deep/.ignore"));
  // On a busy computer, the look for them may be given up.
  for (const path of [undefined, "off"])
    await expect.poll(() => search(path).catch(String)).toContain("off/deep/.ignore");
});
