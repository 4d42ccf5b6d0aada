// Whole files inside a PDF, which portfolios and many e-invoices carry beside their pages. Only the files' names are
// read.
import type { Pdfium } from "./filled-form.ts";

export interface EmbeddedFiles {
  count: number;
  /** Names of the first files. */
  names: readonly string[];
}

const MAX_NAMES = 20;
const MAX_NAME_LENGTH = 120;

/** Parts of PDFium that the package's types leave out. */
interface FileFunctions {
  _FPDFDoc_GetAttachmentCount(document: number): number;
  _FPDFDoc_GetAttachment(document: number, index: number): number;
  /**
   * Writes the name's bytes in UTF-16 and returns their number, which includes a zero at the end. Without a buffer,
   * only returns the number.
   */
  _FPDFAttachment_GetName(file: number, buffer: number, length: number): number;
}

export function readEmbeddedFiles(pdfium: Pdfium, document: number): EmbeddedFiles {
  if (!knowsFiles(pdfium)) return { count: 0, names: [] };
  const count = pdfium._FPDFDoc_GetAttachmentCount(document);
  const shown = Array.from({ length: Math.min(count, MAX_NAMES) }, (_, index) => index);
  return { count, names: shown.map((index) => nameOf(pdfium, document, index)) };
}

function nameOf(pdfium: Pdfium & FileFunctions, document: number, index: number): string {
  const file = pdfium._FPDFDoc_GetAttachment(document, index);
  const length = file === 0 ? 0 : pdfium._FPDFAttachment_GetName(file, 0, 0);
  const { malloc, free } = pdfium.wasmExports;
  const buffer = length > 2 ? malloc(length) : 0;
  if (buffer === 0) return "without a name";
  pdfium._FPDFAttachment_GetName(file, buffer, length);
  const name = Buffer.from(pdfium.HEAPU8.subarray(buffer, buffer + length - 2)).toString("utf16le");
  free(buffer);
  return name.replace(/[\s\p{C}]+/gu, " ").slice(0, MAX_NAME_LENGTH);
}

function knowsFiles(pdfium: Pdfium): pdfium is Pdfium & FileFunctions {
  return "_FPDFDoc_GetAttachmentCount" in pdfium && "_FPDFAttachment_GetName" in pdfium;
}
