/*
 * Runs giveRealPaths on real files and links, then compares the argument object, which it changes
 * in place. Both tests end with a tool outside the known set, whose paths must neither follow
 * links nor find the home folder.
 */
import { mkdir, symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import type { JsonRecord } from "@tidewell/base/values.ts";
import { expect, onTestFinished, test, vi } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { giveRealPaths } from "./linked-paths.ts";

test("a path is given as it really is, whatever links lead there and however its letters are written", async () => {
  const root = await temporaryFolder();
  const folder = join(root, "disk/project");
  // NFD splits "ü" into "u" and a combining mark. The cases ask for the composed letter, so only a
  // lookup among the stored names finds this folder.
  const mac = join(folder, "Büro".normalize("NFD"));
  await mkdir(mac, { recursive: true });
  await writeFile(join(mac, "Jänner.csv".normalize("NFD")), "");
  await writeFile(join(folder, "für.md"), "");
  await writeFile(join(root, ".profile"), "");
  await symlink(join(root, "disk"), join(root, "link"));
  await symlink(join(root, ".profile"), join(folder, "minutes.md"));
  await symlink(join(root, "missing"), join(folder, "broken.md"));
  // A path that already leads to itself stays relative, and an empty one is skipped. Every changed
  // path becomes absolute, even if only its spelling differs.
  const cases = {
    [join(root, "link/project/new/a.md")]: join(folder, "new/a.md"),
    "minutes.md": join(root, ".profile"),
    [join(folder, "broken.md")]: join(root, "missing"),
    "Büro/Jänner.csv": join(mac, "Jänner.csv".normalize("NFD")),
    "Büro/neu ü.csv": join(mac, "neu ü.csv"),
    ["für.md".normalize("NFD")]: join(folder, "für.md"),
    "für.md": "für.md",
    "Öl.md": "Öl.md",
    "": "",
  };
  for (const [filePath, expected] of Object.entries(cases)) {
    const args = { filePath, content: "x" };
    await giveRealPaths("read", args, folder);
    expect(args).toEqual({ filePath: expected, content: "x" });
  }
  const args = { path: "minutes.md" };
  await giveRealPaths("their-drive_upload", args, folder);
  expect(args).toEqual({ path: "minutes.md" });
});

test("a tool for files finds the person's home as a command would", async () => {
  const [folder, home] = [await temporaryFolder(), await temporaryFolder()];
  vi.stubEnv("HOME", home);
  onTestFinished(() => void vi.unstubAllEnvs());
  // Only the two headers that start their path with "~" may change. The carriage return must stay
  // out of the first path, the line after "+" is content, and "a/~/b" has its tilde inside.
  const patch = (one: string, other: string) => ({
    patchText: `*** Update File: ${one}\r\n*** Move to: ${other}\n+*** Add File: ~/c.md\n*** Delete File: a/~/b`,
  });
  const cases: [tool: string, args: JsonRecord, expected?: JsonRecord][] = [
    ["write", { filePath: "~/a.md", content: "~/a.md" }, { filePath: `${home}/a.md`, content: "~/a.md" }],
    ["read", { filePath: "$HOME/a.md" }, { filePath: `${home}/a.md` }],
    ["bash", { workdir: "~", command: "ls ~" }, { workdir: home, command: "ls ~" }],
    ["apply_patch", patch("~/a.md", "~/b.md"), patch(`${home}/a.md`, `${home}/b.md`)],
    ["read", { filePath: "~$letter.docx" }],
    ["read", { filePath: "./~/a.md" }],
    ["their-drive_upload", { path: "~/a.md" }],
  ];
  for (const [tool, args, expected = args] of cases) {
    // Without this copy, a case with no expected value would compare the changed object with
    // itself and pass whatever happened.
    const given = { ...args };
    await giveRealPaths(tool, given, folder);
    expect(given).toEqual(expected);
  }
});
