/*
 * Tries `markOfReadOnce` on real folders: the mark must change with what the engine reads only
 * once, and with nothing else. Each test takes marks between changes to files and compares them.
 * The tried module remembers listings and digests between calls, so the order of the steps
 * matters.
 */
import { mkdir, rm, symlink, utimes, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { markOfReadOnce } from "./changed-code.ts";

test("the mark changes with a skill, but not with the same text written again or a fetch in its repository", async () => {
  const root = await temporaryFolder();
  const markAfter = async (name: string) => {
    const path = join(root, ".claude/skills", name);
    await mkdir(dirname(path), { recursive: true });
    await writeFile(path, name);
    return markOfReadOnce(root);
  };
  const before = await markAfter("sums/SKILL.md");
  // Written again after this, the file has new times, so its digest is computed anew and must come
  // out the same.
  await rm(join(root, ".claude/skills/sums/SKILL.md"));
  expect(await markAfter("sums/SKILL.md")).toBe(before);
  expect(await markAfter(".git/FETCH_HEAD")).toBe(before);
  expect(await markAfter("sums/more/SKILL.md")).not.toBe(before);
});

test("the mark changes with the user's own tools, but not with the user's own commands", async () => {
  const [root, own] = [await temporaryFolder(), await temporaryFolder()];
  vi.stubEnv("OPENCODE_CONFIG_DIR", own);
  // The environment belongs to the whole process, so later tests would otherwise look in this
  // folder, too.
  onTestFinished(() => void vi.unstubAllEnvs());
  const marks = [await markOfReadOnce(root)];
  for (const name of ["commands/sum.md", "tools/sum.ts", "tool/count.js"]) {
    await mkdir(dirname(join(own, name)), { recursive: true });
    await writeFile(join(own, name), name);
    marks.push(await markOfReadOnce(root));
  }
  // Replaces each mark by the index of its first occurrence: the second 0 says that the command
  // changed nothing, 2 and 3 that each tool did.
  expect(marks.map((mark) => marks.indexOf(mark))).toEqual([0, 0, 2, 3]);
});

test("the mark changes with a file at any depth, also in a folder that was listed before", async () => {
  const root = await temporaryFolder();
  const skills = join(root, ".claude/skills");
  const inner = join(skills, "sums/env/lib");
  await mkdir(inner, { recursive: true });
  const text = join(skills, "sums/SKILL.md");
  await writeFile(text, "Add");
  const elsewhere = await temporaryFolder();
  const linked = join(elsewhere, "SKILL.md");
  await writeFile(linked, "Multiply");
  const marks: string[] = [];
  const changes = [
    () => writeFile(join(inner, "tool.py"), ""),
    () => writeFile(text, "Add and divide"),
    () => writeFile(join(inner, "SKILL.md"), "Subtract"),
    () => symlink(elsewhere, join(skills, "elsewhere")),
    () => writeFile(linked, "Multiply twice"),
  ];
  for (const change of changes) {
    // Puts the folders' times far back, as a listing is remembered only if the folders have been
    // at rest for two seconds. Without this, the remembered listing would go untried.
    for (const folder of [skills, join(skills, "sums"), join(skills, "sums/env"), inner])
      await utimes(folder, 1000, 1000);
    marks.push(await markOfReadOnce(root));
    await change();
    marks.push(await markOfReadOnce(root));
  }
  // There are two marks for each change, before and after. The script inside a skill leaves 0; the
  // other four changes bring 3, 5, 7 and 9.
  expect(marks.map((mark) => marks.indexOf(mark))).toEqual([0, 0, 0, 3, 3, 5, 5, 7, 7, 9]);
});
