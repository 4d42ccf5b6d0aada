/*
 * Checks that a PDF is read page by page only while time remains, using a faked clock, and that a
 * page image shrinks when noise makes its file too large.
 */
import { afterEach, expect, test, vi } from "vitest";
import { makePdf } from "./pdf.fixture.ts";
import { pageImage, readPages, readTexts } from "./read-pdf.ts";

afterEach(() => vi.restoreAllMocks());

test("stops between two pages when the time is up", async () => {
  let now = 0;
  vi.spyOn(performance, "now").mockImplementation(() => {
    now += 2500;
    return now;
  });
  const bytes = makePdf([1, 2, 3, 4, 5].map((page) => ({ lines: [`Page ${page}`] })));
  const texts: string[] = [];
  // The budget starts at 2500 on the fake clock, so the checks before pages 1 to 3 see 2500, 5000
  // and 7500 ms gone, and only 7500 exceeds 6000.
  expect(await readTexts(bytes, 6000, { opened() {}, text: ({ text }) => texts.push(text) })).toBe(true);
  expect(texts).toEqual(["Page 1", "Page 2"]);
  const pages: number[] = [];
  expect(await readPages(bytes, 8000, [1, 2, 3, 4], ({ page }) => pages.push(page.page))).toBe(true);
  expect(pages).toEqual([1, 2, 3]);
});

/** Makes a square page of coloured noise, which no format compresses well. */
function noisyPage(amplitude: number) {
  return async (page: number, edge: number) => {
    // The seed is 1 on every call, so the same edge yields the same pixels each time.
    let noise = 1;
    const bgra = new Uint8Array(edge * edge * 4);
    for (let index = 0; index < bgra.length; index++) {
      noise = (noise * 48271) % 2147483647;
      bgra[index] = noise % amplitude;
    }
    return { page, width: edge, height: edge, bgra };
  };
}

test.each([
  [8, 1568],
  [64, 1100],
  [256, 800],
])("a page with noise of %i gets an image of %i pixels", async (amplitude, edge) => {
  const image = await pageImage({ renderPage: noisyPage(amplitude) }, 1);
  expect(image).toMatchObject({ mime: "image/jpeg", width: edge, height: edge });
});
