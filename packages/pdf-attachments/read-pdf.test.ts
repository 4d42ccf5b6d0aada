import { expect, test } from "vitest";
import { pageImage } from "./read-pdf.ts";

/** A square page of coloured noise, which no format packs well. */
function noisyPage(amplitude: number) {
  return async (page: number, edge: number) => {
    let noise = 1;
    const bgra = Uint8Array.from({ length: edge * edge * 4 }, () => {
      noise = (noise * 48271) % 2147483647;
      return noise % amplitude;
    });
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
