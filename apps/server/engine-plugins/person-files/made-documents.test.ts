/*
 * Drives the plugin through the hooks that run before and after a command, with a plain file write
 * in place of the converting program. What decides is the mark in the document's modification
 * time: the first hook looks for it and the second sets it. The calls of the first test therefore
 * build on each other, and their order matters.
 */
import { mkdir, rm, writeFile } from "node:fs/promises";
import { join } from "node:path";
import { expect, test } from "vitest";
import { temporaryFolder } from "../../../../tests/support/server.ts";
import { startPlugin } from "../engine.fixture.ts";
import { definePlugin } from "../plugin-host.ts";
import { personFiles } from "./index.ts";

const IN_CALL = { tool: "bash", sessionID: "ses_1" };

test.each([
  ["Tom & Ada.docx", 'soffice --headless --convert-to docx "Tom & Ada.rtf"'],
  ["a b.docx", "cd ~ ; cd FOLDER && libreoffice --convert-to 'docx:MS Word 2007 XML' a\\ b.rtf"],
  ["out/list.xlsx", "soffice --infilter=CSV:59,34,76 --convert-to xlsx --outdir out list.csv"],
  ["notes.odt", "pandoc notes.md -o notes.odt"],
  ["out/notes.docx", "soffice --convert-to docx notes.md \\\n --outdir out"],
])("the agent makes %s again only as long as nobody else has changed it", async (name, line) => {
  const folder = await temporaryFolder();
  await mkdir(join(folder, "out"));
  const engine = await startPlugin(definePlugin(personFiles), folder);
  const args = { command: line.replace("FOLDER", folder) };
  /** Runs the command, whose program leaves this text. */
  const make = async (text?: string) => {
    await engine.trigger("tool.execute.before", IN_CALL, { args });
    if (text) await writeFile(join(folder, name), text);
    const answer = { output: "" };
    await engine.trigger("tool.execute.after", { ...IN_CALL, args }, answer);
    return answer.output;
  };
  expect([await make("first"), await make("second one")]).toEqual(["", ""]);
  // No program writes this time, so the mark of the second run is still there when the command
  // ends, which is how an untouched document is told.
  expect(await make()).toContain("is as it was before");
  await writeFile(join(folder, name), "changed by the person");
  await expect(make("third")).rejects.toThrow("nothing was done");
  // Once the document is gone, nothing is refused: the check needs a file that lies there without
  // the mark.
  await rm(join(folder, name));
  expect(await make("fourth")).toBe("");
});

test("other commands may name a changed document", async () => {
  const folder = await temporaryFolder();
  const engine = await startPlugin(definePlugin(personFiles), folder);
  await writeFile(join(folder, "a.docx"), "changed by the person");
  // None of these makes a document: a PDF doesn't count as one, and `-o` matters after pandoc
  // alone.
  for (const command of ["unzip -o a.docx -d a", "soffice --convert-to pdf a.docx", "ls -o a.docx"])
    await engine.trigger("tool.execute.before", IN_CALL, { args: { command } });
});
