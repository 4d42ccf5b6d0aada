/*
 * Checks the PDFium wrapper by opening small generated documents and judging the text, pixels or
 * errors that come back. Nearly all of it goes through withPdfDocument, so the tests share the
 * module's one PDFium instance and its queue of tasks. What one test leaves loaded is still there
 * for the next.
 */
import { afterEach, expect, test, vi } from "vitest";
import { processorTime } from "../../tests/support/processor-time.ts";
import { makeForm, makePdf } from "./pdf.fixture.ts";
import { looksLikePdf, normaliseText, withPdfDocument } from "./pdfium.ts";

const pdf = makePdf([{ lines: ["One"] }]);

afterEach(() => vi.restoreAllMocks());

// The whole mark must lie in the first 1024 bytes: after 1019 others its five bytes end at 1024,
// after 1020 the last one is cut off.
test.each([
  ["%PDF-", 0, true],
  ["%PDF-", 1019, true],
  ["%PDF-", 1020, false],
  ["hello world", 0, false],
])("%j after %i other bytes looks like a PDF: %s", (text, offset, expected) => {
  expect(looksLikePdf(Buffer.from(" ".repeat(offset) + text))).toBe(expected);
});

test("tasks run one after another, and one that fails holds up nobody", async () => {
  const events: string[] = [];
  const task = (name: string) => async () => {
    events.push(`${name} starts`);
    // Gives up the turn in mid-task, so a second task could slip in here if the queue did not hold
    // it back.
    await new Promise(setImmediate);
    events.push(`${name} ends`);
    if (name === "first") throw new Error("first failed");
    return name;
  };
  const results = await Promise.allSettled([
    withPdfDocument(pdf, task("first")),
    withPdfDocument(Buffer.from("%PDF-1.4 damaged"), task("damaged")),
    withPdfDocument(pdf, task("last")),
  ]);
  // The damaged file leaves no events, as opening it throws before its task is called.
  expect(events).toEqual(["first starts", "first ends", "last starts", "last ends"]);
  expect(results).toMatchObject([
    { reason: new Error("first failed") },
    { reason: new Error("the file is damaged") },
    { value: "last" },
  ]);
});

// Blanks at the start of a line stay. Blanks before a line feed go first, so the line feeds around
// them join into one run that then shrinks to two.
test.each([
  ["a\r\nb\rc", "a\nb\nc"],
  ["\n a \t\f\v\n b \n", "a\n b"],
  ["a\n \n\n\n\nb\n\nc", "a\n\nb\n\nc"],
])("text %j is cleaned up", (text, expected) => {
  expect(normaliseText(text)).toBe(expected);
});

test("text of nothing but blanks does not hold up the process", async () => {
  const text = `a${" ".repeat(100_000)}b`;
  expect(await processorTime(() => expect(normaliseText(text)).toBe(text))).toBeLessThan(3000);
});

// Sizes are rounded down: 612 * 1568 / 792 is 1211.6, which gives 1211. The strip's short edge
// would be 0.78 pixels and is kept at 1.
test.each([
  ["US Letter", [612, 792], [1211, 1568]],
  ["A4", [595.276, 841.89], [1108, 1568]],
  ["a page whose scale is no round number", [400, 612], [1024, 1568]],
  ["a landscape page", [1000, 500], [1568, 784]],
  ["a small page, at most 8 times its size", [100, 50], [800, 400]],
  ["a strip", [2000, 1], [1568, 1]],
] as const)("renders %s", async (_, [width, height], size) => {
  const bitmap = await withPdfDocument(makePdf([{ size: [width, height] }]), ({ renderPage }) =>
    renderPage(1, 1568),
  );
  expect([bitmap.width, bitmap.height]).toEqual(size);
  expect(bitmap.bgra.length).toBe(bitmap.width * bitmap.height * 4);
  expect(bitmap.bgra.every((value) => value === 255)).toBe(true);
});

test.each([
  ["as its program has drawn it", "Ada"],
  ["when the reader has to draw it", undefined],
])("what is filled into a form is read and shown, %s", async (_, look) => {
  const form = makeForm("Ada", look);
  const bitmap = await withPdfDocument(form, ({ renderPage }) => renderPage(1, 400));
  expect(await withPdfDocument(form, ({ pageText }) => pageText(1))).toBe("[filled in: Ada]");
  expect(bitmap.bgra.some((value) => value === 0)).toBe(true);
});

test("a damaged page has no text, and can't be shown", async () => {
  const plain = makePdf([{ lines: ["One"] }, { lines: ["Two"] }]).toString("latin1");
  // Object 5 is the first page and there is no object 99, while the count stays at two pages.
  const damaged = Buffer.from(plain.replace("/Kids [5 0 R", "/Kids [99 0 R"), "latin1");
  await withPdfDocument(damaged, async ({ pageText, renderPage }) => {
    expect([await pageText(1), await pageText(2)]).toEqual(["", "Two"]);
    await expect(renderPage(1, 400)).rejects.toThrow("page 1 is damaged");
  });
});

test.each([0, 2, 1.5])("page %d of one page is refused", async (page) => {
  const message = `Page ${page} is outside 1..1.`;
  await expect(withPdfDocument(pdf, ({ pageText }) => pageText(page))).rejects.toThrow(message);
});

test("PDFium is loaded once, and again only after a crash", async () => {
  // Loads PDFium before the spy is set, so that this first load isn't counted.
  await withPdfDocument(pdf, async () => {});
  const wasm: { instantiate(): unknown } = Reflect.get(globalThis, "WebAssembly");
  const load = vi.spyOn(wasm, "instantiate");
  const failures = [new Error("no crash"), Object.assign(new Error("unreachable"), { name: "RuntimeError" })];
  // The index is also the expected number of loads so far: 0 after an ordinary error, 1 after the
  // crash.
  for (const [loads, failure] of failures.entries()) {
    await expect(withPdfDocument(pdf, () => Promise.reject(failure))).rejects.toBe(failure);
    expect(await withPdfDocument(pdf, ({ pageText }) => pageText(1))).toContain("One");
    expect(load).toHaveBeenCalledTimes(loads);
  }
});
