// Takes text and page images out of a PDF, within limits of pages and time.
import type { RenderedPdfPage } from "./derived-pdf.ts";
import { pageFileName } from "./formats.ts";
import {
  MAX_TEXT_PAGES,
  PAGE_FALLBACK_EDGES_PX,
  PAGE_IMAGE_MAX_BYTES,
  PAGE_LONG_EDGE_PX,
  RENDER_TIME_BUDGET_MS,
  TEXT_TIME_BUDGET_MS,
} from "./limits.ts";
import { encodeBitmap, type PdfPageImage } from "./page-image.ts";
import { looksLikePdf, type PdfDocumentView, withPdfDocument } from "./pdfium.ts";

export interface PdfText {
  pageCount: number;
  /** The text of page 1 and on. */
  pages: string[];
  budgetExhausted: boolean;
  loadError: string | null;
}

export interface PageRender {
  page: RenderedPdfPage;
  image: Uint8Array;
}

/** Never fails: what can't be read is said in `loadError`. */
export async function extractText(bytes: Uint8Array): Promise<PdfText> {
  if (!looksLikePdf(bytes)) return unreadable("The attachment is not a PDF file.");
  try {
    return await withPdfDocument(bytes, textOfPages);
  } catch (error) {
    return unreadable(`PDF could not be opened: ${error instanceof Error ? error.message : error}`);
  }
}

async function textOfPages({ info, pageText }: PdfDocumentView): Promise<PdfText> {
  const isOver = startBudget(TEXT_TIME_BUDGET_MS);
  const text: PdfText = { pageCount: info.pageCount, pages: [], budgetExhausted: false, loadError: null };
  for (let page = 1; page <= Math.min(info.pageCount, MAX_TEXT_PAGES); page++) {
    if (isOver()) return { ...text, budgetExhausted: true };
    text.pages.push(await pageText(page));
  }
  return text;
}

function unreadable(loadError: string): PdfText {
  return { pageCount: 0, pages: [], budgetExhausted: false, loadError };
}

/**
 * Renders pages in the given order and hands each to `store`. The time budget includes the wait for other
 * documents; pages that it leaves no time for are missing in the result.
 */
export async function renderPages(
  bytes: Uint8Array,
  pages: readonly number[],
  store: (render: PageRender) => Promise<void>,
): Promise<{ renders: PageRender[]; budgetExhausted: boolean }> {
  const isOver = startBudget(RENDER_TIME_BUDGET_MS);
  return withPdfDocument(bytes, async (document) => {
    const renders: PageRender[] = [];
    for (const page of pages) {
      if (isOver()) return { renders, budgetExhausted: true };
      const { mime, bytes: image, width, height } = await pageImage(document, page);
      const fileName = pageFileName(page, mime);
      const render = { page: { page, width, height, bytes: image.length, mime, fileName }, image };
      await store(render);
      renders.push(render);
    }
    return { renders, budgetExhausted: false };
  });
}

/** Rendered again at a smaller size while it is too large; the smallest is taken whatever it weighs. */
export async function pageImage(
  document: Pick<PdfDocumentView, "renderPage">,
  page: number,
): Promise<PdfPageImage> {
  let image = await encodeBitmap(await document.renderPage(page, PAGE_LONG_EDGE_PX));
  for (const edge of PAGE_FALLBACK_EDGES_PX) {
    if (image.bytes.length <= PAGE_IMAGE_MAX_BYTES) break;
    image = await encodeBitmap(await document.renderPage(page, edge));
  }
  return image;
}

function startBudget(milliseconds: number): () => boolean {
  const start = performance.now();
  return () => performance.now() - start > milliseconds;
}
