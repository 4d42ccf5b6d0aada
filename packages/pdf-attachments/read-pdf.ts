// Reads text and page images from a PDF, page by page, until the time is up.
import type { RenderedPdfPage } from "./derived-pdf.ts";
import { pageFileName } from "./formats.ts";
import { MAX_TEXT_PAGES, PAGE_FALLBACK_EDGES_PX, PAGE_IMAGE_MAX_BYTES, PAGE_LONG_EDGE_PX } from "./limits.ts";
import { encodeBitmap, type PdfPageImage } from "./page-image.ts";
import { type PageContent, type PdfDocumentView, withPdfDocument } from "./pdfium.ts";

export interface PageRender {
  page: RenderedPdfPage;
  image: Uint8Array;
}

/**
 * Reports the text of each page in `pages`, or else from page 1 on, and whether the page shows more than its text says.
 * Returns whether the time was up before the last page.
 */
export function readTexts(
  bytes: Uint8Array,
  budgetMs: number,
  report: { opened(info: PdfDocumentView["info"]): void; text(content: PageContent): void },
  pages?: readonly number[],
): Promise<boolean> {
  let isOver: (() => boolean) | undefined;
  return throughPages(bytes, {
    pagesOf(info) {
      const { pageCount } = info;
      report.opened(info);
      isOver = startBudget(budgetMs);
      return pages ?? Array.from({ length: Math.min(pageCount, MAX_TEXT_PAGES) }, (_, index) => index + 1);
    },
    isOver: () => isOver?.() === true,
    read: async ({ pageContent }, page) => report.text(await pageContent(page)),
    skip: () => report.text({ text: "", isPictured: false }),
  });
}

/** Reports an image of each page, in the given order. Opening the document counts towards the time, too. */
export function readPages(
  bytes: Uint8Array,
  budgetMs: number,
  pages: readonly number[],
  report: (render: PageRender) => void,
): Promise<boolean> {
  return throughPages(bytes, {
    pagesOf: () => pages,
    isOver: startBudget(budgetMs),
    async read(document, page) {
      const { mime, bytes: image, width, height } = await pageImage(document, page);
      const fileName = pageFileName(page, mime);
      report({ page: { page, width, height, bytes: image.length, mime, fileName }, image });
    },
    skip() {},
  });
}

interface Reading {
  /** Returns the pages to read. Called once, when the document is open. */
  pagesOf(info: PdfDocumentView["info"]): readonly number[];
  isOver(): boolean;
  read(document: PdfDocumentView, page: number): Promise<void>;
  /** Called for a damaged page. */
  skip(page: number): void;
}

/** Reads all pages. A damaged page may have stopped PDFium, so the document is opened again for the pages after it. */
async function throughPages(bytes: Uint8Array, reading: Reading): Promise<boolean> {
  let left: number[] | undefined;
  for (;;) {
    let current: number | undefined;
    try {
      return await withPdfDocument(bytes, async (document) => {
        left ??= [...reading.pagesOf(document.info)];
        for (;;) {
          if (left.length > 0 && reading.isOver()) return true;
          current = left.shift();
          if (current === undefined) return false;
          await reading.read(document, current);
        }
      });
    } catch (error) {
      if (current === undefined) throw error;
      reading.skip(current);
    }
  }
}

/** Renders a page. If the image is too large, tries smaller sizes. The smallest one counts, whatever its length. */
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
