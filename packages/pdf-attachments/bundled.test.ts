// The built form, as the engine loads it: alone in a folder, far from any installed package.
import { execFileSync } from "node:child_process";
import { copyFileSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { afterEach, beforeEach, expect, test } from "vitest";
import { makePdf } from "./pdf.fixture.ts";

const built = fileURLToPath(new URL("../../dist/opencode-plugins", import.meta.url));
const PROGRAM = `
import { copyFileSync, readFileSync } from "node:fs";
import plugin from "./tidewell-pdf-attachments.js";
const hooks = await plugin({ directory: process.cwd() });
async function promptWith(name) {
  const url = "data:application/pdf;base64," + readFileSync(name, "base64");
  const messages = [{ info: { role: "user", sessionID: "s" }, parts: [{ id: name, type: "file", filename: name, url }] }];
  await hooks["experimental.chat.messages.transform"]({}, { messages });
  return messages[0].parts.map(({ text, mime }) => text ?? mime);
}
const without = await promptWith("other.pdf");
copyFileSync(process.argv[2], "pdfium.wasm");
console.log(JSON.stringify([without, await promptWith("scan.pdf")]));
`;

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "pdf-bundled-"));
});

afterEach(() => rmSync(folder, { recursive: true }));

test("runs with nothing but PDFium's file beside it, and finds that as soon as it is there", () => {
  for (const name of ["tidewell-pdf-attachments.js", "pdf-worker.js"])
    copyFileSync(join(built, name), join(folder, name));
  writeFileSync(join(folder, "scan.pdf"), makePdf([{ lines: ["Cover"] }, { scan: true, size: [90, 120] }]));
  writeFileSync(join(folder, "other.pdf"), makePdf([{}]));
  writeFileSync(join(folder, "run.mjs"), PROGRAM);
  const output = execFileSync(process.execPath, ["run.mjs", join(built, "pdfium.wasm")], {
    cwd: folder,
    encoding: "utf8",
  });
  const [without, [text, ...images]] = JSON.parse(output);
  expect(without).toEqual([
    expect.stringMatching(
      /PDF could not be opened: PDF rendering runtime \(pdfium\.wasm\) was not found\. Tried: \S+pdfium\.wasm: ENOENT/,
    ),
  ]);
  expect(text).toContain("--- page 1 ---\nCover\n\n--- page 2 (no text layer) ---");
  expect(images).toEqual(["image/png", "image/jpeg"]);
});
