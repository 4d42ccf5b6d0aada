// Takes text and page images out of a PDF, page by page, until the time is up.
import type { RenderedPdfPage } from "./derived-pdf.ts";
import { pageFileName } from "./formats.ts";
import {
  EAGER_RENDERED_PAGES,
  MAX_TEXT_PAGES,
  PAGE_FALLBACK_EDGES_PX,
  PAGE_IMAGE_MAX_BYTES,
  PAGE_LONG_EDGE_PX,
} from "./limits.ts";
import { encodeBitmap, type PdfPageImage } from "./page-image.ts";
import { type PdfDocumentView, withPdfDocument } from "./pdfium.ts";

export interface PageRender {
  page: RenderedPdfPage;
  image: Uint8Array;
}

/**
 * Hands on the texts of the pages, else of page 1 and on, and which of the first pages have large pictures. Gives whether
 * the time was up before the last one.
 */
export function readTexts(
  bytes: Uint8Array,
  budgetMs: number,
  report: { opened(info: PdfDocumentView["info"]): void; text(text: string, isPictured: boolean): void },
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
    read: async ({ pageText, isPictured }, page) =>
      report.text(await pageText(page), page <= EAGER_RENDERED_PAGES && (await isPictured(page))),
    skip: () => report.text("", false),
  });
}

/** Hands on an image of each of the pages, in their order; opening the document costs of the same time. */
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
  /** Called once, when the document is open. */
  pagesOf(info: PdfDocumentView["info"]): readonly number[];
  isOver(): boolean;
  read(document: PdfDocumentView, page: number): Promise<void>;
  /** The page is damaged. */
  skip(page: number): void;
}

/** A damaged page may have stopped PDFium altogether: the document is opened anew for those after it. */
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
