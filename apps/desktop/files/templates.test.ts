/*
 * Runs the template library on real folders: `library` for the templates and `work` as a workspace
 * beside it. Names go in with folders, odd characters and dots, and the tests check the answers
 * and what then lies on disk. Each test starts without a library folder, which appears with the
 * first `save`.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, symlink, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, it } from "vitest";
import { createTemplates } from "./templates.ts";

let folder: string;
let work: string;
let templates: ReturnType<typeof createTemplates>;

beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "tidewell-templates-"));
  work = join(folder, "work");
  await mkdir(work);
  templates = createTemplates(join(folder, "library"));
});
afterEach(() => rm(folder, { recursive: true, force: true }));

const save = (name: unknown, text = "text") =>
  templates.save({ name, dataBase64: Buffer.from(text).toString("base64") });

it("keeps documents under clean names, and tells why it keeps others not", async () => {
  expect(await templates.list()).toEqual({ names: [] });
  expect(await save("")).toEqual({ ok: true, name: "template.docx" });
  // The folders go first, leaving `B:?*c.DOCX`; then the run of three refused characters becomes
  // one "_". The ending keeps its capitals.
  expect(await save("../a/B:?*c.DOCX")).toEqual({ ok: true, name: "B_c.DOCX" });
  const NOT_WORD = "Only .docx templates are supported.";
  expect(await save("notes.txt")).toMatchObject({ ok: false, name: "notes.txt", error: NOT_WORD });
  // 130 characters are cut to 120, which takes the ending away, so the name no longer counts as a
  // document.
  expect(await save(`${"x".repeat(125)}.docx`)).toMatchObject({ ok: false, error: NOT_WORD });
  const SIZE = "The template file is empty or too large (50 MB max).";
  expect(await templates.save({ name: "a.docx" })).toEqual({ ok: false, name: "a.docx", error: SIZE });
  const most = Buffer.alloc(50 * 1024 * 1024 + 1);
  expect(await templates.save({ name: "a.docx", dataBase64: most.toString("base64") })).toMatchObject({
    error: SIZE,
  });
  // One byte less than the refused content, so exactly 52,428,800 bytes, which is still allowed.
  const fitting = most.subarray(1).toString("base64");
  expect(await templates.save({ name: "a.docx", dataBase64: fitting })).toMatchObject({ ok: true });
  // Sorting goes by character codes, so the capital "B" comes before "a".
  expect(await templates.list()).toEqual({ names: ["B_c.DOCX", "a.docx", "template.docx"] });
});

it("puts a new copy beside whatever a workspace has under that name", async () => {
  await save("Contract.docx", "blank");
  await writeFile(join(folder, "elsewhere"), "kept");
  // One link leads to a file and the next to nothing. Both names count as taken, so the second
  // copy gets number 4.
  await symlink("../elsewhere", join(work, "Contract (2).docx"));
  await symlink("../missing", join(work, "Contract (3).docx"));
  const copy = () => templates.copyToWorkspace({ name: "x/Contract.docx", workspacePath: ` ${work} ` });
  expect(await copy()).toEqual({ ok: true, targetPath: join(work, "Contract.docx") });
  await writeFile(join(work, "Contract.docx"), "filled in");
  expect(await copy()).toEqual({ ok: true, targetPath: join(work, "Contract (4).docx") });
  expect(await readFile(join(work, "Contract.docx"), "utf8")).toBe("filled in");
  expect(await readFile(join(work, "Contract (4).docx"), "utf8")).toBe("blank");
  expect(await readFile(join(folder, "elsewhere"), "utf8")).toBe("kept");
  // A copy written through the dangling link would have made this file.
  expect(await readdir(folder)).not.toContain("missing");

  expect(await templates.copyToWorkspace({ name: "No.docx", workspacePath: work })).toEqual({
    ok: false,
    error: 'Template "No.docx" was not found in the global template library.',
  });
  expect(await templates.copyToWorkspace({ name: "Contract.docx" })).toMatchObject({ ok: false });
});

it("removes one file of the library, and nothing else", async () => {
  await save("a.docx");
  expect(await templates.remove(" ../library/a.docx")).toEqual({ ok: true });
  // The file is already gone, and `force` makes that a success.
  expect(await templates.remove("a.docx")).toEqual({ ok: true });
  expect(await templates.remove(undefined)).toEqual({ ok: false, error: "Template name is required." });
  // These names survive `basename` and lead to folders. `rm` without `recursive` refuses a folder,
  // and `copyFile` can't copy one.
  for (const name of ["..", "."]) {
    expect(await templates.remove(name)).toMatchObject({ ok: false });
    await expect(templates.copyToWorkspace({ name, workspacePath: work })).rejects.toThrow();
  }
  expect((await readdir(folder)).sort()).toEqual(["library", "work"]);
});
