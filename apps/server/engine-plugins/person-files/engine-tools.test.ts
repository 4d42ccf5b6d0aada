/*
 * Checks the guards that stand before the engine's own changing tools, each on real files in a
 * fresh temporary folder. The guards only read: they get a tool's name and arguments, and throw if
 * the call would do harm. So a refusal is matched by a piece of its message, while a bare await is
 * itself the check that a call passes.
 */
import { symlink, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, it } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { refuseLargeChange, refuseLinks, refuseOtherEncoding, refuseUnread } from "./engine-tools.ts";

const lines = (count: number, word: string) =>
  Array.from({ length: count }, (_, index) => `${word} ${index}\n`).join("");

it("keeps the engine from comparing thousands of lines with as many others", async () => {
  const folder = await temporaryFolder();
  await writeFile(join(folder, "long.txt"), lines(3000, "red"));
  const filePath = "long.txt";
  const all = { filePath, oldString: "red", newString: "blue", replaceAll: true };
  // The limit is 1500 × 1500 = 2,250,000 comparisons. These need 3000 × 3000 and 3000 × 2000.
  const refused = [
    ["edit", all],
    ["write", { filePath, content: lines(2000, "blue") }],
  ] as const;
  for (const [tool, args] of refused)
    await expect(refuseLargeChange(tool, args, folder)).rejects.toThrow("would replace 3000 lines");
  // Removed times added lines stays low here: 1 × 1 for a single replacement, 111 × 111 for "red
  // 12" (12, 120 to 129, 1200 to 1299), and 0 where lines are only added or only removed. "read"
  // isn't measured at all.
  const fine = [
    ["edit", { ...all, replaceAll: false }],
    ["edit", { ...all, oldString: "red 12" }],
    ["write", { filePath, content: `new\n${lines(3000, "red")}` }],
    ["write", { filePath, content: "" }],
    ["write", { filePath: "new.txt", content: lines(9000, "blue") }],
    ["read", all],
  ] as const;
  for (const [tool, args] of fine) await refuseLargeChange(tool, args, folder);
});

it("keeps it from writing a text that isn't in UTF-8", async () => {
  const folder = await temporaryFolder();
  await writeFile(join(folder, "a.csv"), Buffer.from("Gr\xf6\xdfe", "latin1"));
  await writeFile(join(folder, "b.csv"), "Größe");
  await writeFile(join(folder, "c.rtf"), "{\\rtf1 Gr{\\uc0\\u246 }}");
  const patchText = "*** Begin Patch\n*** Update File: a.csv\n-a\n+b\n*** End Patch";
  await expect(refuseOtherEncoding("apply_patch", { patchText }, folder)).rejects.toThrow("in Windows-1252");
  await expect(refuseOtherEncoding("write", { filePath: "a.csv" }, folder)).rejects.toThrow(
    "in Windows-1252",
  );
  // The bytes are plain ASCII, but the decoded text differs from them, so the exception for equal
  // bytes doesn't let the file pass.
  await expect(refuseOtherEncoding("edit", { filePath: "c.rtf" }, folder)).rejects.toThrow("in RTF");
  await refuseOtherEncoding("edit", { filePath: "b.csv" }, folder);
});

it("keeps it from writing a text under the name of a document", async () => {
  // The folder is empty, so no file is replaced and asking whether one is known would be a
  // failure.
  const refuse = async (tool: string, args: object) =>
    refuseUnread(tool, { ...args }, await temporaryFolder(), () => expect.unreachable());
  const patchText = "*** Begin Patch\n*** Add File: a.xlsx\n+a\n*** End Patch";
  await expect(refuse("apply_patch", { patchText })).rejects.toThrow("a.xlsx would be mere text");
  await expect(refuse("write", { filePath: "a.pdf", content: "a" })).rejects.toThrow("mere text");
  await refuse("write", { filePath: "a.csv", content: "a" });
});

it("keeps it from following a link in a patch, for which it wouldn't ask", async () => {
  const folder = await temporaryFolder();
  const elsewhere = await temporaryFolder();
  await symlink(elsewhere, join(folder, "link"));
  const refuse = (...lines: string[]) => {
    const patchText = ["*** Begin Patch", ...lines, "*** End Patch"].join("\n");
    return refuseLinks("apply_patch", { patchText }, folder);
  };
  await expect(refuse("*** Add File: link/a.md", "+a")).rejects.toThrow(join(elsewhere, "a.md"));
  await expect(refuse("*** Update File: a.md", "*** Move to: link/a.md")).rejects.toThrow("Name that");
  // The link itself is found before its path is compared with the real one, hence the other
  // message.
  await expect(refuse("*** Delete File: link")).rejects.toThrow("replace the link, use a command");
  // This needs a temporary folder whose own path contains no link, or every name in it would seem
  // to lead elsewhere.
  await refuse("*** Update File: a.md", "*** Move to: b.md");
});
