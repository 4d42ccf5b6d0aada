// Pictures on a page. Where they cover much of it, its text doesn't say it all.
import type { Pdfium } from "./filled-form.ts";

/** Parts of PDFium that the package's types leave out. */
interface PlaceFunctions {
  /** Writes the left, lower, right and upper edge as floats to the addresses; false when there are none. */
  _FPDFPageObj_GetBounds(object: number, left: number, lower: number, right: number, upper: number): number;
}

/** By PDFium's own numbers: images, shadings, and drawings that were placed as one, such as charts. */
const PICTURES = new Set([3, 4, 5]);
/** A letterhead's emblem or a signature takes less of the page. */
const MUCH = 0.05;
/** A map may have millions of lines. */
const MAX_OBJECTS = 10_000;
const FLOAT_BYTES = 4;

export function hasLargePictures(pdfium: Pdfium, page: number): boolean {
  if (!knowsPlaces(pdfium)) return false;
  const count = Math.min(pdfium._FPDFPage_CountObjects(page), MAX_OBJECTS);
  let covered = 0;
  for (let index = 0; index < count; index++) {
    const object = pdfium._FPDFPage_GetObject(page, index);
    if (PICTURES.has(pdfium._FPDFPageObj_GetType(object))) covered += areaOf(pdfium, object);
  }
  return covered > MUCH * pdfium._FPDF_GetPageWidth(page) * pdfium._FPDF_GetPageHeight(page);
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
