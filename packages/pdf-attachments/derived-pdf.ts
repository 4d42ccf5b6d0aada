// What is known of one attached PDF. A record is never altered: more pages make a new one.
import type { EmbeddedFiles } from "./embedded-files.ts";

export interface DerivedPdf {
  /** The workspace root, or the empty text without one. */
  readonly scope: string;
  readonly sha256: string;
  readonly filename: string;
  /** Size of the attachment. */
  readonly bytes: number;
  /** 0 when the attachment could not be read. */
  readonly pageCount: number;
  /** Other files that it carries, if there are any. */
  readonly files?: EmbeddedFiles;
  /** The copy of the attachment, below the workspace root like the paths that follow. */
  readonly pdfPath: string | null;
  readonly directory: string | null;
  readonly textPath: string | null;
  /** Text was taken from the pages 1 to this one. */
  readonly textPages: number;
  readonly textBudgetExhausted: boolean;
  readonly pagesWithoutText: readonly number[];
  /** Of the first pages, those whose text can't say it all for their large pictures. */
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

/** The old list with the new pages in their places, in the order of the document. */
export function mergePages(
  old: readonly RenderedPdfPage[],
  added: readonly RenderedPdfPage[],
): RenderedPdfPage[] {
  const byNumber = new Map([...old, ...added].map((page) => [page.page, page]));
  return [...byNumber.values()].sort((a, b) => a.page - b.page);
}
