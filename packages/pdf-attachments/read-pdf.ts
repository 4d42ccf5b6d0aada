// Takes text and page images out of a PDF, page by page, until the time is up.
import type { RenderedPdfPage } from "./derived-pdf.ts";
import { pageFileName } from "./formats.ts";
import { MAX_TEXT_PAGES, PAGE_FALLBACK_EDGES_PX, PAGE_IMAGE_MAX_BYTES, PAGE_LONG_EDGE_PX } from "./limits.ts";
import { encodeBitmap, type PdfPageImage } from "./page-image.ts";
import { type PdfDocumentView, withPdfDocument } from "./pdfium.ts";

export interface PageRender {
  page: RenderedPdfPage;
  image: Uint8Array;
}

/** Hands on the text of page 1 and on. Gives whether the time was up before the last one. */
export function readTexts(
  bytes: Uint8Array,
  budgetMs: number,
  report: { opened(pageCount: number): void; text(text: string): void },
): Promise<boolean> {
  return withPdfDocument(bytes, async ({ info, pageText }) => {
    report.opened(info.pageCount);
    const isOver = startBudget(budgetMs);
    for (let page = 1; page <= Math.min(info.pageCount, MAX_TEXT_PAGES); page++) {
      if (isOver()) return true;
      report.text(await pageText(page));
    }
    return false;
  });
}

/** Hands on an image of each of the pages, in their order; opening the document costs of the same time. */
export function readPages(
  bytes: Uint8Array,
  budgetMs: number,
  pages: readonly number[],
  report: (render: PageRender) => void,
): Promise<boolean> {
  const isOver = startBudget(budgetMs);
  return withPdfDocument(bytes, async (document) => {
    for (const page of pages) {
      if (isOver()) return true;
      const { mime, bytes: image, width, height } = await pageImage(document, page);
      const fileName = pageFileName(page, mime);
      report({ page: { page, width, height, bytes: image.length, mime, fileName }, image });
    }
    return false;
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
