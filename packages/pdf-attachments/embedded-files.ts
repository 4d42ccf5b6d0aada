// Whole files inside a PDF, which portfolios and many e-invoices carry beside their pages. Only the files' names are
// read.
import { type Pdfium, readUtf16 } from "./pdfium-functions.ts";

export interface EmbeddedFiles {
  count: number;
  /** Names of the first files. */
  names: readonly string[];
}

const MAX_NAMES = 20;
const MAX_NAME_LENGTH = 120;

export function readEmbeddedFiles(pdfium: Pdfium, document: number): EmbeddedFiles {
  const count = pdfium._FPDFDoc_GetAttachmentCount(document);
  const shown = Array.from({ length: Math.min(count, MAX_NAMES) }, (_, index) => index);
  return { count, names: shown.map((index) => nameOf(pdfium, document, index)) };
}

function nameOf(pdfium: Pdfium, document: number, index: number): string {
  const file = pdfium._FPDFDoc_GetAttachment(document, index);
  const name =
    file === 0 ? "" : readUtf16(pdfium, (to, length) => pdfium._FPDFAttachment_GetName(file, to, length));
  return name.replace(/[\s\p{C}]+/gu, " ").slice(0, MAX_NAME_LENGTH) || "without a name";
}
