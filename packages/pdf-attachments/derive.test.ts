import {
  existsSync,
  lstatSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { afterEach, beforeEach, describe, expect, test, vi } from "vitest";
import * as pdfs from "./index.ts";
import { type FixturePage, makePdf } from "./pdf.fixture.ts";
import { SYMLINK_REFUSED, WRITE_OCCUPIED } from "./verified-files.ts";

/** Longer limits, so that all pages are read on a busy machine too. */
vi.mock("./limits.ts", async (original) => ({
  ...(await original<typeof import("./limits.ts")>()),
  TEXT_TIME_BUDGET_MS: 60_000,
  RENDER_TIME_BUDGET_MS: 60_000,
}));

const TEXT = { renderPages: false };
const PAGES = { renderPages: true };
const threePages = makePdf([{ lines: ["First"] }, { scan: true }, { lines: ["Third", "page"] }]);

let base: string;
let root: string;

beforeEach(() => {
  base = mkdtempSync(join(tmpdir(), "pdf-attachments-"));
  root = join(base, "workspace");
  mkdirSync(root);
  mkdirSync(join(base, "outside"));
});

afterEach(() => {
  pdfs.resetDerivedPdfMemory();
  rmSync(base, { recursive: true });
});

const pageNumbers = (derived: pdfs.DerivedPdf) => derived.renderedPages.map(({ page }) => page);
const pagesFrom = (first: number, last: number) =>
  Array.from({ length: last - first + 1 }, (_, index) => first + index);
const plainPages = (count: number): FixturePage[] =>
  pagesFrom(1, count).map((page) => ({ lines: [`Page ${page}`] }));
const bundleOf = (bytes: Uint8Array, name: string) =>
  join(root, pdfs.DERIVED_DIR, `${pdfs.sha256(bytes).slice(0, 16)}-${name}`);

describe("an attached PDF", () => {
  test("becomes text and page images, in memory and in the workspace", async () => {
    const derived = await pdfs.derivePdf(root, "Q3 Report (final).pdf", threePages, PAGES);

    expect(derived).toMatchObject({
      filename: "Q3 Report _final_.pdf",
      pageCount: 3,
      textPages: 3,
      pagesWithoutText: [2],
      loadError: null,
    });
    expect(derived.text).toContain(
      "--- page 1 ---\nFirst\n\n--- page 2 (no text layer) ---\n\n--- page 3 ---\nThird\npage\n",
    );
    expect(
      derived.renderedPages.map(({ fileName, mime, width, height }) => [fileName, mime, width, height]),
    ).toEqual([
      ["page-001.png", "image/png", 1211, 1568],
      ["page-002.jpg", "image/jpeg", 1211, 1568],
      ["page-003.png", "image/png", 1211, 1568],
    ]);

    const bundle = bundleOf(threePages, "Q3 Report _final_");
    expect(join(root, derived.directory ?? "")).toBe(bundle);
    expect(readdirSync(bundle)).toEqual([
      "manifest.json",
      "page-001.png",
      "page-002.jpg",
      "page-003.png",
      "text.md",
    ]);
    expect(readFileSync(join(root, derived.textPath ?? ""), "utf8")).toBe(derived.text);
    expect(readFileSync(join(root, derived.pdfPath ?? "")).equals(threePages)).toBe(true);
    expect(JSON.parse(readFileSync(join(bundle, "manifest.json"), "utf8"))).toMatchObject({
      version: 3,
      renderedPages: derived.renderedPages,
    });
    for (const page of derived.renderedPages) {
      const image = Buffer.from(pdfs.pageImageOf(derived, page) ?? []);
      expect(image.length).toBe(page.bytes);
      expect(image.length).toBeLessThanOrEqual(pdfs.PAGE_IMAGE_MAX_BYTES);
      expect(image.subarray(0, 3).toString("hex")).toBe(page.mime === "image/png" ? "89504e" : "ffd8ff");
      expect(readFileSync(join(bundle, page.fileName)).equals(image)).toBe(true);
    }
  });

  test("needs no workspace", async () => {
    const derived = await pdfs.derivePdf(null, "a.pdf", makePdf(plainPages(1)), PAGES);
    expect(derived).toMatchObject({ scope: "", pdfPath: null, directory: null, textPath: null });
    expect(derived.renderedPages.map((page) => pdfs.pageImageOf(derived, page)?.length)).toEqual([
      derived.renderedPages[0]?.bytes,
    ]);
  });

  test("of many pages is read and rendered up to the limits, further pages on demand", async () => {
    const bytes = makePdf(plainPages(302));
    const derived = await pdfs.derivePdf(root, "long.pdf", bytes, PAGES);
    expect(derived).toMatchObject({ pageCount: 302, textPages: 300, textBudgetExhausted: false });
    expect(derived.text).toContain("text_extracted_for_pages: 1-300 (of 302)");
    expect([300, 301].map((page) => pdfs.pageTextFrom(derived.text, page))).toEqual(["Page 300", null]);
    expect(pageNumbers(derived)).toEqual(pagesFrom(1, 20));

    const more = await pdfs.renderPdfPages(root, derived, bytes, [27, 3, 999, 25, 27, 0, 1.5]);
    expect(pageNumbers(more)).toEqual([...pagesFrom(1, 20), 25, 27]);
    expect(pageNumbers(await pdfs.renderPdfPages(root, more, bytes, pagesFrom(21, 40)))).toEqual(
      pagesFrom(1, 30),
    );
    expect(readdirSync(bundleOf(bytes, "long")).filter((name) => name.startsWith("page-"))).toHaveLength(30);
  });

  test.each([
    ["hello world", "The attachment is not a PDF file."],
    ["%PDF-1.4 damaged", "PDF could not be opened: the file is damaged"],
  ])("that can't be read is stored as it came: %j", async (content, loadError) => {
    const derived = await pdfs.derivePdf(root, "a.pdf", Buffer.from(content), PAGES);
    expect(derived).toMatchObject({ loadError, pageCount: 0, text: "", textPath: null, renderedPages: [] });
    expect(readFileSync(join(root, derived.pdfPath ?? ""), "utf8")).toBe(content);
    expect(existsSync(join(root, pdfs.DERIVED_DIR))).toBe(false);
  });
});

describe("the memory", () => {
  const bytes = makePdf(plainPages(2));

  test("spares the next steps the work, and is asked by digest", async () => {
    const digest = pdfs.sha256(bytes);
    const text = await pdfs.derivePdf(root, "a.pdf", bytes, TEXT);
    expect(pdfs.cachedDerivedPdf(root, digest, TEXT)).toBe(text);
    expect(pdfs.cachedDerivedPdf(root, digest, PAGES)).toBeNull();
    expect(pdfs.cachedDerivedPdf(null, digest, TEXT)).toBeNull();

    const [pages, same] = await Promise.all([1, 2].map(() => pdfs.derivePdf(root, "b.pdf", bytes, PAGES)));
    expect(same).toBe(pages);
    expect(pages).toMatchObject({ filename: "a.pdf" });
    expect(pdfs.cachedDerivedPdf(root, digest, PAGES)).toBe(pages);
    expect(text.renderedPages).toEqual([]);
  });

  test("keeps the pages of everybody who renders at the same time", async () => {
    const long = makePdf(plainPages(24));
    const [, derived] = await Promise.all([
      pdfs.derivePdf(null, "a.pdf", long, TEXT),
      pdfs.derivePdf(null, "a.pdf", long, PAGES),
    ]);
    await Promise.all([21, 23].map((page) => pdfs.renderPdfPages(null, derived, long, [page])));
    const latest = await pdfs.renderPdfPages(null, derived, long, []);
    expect(pageNumbers(latest)).toEqual([...pagesFrom(1, 21), 23]);
    expect(latest.renderedPages.every((page) => pdfs.pageImageOf(derived, page) !== null)).toBe(true);
  });

  test("can lose a document; its pages are then rendered again", async () => {
    const derived = await pdfs.derivePdf(null, "a.pdf", bytes, PAGES);
    pdfs.resetDerivedPdfMemory();
    const images = (of: pdfs.DerivedPdf) =>
      of.renderedPages.map((page) => pdfs.pageImageOf(of, page) !== null);
    expect(images(derived)).toEqual([false, false]);
    expect(images(await pdfs.renderPdfPages(null, derived, bytes, [2]))).toEqual([false, true]);
  });
});

describe("a hostile workspace", () => {
  const bytes = makePdf(plainPages(1));
  const derive = () => pdfs.derivePdf(root, "a.pdf", bytes, PAGES);

  test("can't choose what the model reads", async () => {
    const first = await derive();
    const bundle = bundleOf(bytes, "a");
    for (const name of ["text.md", "page-001.png"]) writeFileSync(join(bundle, name), "planted");
    pdfs.resetDerivedPdfMemory();
    const second = await derive();
    expect(second).toEqual(first);
    expect(readFileSync(join(bundle, "text.md"), "utf8")).toBe(first.text);
  });

  test("can't lead a write outside with a link in place of a file", async () => {
    const bundle = bundleOf(bytes, "a");
    const victim = join(base, "outside/victim");
    writeFileSync(victim, "untouched");
    mkdirSync(bundle, { recursive: true });
    for (const name of ["text.md", "page-001.png"]) symlinkSync(victim, join(bundle, name));

    await expect(derive()).rejects.toThrow(WRITE_OCCUPIED);
    expect(lstatSync(join(bundle, "text.md")).isSymbolicLink()).toBe(true);

    rmSync(join(bundle, "text.md"));
    const derived = await derive();
    expect(derived.renderedPages.map((page) => pdfs.pageImageOf(derived, page)?.length)).toEqual([
      derived.renderedPages[0]?.bytes,
    ]);
    expect(lstatSync(join(bundle, "page-001.png")).isSymbolicLink()).toBe(true);
    expect(readFileSync(victim, "utf8")).toBe("untouched");
  });

  test.each([
    [".opencode/tidewell", () => join(root, ".opencode/tidewell")],
    ["the attachments", () => join(root, pdfs.MATERIALIZED_DIR)],
    ["the bundle", () => bundleOf(bytes, "a")],
  ])("can't lead it outside with a link in place of the folder of %s", async (_, folder) => {
    mkdirSync(dirname(folder()), { recursive: true });
    symlinkSync(join(base, "outside"), folder());
    await expect(derive()).rejects.toThrow(SYMLINK_REFUSED);
    expect(readdirSync(join(base, "outside"))).toEqual([]);
  });

  test("makes the derivation fail if other files have both names of the copy", async () => {
    const directory = join(root, pdfs.MATERIALIZED_DIR);
    const digest = pdfs.sha256(bytes);
    const [short, full] = [
      join(directory, `${digest.slice(0, 16)}-a.pdf`),
      join(directory, `${digest}-a.pdf`),
    ];
    mkdirSync(directory, { recursive: true });
    writeFileSync(short, "something else");
    // A huge file, which nobody could wait for if it were read.
    truncateSync(short, 2 ** 36);
    mkdirSync(full);
    await expect(derive()).rejects.toThrow(
      "A different PDF attachment already exists at the materialized path.",
    );

    rmSync(full, { recursive: true });
    expect((await derive()).pdfPath).toBe(`${pdfs.MATERIALIZED_DIR}/${digest}-a.pdf`);
    expect(lstatSync(short).size).toBe(2 ** 36);
  });

  test("may have an empty file of a failed write, which is replaced", async () => {
    const path = join(root, pdfs.MATERIALIZED_DIR, `${pdfs.sha256(bytes).slice(0, 16)}-a.pdf`);
    mkdirSync(dirname(path), { recursive: true });
    writeFileSync(path, "");
    await derive();
    expect(readFileSync(path).equals(bytes)).toBe(true);
  });
});
