// The form of a document. PDFium draws filled-in fields neither with their page nor with its other notes.
import type { Pdfium } from "./pdfium-functions.ts";

export interface DocumentForm {
  /** PDFium's number of the form, or 0 if the document has none. */
  id: number;
  /** Prepares the page's fields for `read`. Some PDFs contain only a field's value, and PDFium then makes its look. */
  withFields<T>(page: number, read: () => T): T;
  /** Draws the fields on an image of their page. */
  draw(page: number, bitmap: number, width: number, height: number): void;
  /** Must be called before the document is closed. */
  close(): void;
}

/** PDFium's type for a document without a form. */
const NO_FORM = 0;
/** PDFium's structure of callbacks, with none set: its version, then more zeros than it has members. */
const CALLBACKS = Uint8Array.of(2, ...Array<number>(255).fill(0));

export function openForm(pdfium: Pdfium, document: number): DocumentForm {
  const { malloc, free } = pdfium.wasmExports;
  const callbacks = pdfium._FPDF_GetFormType(document) === NO_FORM ? 0 : malloc(CALLBACKS.length);
  if (callbacks !== 0) pdfium.HEAPU8.set(CALLBACKS, callbacks);
  const id = callbacks === 0 ? 0 : pdfium._FPDFDOC_InitFormFillEnvironment(document, callbacks);
  return {
    id,
    withFields(page, read) {
      if (id === 0) return read();
      pdfium._FORM_OnAfterLoadPage(page, id);
      try {
        return read();
      } finally {
        pdfium._FORM_OnBeforeClosePage(page, id);
      }
    },
    draw(page, bitmap, width, height) {
      if (id !== 0) pdfium._FPDF_FFLDraw(id, bitmap, page, 0, 0, width, height, 0, 0);
    },
    close() {
      if (id !== 0) pdfium._FPDFDOC_ExitFormFillEnvironment(id);
      if (callbacks !== 0) free(callbacks);
    },
  };
}
