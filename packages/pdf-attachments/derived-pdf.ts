// The record of one attached PDF. A record never changes: further pages make a new one.
import type { EmbeddedFiles } from "./embedded-files.ts";

export interface DerivedPdf {
  /** The root of the copies, or an empty text if there are none. */
  readonly scope: string;
  readonly sha256: string;
  readonly filename: string;
  /** Size of the attachment. */
  readonly bytes: number;
  /** Number of pages, or 0 if the attachment could not be read. */
  readonly pageCount: number;
  /** Files embedded in the PDF, if there are any. */
  readonly files?: EmbeddedFiles;
  /** The copy of the attachment. This path and the following ones start from the root. */
  readonly pdfPath: string | null;
  readonly directory: string | null;
  readonly textPath: string | null;
  /** Text was taken from page 1 up to this page. */
  readonly textPages: number;
  readonly textBudgetExhausted: boolean;
  readonly pagesWithoutText: readonly number[];
  /** Pages that show more than their text says. */
  readonly picturedPages?: readonly number[];
  readonly renderedPages: readonly RenderedPdfPage[];
  readonly renderBudgetExhausted: boolean;
  /** Why the attachment could not be read. */
  readonly loadError: string | null;
  readonly text: string;
}

export type PageImageType = "image/png" | "image/jpeg";

export interface RenderedPdfPage {
  readonly page: number;
  readonly width: number;
  readonly height: number;
  /** Size of the encoded image. */
  readonly bytes: number;
  readonly mime: PageImageType;
  readonly fileName: string;
}

/** Merges new pages into the old list, in the order of the document. */
export function mergePages(
  old: readonly RenderedPdfPage[],
  added: readonly RenderedPdfPage[],
): RenderedPdfPage[] {
  const byNumber = new Map([...old, ...added].map((page) => [page.page, page]));
  return [...byNumber.values()].sort((a, b) => a.page - b.page);
}
