/*
 * Checks on real files how long a kept PDF lasts and what a damaged one still yields. A small PDF
 * is derived and written for one conversation, then read back for the same or another one, which
 * also notes that conversation. Each test has its own temporary folder, so listing that folder
 * shows whether the document is still there.
 */
import { mkdtemp, readdir, rm, utimes, writeFile } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { releaseFolders } from "@tidewell/base/conversation-folders.ts";
import { afterEach, beforeEach, expect, test } from "vitest";
import { derivePdf, pageImageOf } from "./derive.ts";
import { type KeptPdf, KeptPdfs } from "./kept-pdfs.ts";
import { makePdf } from "./pdf.fixture.ts";

let folder: string;
let kept: KeptPdfs;
beforeEach(async () => {
  folder = await mkdtemp(join(tmpdir(), "kept-pdfs-"));
  kept = new KeptPdfs(folder);
});
afterEach(() => rm(folder, { recursive: true }));

async function read(): Promise<KeptPdf> {
  const derived = await derivePdf(null, "a.pdf", makePdf([{ lines: ["One"] }, {}]), { renderPages: true });
  const images = new Map<number, Uint8Array>();
  for (const page of derived.renderedPages) images.set(page.page, pageImageOf(derived, page) ?? Buffer.of());
  return { derived, images, late: [7] };
}

test("what was read lasts as long as a conversation has it", async () => {
  const pdf = await read();
  const { sha256 } = pdf.derived;
  await kept.write(pdf, "ses_1");
  const found = await kept.read("", sha256, "ses_2");
  expect(found).toMatchObject({ derived: pdf.derived, late: [7] });
  expect(found?.images.get(2)).toEqual(Buffer.from(pdf.images.get(2) ?? []));
  // A root made for copies has no "read-" in its name, so this looks in another folder, which has
  // no record.
  expect(await kept.read(kept.rootOf(sha256), sha256, "ses_1")).toBeUndefined();

  // The read for ses_2 above has noted that conversation, so the folder outlives ses_1.
  await releaseFolders(folder, (_, conversation) => conversation === "ses_1");
  expect(await kept.read("", sha256, "ses_2")).toBeDefined();
  const [name = ""] = await readdir(folder);
  await kept.forgetUnused();
  expect(await readdir(folder)).toEqual([name]);
  // Ages the last use to 1970, far beyond the 30 days. It must follow the reads, as each
  // successful one notes the conversation anew.
  await utimes(join(folder, name, "conversations/ses_2"), 0, 0);
  await kept.forgetUnused();
  expect(await readdir(folder)).toEqual([]);
});

test("of what was written in part the rest still counts", async () => {
  const pdf = await read();
  await kept.write(pdf, "ses_1");
  const [name = ""] = await readdir(folder);
  // These four bytes differ from the recorded size, so page 1 loses its image and its entry, while
  // page 2 stays.
  await writeFile(join(folder, name, "page-001.png"), "half");
  const found = await kept.read("", pdf.derived.sha256, "ses_1");
  expect(found?.derived.renderedPages.map(({ page }) => page)).toEqual([2]);
  await writeFile(join(folder, name, "record.json"), "{");
  expect(await kept.read("", pdf.derived.sha256, "ses_1")).toBeUndefined();
});
