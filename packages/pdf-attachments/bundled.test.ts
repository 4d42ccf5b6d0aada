// Tests the built form as the engine loads it: alone in a folder, far from any installed package.
import { execFileSync, spawn } from "node:child_process";
import { once } from "node:events";
import { copyFileSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { afterEach, beforeEach, expect, onTestFinished, test } from "vitest";
import { endProcessesOf } from "../../tests/support/processes.ts";
import { type FixturePage, makePdf } from "./pdf.fixture.ts";

/**
 * Resolved from this module's own location, so the working directory doesn't matter. The build
 * must have run before these tests, as they copy its output.
 */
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
/** Ends abruptly, as the engine does, while the worker renders the second page. Both share their output. */
const LEAVING = `
import { fork } from "node:child_process";
import { readFileSync } from "node:fs";
const worker = fork(process.argv[2], { serialization: "advanced" });
worker.on("message", () => setTimeout(() => process.kill(process.pid, "SIGKILL"), 500));
worker.send({ kind: "pages", source: readFileSync("map.pdf"), pages: [1, 2], budgetMs: 600_000 });
`;

let folder: string;

beforeEach(() => {
  // Node looks for packages in the parent folders too. Below the system's temporary folder it
  // finds none of the repository's, so an import that was left out of the bundle fails here.
  folder = mkdtempSync(join(tmpdir(), "pdf-bundled-"));
});

afterEach(() => rmSync(folder, { recursive: true }));

test("runs with nothing but PDFium's file beside it, and finds that as soon as it is there", () => {
  for (const name of ["tidewell-pdf-attachments.js", "pdf-worker.js"])
    copyFileSync(join(built, name), join(folder, name));
  // Page 1 has text, page 2 is only a scan and page 3 is blank. Three pages thus give two images
  // below: the page with text gets none.
  const pages: FixturePage[] = [{ lines: ["Cover"] }, { scan: true, size: [90, 120] }, {}];
  writeFileSync(join(folder, "scan.pdf"), makePdf(pages));
  // Its bytes differ from those of scan.pdf, so the second prompt can't be answered from a record
  // of the first.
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
  expect(images).toEqual(["image/jpeg", "image/png"]);
});

test("a worker in the middle of an endless page doesn't outlive the engine", async () => {
  // The blank first page is done quickly, and the worker's message about it starts the 500 ms
  // until the kill. The 500,000 strokes keep the worker busy on page 2 by then.
  writeFileSync(join(folder, "map.pdf"), makePdf([{}, { strokes: 500_000 }]));
  writeFileSync(join(folder, "run.mjs"), LEAVING);
  const args = ["run.mjs", join(built, "pdf-worker.js")];
  // The forked worker inherits this HOME, whose unique folder marks both processes for the
  // clean-up.
  const engine = spawn(process.execPath, args, { cwd: folder, env: { HOME: folder } });
  onTestFinished(() => endProcessesOf(`HOME=${folder}`));
  // "close", unlike "exit", waits until every holder of the output pipes is gone. A surviving
  // worker would keep them open, and the test would time out.
  expect(await once(engine, "close")).toEqual([null, "SIGKILL"]);
});
