// The functions of PDFium that its package's types leave out, and what they write into PDFium's memory.
import type { PDFiumModule } from "@hyzyla/pdfium";

type TypedPdfium = Awaited<ReturnType<typeof PDFiumModule>>;
export type Pdfium = TypedPdfium & OtherFunctions;

/** Objects are numbers. `to` is an address to which the result is written; the functions return 0 if there is none. */
interface OtherFunctions {
  _FPDF_GetFormType(document: number): number;
  _FPDFPage_Flatten(page: number, usage: number): number;

  _FPDFPageObj_GetBounds(object: number, left: number, bottom: number, right: number, top: number): number;
  /** Writes the four values of a colour. */
  _FPDFPageObj_GetFillColor(object: number, r: number, g: number, b: number, a: number): number;
  _FPDFFormObj_CountObjects(object: number): number;
  _FPDFFormObj_GetObject(object: number, index: number): number;
  _FPDFPath_CountSegments(path: number): number;
  _FPDFPath_GetPathSegment(path: number, index: number): number;
  _FPDFPath_GetDrawMode(path: number, fill: number, stroke: number): number;
  _FPDFPathSegment_GetType(segment: number): number;
  _FPDFPathSegment_GetPoint(segment: number, x: number, y: number): number;

  _FPDFText_GetLooseCharBox(textPage: number, character: number, to: number): number;
  _FPDFText_GetUnicode(textPage: number, character: number): number;

  _FPDFPage_GetAnnotCount(page: number): number;
  _FPDFPage_GetAnnot(page: number, index: number): number;
  _FPDFPage_CloseAnnot(annotation: number): void;
  _FPDFAnnot_GetSubtype(annotation: number): number;
  _FPDFAnnot_GetFlags(annotation: number): number;
  _FPDFAnnot_GetRect(annotation: number, to: number): number;
  _FPDFAnnot_CountAttachmentPoints(annotation: number): number;
  _FPDFAnnot_GetAttachmentPoints(annotation: number, index: number, to: number): number;
  /** Writes UTF-16 with a zero at the end, and returns its bytes. So do the functions for names and values below. */
  _FPDFAnnot_GetStringValue(annotation: number, key: number, to: number, length: number): number;
  _FPDFAnnot_GetFormFieldType(form: number, annotation: number): number;
  _FPDFAnnot_IsChecked(form: number, annotation: number): number;
  _FPDFAnnot_GetFormFieldValue(form: number, annotation: number, to: number, length: number): number;

  _FPDFDoc_GetAttachmentCount(document: number): number;
  _FPDFDoc_GetAttachment(document: number, index: number): number;
  _FPDFAttachment_GetName(file: number, to: number, length: number): number;
}

export function isWhole(pdfium: TypedPdfium): pdfium is Pdfium {
  return "_FPDFPage_Flatten" in pdfium && "_FPDFAnnot_GetStringValue" in pdfium;
}

/** Lends memory for a moment. Returns undefined if there is none left. */
export function withMemory<T>(
  { wasmExports: { malloc, free } }: Pdfium,
  bytes: number,
  use: (address: number) => T,
): T | undefined {
  const address = malloc(bytes);
  if (address === 0) return undefined;
  try {
    return use(address);
  } finally {
    free(address);
  }
}

/** Reads a text whose function returns its length when it gets no address. */
export function readUtf16(pdfium: Pdfium, write: (to: number, length: number) => number): string {
  const length = write(0, 0);
  if (length <= 2) return "";
  const read = (to: number) => {
    write(to, length);
    return Buffer.from(pdfium.HEAPU8.subarray(to, to + length - 2)).toString("utf16le");
  };
  return withMemory(pdfium, length, read) ?? "";
}

const MAX_FLOATS = 8;
const FLOAT_BYTES = 4;
/** Memory for the results of each PDFium, as a page has thousands of them. */
const results = new WeakMap<Pdfium, number>();

/** Reads floats that are written from an address on, four bytes each. Returns nothing if there are none. */
export function readFloats(pdfium: Pdfium, count: number, write: (to: number) => number): number[] {
  const to = results.get(pdfium) ?? pdfium.wasmExports.malloc(MAX_FLOATS * FLOAT_BYTES);
  if (to === 0) return [];
  results.set(pdfium, to);
  return write(to) ? Array.from(new Float32Array(pdfium.HEAPU8.buffer, to, count)) : [];
}

/** A place on a page in points, whose lower left corner is 0, 0. */
export interface Box {
  left: number;
  bottom: number;
  right: number;
  top: number;
}

/** Reads the box around points, of which each has two floats. */
export function readBox(pdfium: Pdfium, points: number, write: (to: number) => number): Box | undefined {
  const values = readFloats(pdfium, points * 2, write);
  if (values.length === 0) return undefined;
  const across = values.filter((_, at) => at % 2 === 0);
  const up = values.filter((_, at) => at % 2 === 1);
  return {
    left: Math.min(...across),
    right: Math.max(...across),
    bottom: Math.min(...up),
    top: Math.max(...up),
  };
}
