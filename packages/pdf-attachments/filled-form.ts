// Adds filled-in form fields to their page. They lie beside the pages, so neither a page's text nor its image would
// contain them.
import type { PDFiumModule } from "@hyzyla/pdfium";

export type Pdfium = Awaited<ReturnType<typeof PDFiumModule>>;

export interface FilledForm {
  /**
   * Makes the page's filled-in fields a part of it. Returns false if there are none. Otherwise the page must be loaded
   * again.
   */
  mergeInto(page: number): boolean;
  /** Must be called before the document is closed. */
  close(): void;
}

/** Parts of PDFium that the package's types leave out. */
interface FormFunctions {
  _FPDF_GetFormType(document: number): number;
  _FPDFPage_Flatten(page: number, usage: number): number;
}

/** Numbers of PDFium's own. */
const NO_FORM = 0;
const FOR_DISPLAY = 0;
const MERGED = 1;
/** PDFium's structure of callbacks, with none set: its version, then more zeros than it has members. */
const CALLBACKS = Uint8Array.of(2, ...Array<number>(255).fill(0));

export function openFilledForm(pdfium: Pdfium, document: number): FilledForm | undefined {
  if (!knowsForms(pdfium) || pdfium._FPDF_GetFormType(document) === NO_FORM) return undefined;
  const { malloc, free } = pdfium.wasmExports;
  const callbacks = malloc(CALLBACKS.length);
  if (callbacks === 0) return undefined;
  pdfium.HEAPU8.set(CALLBACKS, callbacks);
  const form = pdfium._FPDFDOC_InitFormFillEnvironment(document, callbacks);
  return {
    mergeInto(page) {
      // Draws fields whose look the filling program has left to the reader.
      pdfium._FORM_OnAfterLoadPage(page, form);
      pdfium._FORM_OnBeforeClosePage(page, form);
      return pdfium._FPDFPage_Flatten(page, FOR_DISPLAY) === MERGED;
    },
    close() {
      pdfium._FPDFDOC_ExitFormFillEnvironment(form);
      free(callbacks);
    },
  };
}

function knowsForms(pdfium: Pdfium): pdfium is Pdfium & FormFunctions {
  return "_FPDF_GetFormType" in pdfium && "_FPDFPage_Flatten" in pdfium;
}
