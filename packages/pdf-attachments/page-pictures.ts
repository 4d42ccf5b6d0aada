// Finds pages with large pictures. Their text alone doesn't tell everything.
import type { Pdfium } from "./filled-form.ts";

/** Parts of PDFium that the package's types leave out. */
interface PlaceFunctions {
  /** Writes the left, lower, right and upper edge as floats to the addresses. Returns false if there are none. */
  _FPDFPageObj_GetBounds(object: number, left: number, lower: number, right: number, upper: number): number;
}

/** PDFium's numbers for images, shadings, and drawings that were placed as one object, such as charts. */
const PICTURE_TYPES = new Set([3, 4, 5]);
/** Part of the page that a picture must cover to count. Emblems and signatures are smaller. */
const LARGE_PART = 0.05;
/** Limit for the search, as a map may have millions of lines. */
const MAX_OBJECTS = 10_000;
const FLOAT_BYTES = 4;

export function hasLargePictures(pdfium: Pdfium, page: number): boolean {
  if (!knowsPlaces(pdfium)) return false;
  const count = Math.min(pdfium._FPDFPage_CountObjects(page), MAX_OBJECTS);
  let covered = 0;
  for (let index = 0; index < count; index++) {
    const object = pdfium._FPDFPage_GetObject(page, index);
    if (PICTURE_TYPES.has(pdfium._FPDFPageObj_GetType(object))) covered += areaOf(pdfium, object);
  }
  return covered > LARGE_PART * pdfium._FPDF_GetPageWidth(page) * pdfium._FPDF_GetPageHeight(page);
}

function areaOf(pdfium: Pdfium & PlaceFunctions, object: number): number {
  const { malloc, free } = pdfium.wasmExports;
  const edges = malloc(4 * FLOAT_BYTES);
  if (edges === 0) return 0;
  const addressOf = (edge: number) => edges + edge * FLOAT_BYTES;
  const isPlaced = pdfium._FPDFPageObj_GetBounds(object, edges, addressOf(1), addressOf(2), addressOf(3));
  const view = new DataView(pdfium.HEAPU8.buffer);
  const read = (edge: number) => view.getFloat32(addressOf(edge), true);
  const area = isPlaced ? (read(2) - read(0)) * (read(3) - read(1)) : 0;
  free(edges);
  return area;
}

function knowsPlaces(pdfium: Pdfium): pdfium is Pdfium & PlaceFunctions {
  return "_FPDFPageObj_GetBounds" in pdfium;
}
