// The built form, as the engine loads it: alone in a folder, far from any installed package.
import { execFileSync } from "node:child_process";
import { copyFileSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { afterEach, beforeEach, expect, test } from "vitest";
import { makePdf } from "./pdf.fixture.ts";

const built = fileURLToPath(new URL("../../dist/opencode-plugins/pdf-attachments", import.meta.url));
const PROGRAM = `
import { copyFileSync, readFileSync } from "node:fs";
import { derivePdf, resetDerivedPdfMemory } from "./index.js";
const bytes = readFileSync("scan.pdf");
const without = await derivePdf(null, "scan.pdf", bytes, { renderPages: true });
resetDerivedPdfMemory();
copyFileSync(process.argv[2], "pdfium.wasm");
const { text, renderedPages } = await derivePdf(null, "scan.pdf", bytes, { renderPages: true });
console.log(JSON.stringify({ loadError: without.loadError, text, images: renderedPages.map(({ mime }) => mime) }));
`;

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), "pdf-bundled-"));
});

afterEach(() => rmSync(folder, { recursive: true }));

test("runs with nothing but PDFium's file beside it, and finds that as soon as it is there", () => {
  copyFileSync(join(built, "index.js"), join(folder, "index.js"));
  writeFileSync(join(folder, "scan.pdf"), makePdf([{ lines: ["Cover"] }, { scan: true }]));
  writeFileSync(join(folder, "run.mjs"), PROGRAM);
  const output = execFileSync(process.execPath, ["run.mjs", join(built, "pdfium.wasm")], {
    cwd: folder,
    encoding: "utf8",
  });
  const { loadError, text, images } = JSON.parse(output);
  expect(loadError).toMatch(
    /^PDF could not be opened: PDF rendering runtime \(pdfium\.wasm\) was not found\. Tried: \S+pdfium\.wasm: ENOENT/,
  );
  expect(text).toContain("--- page 1 ---\nCover\n\n--- page 2 (no text layer) ---");
  expect(images).toEqual(["image/png", "image/jpeg"]);
});
