// One PDF that the user attached or a tool gave, as the model gets it: its text marked by page, and images of its pages.
import {
  type DerivedPdf,
  derivePdf,
  EAGER_RENDERED_PAGES,
  MAX_PAGES_PER_REQUEST,
  pageImageOf,
  pageTextFrom,
  renderPdfPages,
} from "@tidewell/pdf-attachments";

export const PAGE_TOOL = "tidewell_pdf_pages";

export type Origin = "user" | "tool";

/**
 * How much the model gets unasked. A longer text would leave most models no room to think, and the conversation no way
 * on; and the agent may read a whole folder of documents.
 */
const SHARES: Record<Origin, { characters: number; images: number; opening: string }> = {
  user: { characters: 300_000, images: EAGER_RENDERED_PAGES, opening: "The user attached" },
  tool: { characters: 48_000, images: 3, opening: "This is" },
};

export interface AttachedPdf {
  name: string;
  origin: Origin;
  bytes: Uint8Array;
  /** Where copies for people are kept; null when there is no place for them. */
  root: string | null;
  /** False when the model can't take images. */
  hasImages: boolean;
  derived: DerivedPdf;
  /** Pages that could not be drawn in time. Only a new call of the page tool tries them again. */
  late: Set<number>;
}

export interface PageImage {
  page: number;
  mime: string;
  url: string;
}

/**
 * A workspace that can't take the copies, or a page that can't be drawn, still leaves the text. Of what the agent merely
 * looks at nobody needs copies, nor more images than are shown.
 */
export async function openPdf(
  file: Pick<AttachedPdf, "name" | "origin" | "bytes">,
  folder: string,
  canSeeImages: boolean,
): Promise<Omit<AttachedPdf, "late">> {
  const isAttached = file.origin === "user";
  const open = async (root: string | null, hasImages: boolean) => {
    const derived = await derivePdf(root, file.name, file.bytes, { renderPages: hasImages && isAttached });
    return { ...file, root, hasImages, derived };
  };
  return open((isAttached && folder) || null, canSeeImages)
    .catch(() => open(null, canSeeImages))
    .catch(() => open(null, false));
}

/** The document in words; `shown` are the pages whose images follow. */
export function describePdf(pdf: AttachedPdf, shown: readonly number[]): string {
  const { name, origin, hasImages, derived, late } = pdf;
  const { characters, images, opening } = SHARES[origin];
  const { loadError, pageCount, pagesWithoutText, text } = derived;
  if (loadError !== null) return `${opening} "${name}", which can't be read. ${loadError}`;
  const lines = [`${opening} the PDF "${name}" with ${pageCount} ${plural(pageCount)}.`];
  if (shown.length > 0) lines.push(`Images of ${listPages(shown)} follow its text.`);
  const drawn = firstPages(pdf).filter((page) => !late.has(page));
  const missing = shareOfPages(pdf).filter((page) => !drawn.includes(page));
  if (missing.length > 0)
    lines.push(`The image of ${listPages(missing)} is missing: it could not be drawn in time.`);
  if (hasImages && pageCount > images) lines.push(`To see other pages, call ${PAGE_TOOL}.`);
  if (pagesWithoutText.length > 0) {
    const advice = hasImages ? "look at the image" : "you can't read it, so say that";
    lines.push(`There is no text on ${listPages(pagesWithoutText)}: ${advice}.`);
  }
  const end = text.length > characters ? text.lastIndexOf("\n--- page ", characters) : text.length;
  if (end < text.length)
    lines.push(`Its text is cut off; call ${PAGE_TOOL} for the pages after the last one here.`);
  return `${lines.join(" ")}\n\n${text.slice(0, end)}`;
}

/** The pages that come with the document itself. Those of an attached one have had their time already. */
export function firstPages(pdf: AttachedPdf): number[] {
  const rendered = pdf.derived.renderedPages.map(({ page }) => page);
  return shareOfPages(pdf).filter((page) => pdf.origin === "tool" || rendered.includes(page));
}

function shareOfPages({ derived, origin, hasImages }: AttachedPdf): number[] {
  const length = hasImages ? Math.min(derived.pageCount, SHARES[origin].images) : 0;
  return Array.from({ length }, (_, index) => index + 1);
}

/** Those that are not at hand are rendered; one that takes too long is missing. */
export async function imagesOf(pdf: AttachedPdf, pages: readonly number[]): Promise<PageImage[]> {
  const wanted = pages.filter((page) => !pdf.late.has(page));
  if (!pdf.hasImages || wanted.length === 0) return [];
  const derived = await renderPdfPages(pdf.root, pdf.derived, pdf.bytes, wanted).catch(() => pdf.derived);
  const images = derived.renderedPages.flatMap((rendered) => {
    const { page, mime } = rendered;
    const image = wanted.includes(page) && pageImageOf(derived, rendered);
    return image ? [{ page, mime, url: `data:${mime};base64,${Buffer.from(image).toString("base64")}` }] : [];
  });
  for (const page of wanted) if (!images.some((image) => image.page === page)) pdf.late.add(page);
  return images;
}

/** The answer to a call of the page tool, without the images. */
export async function describePages(pdf: AttachedPdf, pages: readonly number[]): Promise<string> {
  const { name, derived, hasImages } = pdf;
  const { pageCount, text } = derived;
  const wanted = pagesToShow(pdf, pages);
  for (const page of wanted) pdf.late.delete(page);
  const drawn = (await imagesOf(pdf, wanted)).map(({ page }) => page);
  const outside = pages.filter((page) => page < 1 || page > pageCount);
  const left = pages.filter((page) => !outside.includes(page) && !wanted.includes(page));
  return [
    ...(outside.length > 0
      ? [`"${name}" has ${pageCount} ${plural(pageCount)}, not ${outside.join(", ")}.`]
      : []),
    ...(left.length > 0
      ? [`At most ${MAX_PAGES_PER_REQUEST} at a time: ask again for ${listPages(left)}.`]
      : []),
    ...wanted.map((page) => {
      const image = drawn.includes(page)
        ? "Its image follows."
        : hasImages
          ? "It could not be drawn in time."
          : "You can't see images.";
      return `Page ${page} of "${name}". ${image}\n${pageTextFrom(text, page) || "It has no text."}`;
    }),
  ].join("\n\n");
}

export function pagesToShow({ derived }: AttachedPdf, pages: readonly number[]): number[] {
  const inside = pages.filter((page) => page >= 1 && page <= derived.pageCount);
  return [...new Set(inside)].slice(0, MAX_PAGES_PER_REQUEST);
}

const plural = (count: number): string => (count === 1 ? "page" : "pages");

/** As in "pages 1-3, 7". */
function listPages(pages: readonly number[]): string {
  const runs: [number, number][] = [];
  for (const page of pages) {
    const last = runs.at(-1);
    if (last?.[1] === page - 1) last[1] = page;
    else runs.push([page, page]);
  }
  const texts = runs.map(([first, last]) => (first === last ? `${first}` : `${first}-${last}`));
  return `${plural(pages.length)} ${texts.join(", ")}`;
}
