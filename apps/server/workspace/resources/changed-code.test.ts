import { mkdir, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { markOfReadOnce } from "./changed-code.ts";

test("a changed skill is news for the engine, and a fetch in its repository is none", async () => {
  const root = await temporaryFolder();
  const markAfter = async (name: string) => {
    const path = join(root, ".claude/skills", name);
    await mkdir(dirname(path), { recursive: true });
    await writeFile(path, name);
    return markOfReadOnce(root);
  };
  const before = await markAfter("sums/SKILL.md");
  expect(await markAfter(".git/FETCH_HEAD")).toBe(before);
  expect(await markAfter("sums/more/SKILL.md")).not.toBe(before);
});
