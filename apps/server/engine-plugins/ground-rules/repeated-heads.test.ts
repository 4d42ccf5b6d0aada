/*
 * Writes files with a head and a body, and reads them through the patched `readFile`, as the
 * engine would. The path decides whether a head is looked at, and its colons whether it changes.
 */
import { mkdir, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { repairHeadsEachTime } from "./repeated-heads.ts";

/**
 * The patch replaces a member of this very object. A `readFile` imported by name would still be
 * the old one.
 */
const files = process.getBuiltinModule("node:fs").promises;

test("only the head of an agent, command or skill becomes YAML, and only where colons keep it from that", async () => {
  const { readFile } = files;
  onTestFinished(() => void Object.assign(files, { readFile }));
  repairHeadsEachTime();
  const folder = await temporaryFolder();
  const read = async (name: string, head: string) => {
    await mkdir(join(folder, name, ".."), { recursive: true });
    // The body has colons and a `$1` too, and has to come back untouched, or the replacement below
    // finds nothing to cut.
    await writeFile(join(folder, name), `---\n${head}\n---\nUse: it: $1`);
    return (await files.readFile(join(folder, name), "utf-8")).replace("\n---\nUse: it: $1", "");
  };
  const broken = "description: Notes: all\n  of them\nmode: subagent";
  // Here the second colon stands in a YAML comment, so the head can be read as it is.
  const plain = "description: See # a: b\npermission: {edit: deny}";
  expect(await read("agents/in/a.md", broken)).toBe(
    "---\ndescription: |-\n  Notes: all\n  of them\nmode: subagent",
  );
  expect(await read("skill/a/SKILL.md", plain)).toBe(`---\n${plain}`);
  expect(await read("docs/a.md", broken)).toBe(`---\n${broken}`);
});
