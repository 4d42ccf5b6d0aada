// Turns a PDF that a user has attached into a form that models can read: text with page marks, and page images. Runs
// inside the agent engine, for the engine's plugin.

export { materializePdf, readMaterializedPdf } from "./bundle.ts";
export {
  cachedDerivedPdf,
  derivePdf,
  forgetDerivedPdf,
  pageImageOf,
  rememberDerivedPdf,
  renderPdfPages,
  resetDerivedPdfMemory,
  sha256,
} from "./derive.ts";
export type { DerivedPdf, RenderedPdfPage } from "./derived-pdf.ts";
export type { EmbeddedFiles } from "./embedded-files.ts";
export {
  DERIVED_DIR,
  MANIFEST_FILENAME,
  MATERIALIZED_DIR,
  pageFileName,
  pageTextFrom,
  safePdfFilename,
  TEXT_FILENAME,
} from "./formats.ts";
export { KeptPdfs } from "./kept-pdfs.ts";
export {
  EAGER_RENDERED_PAGES,
  MAX_PAGES_PER_REQUEST,
  MAX_TEXT_PAGES,
  MEMORY_IMAGE_BUDGET_BYTES,
  PAGE_IMAGE_MAX_BYTES,
  PAGE_LONG_EDGE_PX,
  RENDER_TIME_BUDGET_MS,
  TEXT_TIME_BUDGET_MS,
} from "./limits.ts";
export { extractPages, mayPass, smallerPicture } from "./pdf-reader.ts";
export {
  openVerifiedForRead,
  openVerifiedForWrite,
  readUnchanged,
  writeVerifiedFile,
} from "./verified-files.ts";
