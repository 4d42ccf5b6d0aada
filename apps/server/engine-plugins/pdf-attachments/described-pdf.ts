// Describes a PDF to the model: what it is, its text, and honestly which parts can't be read.
import { type EmbeddedFiles, MAX_PAGES_PER_REQUEST, mayPass, pageTextFrom } from "@tidewell/pdf-attachments";
import { MAX_ANSWER_BYTES } from "../plugin-host.ts";
import { type AttachedPdf, GONE, type PdfShelf } from "./attached-pdf.ts";
import type { Origin } from "./pdf-links.ts";

export const PAGE_TOOL = "tidewell_pdf_pages";

const OPENINGS: Record<Origin, string> = { user: "The user attached", tool: "This is" };
/** Leaves some room in an answer for the words around the texts. */
const ANSWER_TEXT_BYTES = MAX_ANSWER_BYTES - 4000;
/** The least room for which a page's text is begun. */
const SMALLEST_PIECE_BYTES = 1000;
/** How far a cut looks back for a blank, as half a number would be another number. */
const LONGEST_WORD = 1000;

/** What a request has room for. */
export interface ShownPart {
  /** Length of the text. */
  characters: number;
  /** Pages whose images should follow. */
  pages: readonly number[];
  /** Pages whose images do follow. */
  shown: readonly number[];
}

export function describePdf(pdf: AttachedPdf, { characters, pages: wanted, shown }: ShownPart): string {
  const { name, origin, hasImages, derived, isGone } = pdf;
  const { loadError, pageCount } = derived;
  if (loadError !== null) {
    const advice = mayPass(loadError) ? `. ${PAGE_TOOL} may still read it.` : "";
    return `${OPENINGS[origin]} "${name}", which can't be read. ${loadError}${advice}`;
  }

  const lines = [`${OPENINGS[origin]} the PDF "${name}" with ${pageCount} ${plural(pageCount)}.`];
  if (isGone) lines.push(`${GONE} Only what was read of it before is here.`);
  if (shown.length > 0) lines.push(`Images of ${listPages(shown)} follow its text.`);
  if (hasImages && pageCount > wanted.length) lines.push(`To see how other pages look, call ${PAGE_TOOL}.`);
  lines.push(...aboutPages(pdf, wanted, shown));
  if (derived.files) lines.push(aboutFiles(derived.files));

  const { text, rest } = textFor(pdf, characters);
  if (rest) lines.push(rest);
  return `${lines.join(" ")}\n\n${text}`;
}

/** Says which pages show more than their text, and whether the agent can see that. */
function aboutPages(
  { hasImages, derived, isGone }: AttachedPdf,
  wanted: readonly number[],
  shown: readonly number[],
): string[] {
  const { pagesWithoutText, picturedPages = [] } = derived;
  const lines: string[] = [];
  const missing = hasImages ? wanted.filter((page) => !shown.includes(page)) : [];
  const textless = pagesWithoutText.filter((page) => !missing.includes(page));
  const ofTextless = (isShown: boolean, advice: string) => {
    const some = textless.filter((page) => shown.includes(page) === isShown);
    if (some.length > 0) lines.push(`There is no text on ${listPages(some)}: ${advice}.`);
  };
  ofTextless(true, "look at the image");
  ofTextless(false, hasImages ? `${PAGE_TOOL} gives the image` : "you can't read it, so say that");
  const pictured = picturedPages.filter(
    (page) => ![...shown, ...missing, ...pagesWithoutText].includes(page),
  );
  if (pictured.length > 0) {
    const advice = hasImages ? `${PAGE_TOOL} shows it` : "you can't see it";
    lines.push(`There is more than text on ${listPages(pictured)}: ${advice}.`);
  }
  if (missing.length > 0) {
    const reason = isGone ? "" : `: damaged, or too much to draw at once. ${PAGE_TOOL} may still show it`;
    lines.push(`The image of ${listPages(missing)} is missing${reason}.`);
  }
  const lost = pagesWithoutText.filter((page) => missing.includes(page));
  if (lost.length > 0) lines.push(`Without it nothing of ${listPages(lost)} can be read: then say so.`);
  return lines;
}

/** Names embedded files. In a portfolio, these files are the actual document, and the only page says little more. */
function aboutFiles({ count, names }: EmbeddedFiles): string {
  const more = count > names.length ? ", …" : "";
  const list = names.map((name) => JSON.stringify(name)).join(", ") + more;
  return `It also holds ${count} other ${count === 1 ? "file, which isn't" : "files, which aren't"} read here: ${list}.`;
}

/** Returns the text up to this length, and a sentence on how to get the rest. */
function textFor({ derived }: AttachedPdf, characters: number): { text: string; rest?: string } {
  const { text, textPages, pageCount } = derived;
  if (text.length <= characters) {
    const isWhole = textPages === pageCount;
    return isWhole
      ? { text }
      : { text, rest: `Its text ends here with page ${textPages}; ${callForMore()}.` };
  }
  const lastPage = text.lastIndexOf("\n--- page ", characters);
  if (lastPage < 0)
    return { text: "", rest: `There is no room for its text here; call ${PAGE_TOOL} for it.` };
  const isLongPage = characters - lastPage > characters / 4;
  if (!isLongPage) {
    return { text: text.slice(0, lastPage), rest: `Its text is cut off; ${callForMore()}.` };
  }
  const start = text.indexOf("\n", lastPage + 1) + 1;
  const end = wordEnd(text, characters);
  const page = Number.parseInt(text.slice(lastPage + "\n--- page ".length), 10);
  const rest = `Its text is cut off within page ${page}; ${callForRest(page, end - start)}, then for later pages.`;
  return { text: text.slice(0, end), rest };
}

const callForMore = (): string => `call ${PAGE_TOOL} for the pages after the last one here`;
const callForRest = (page: number, from: number): string =>
  `for the rest of it call ${PAGE_TOOL} with {"pages":[${page}],"from":${from}}`;

/** Answers a call of the page tool, without the images. `from` is the place in the first page's text to begin at. */
export async function describePages(
  pdf: AttachedPdf,
  pages: readonly number[],
  from: number,
  shelf: PdfShelf,
): Promise<string> {
  await shelf.tryAgain(pdf);
  const { name, derived, late } = pdf;
  const { pageCount, loadError } = derived;
  if (loadError !== null) return `"${name}" can't be read. ${loadError}`;
  const wanted = pagesToShow(pdf, pages);
  for (const page of wanted) late.delete(page);
  const images = from > 0 ? [] : await shelf.imagesOf(pdf, wanted);
  const laterTexts = await shelf.laterTexts(pdf, wanted);
  const outside = pages.filter((page) => page < 1 || page > pageCount);
  const left = pages.filter((page) => !outside.includes(page) && !wanted.includes(page));

  const answer: string[] = [];
  if (outside.length > 0)
    answer.push(`"${name}" has ${pageCount} ${plural(pageCount)}, not ${outside.join(", ")}.`);
  if (left.length > 0)
    answer.push(`At most ${MAX_PAGES_PER_REQUEST} at a time: ask again for ${listPages(left)}.`);
  let room = ANSWER_TEXT_BYTES;
  for (const [index, page] of wanted.entries()) {
    const start = index === 0 ? from : 0;
    const whole = page > derived.textPages ? laterTexts.get(page) : pageTextFrom(derived.text, page);
    const text = whole ? pieceOf(whole, start, page, room) : whyNoText(pdf, whole);
    room -= Buffer.byteLength(text);
    const isDrawn = images.some((image) => image.page === page);
    answer.push(`Page ${page} of "${name}". ${start > 0 ? "" : aboutImage(pdf, isDrawn)}\n${text}`);
  }
  return answer.join("\n\n");
}

function aboutImage({ hasImages, isGone }: AttachedPdf, isDrawn: boolean): string {
  if (isDrawn) return "Its image follows.";
  if (!hasImages) return "You can't see images.";
  return isGone ? `It can't be drawn any more. ${GONE}` : "It could not be drawn.";
}

function whyNoText({ isGone }: AttachedPdf, text: string | null | undefined): string {
  if (text === "") return "It has no text.";
  return isGone ? `Its text can't be read any more. ${GONE}` : "Its text could not be read in time.";
}

function pieceOf(whole: string, from: number, page: number, room: number): string {
  const text = whole.slice(from);
  if (Buffer.byteLength(text) <= room) return text || "Its text ends before that.";
  if (room < SMALLEST_PIECE_BYTES) return "There is no room left for its text here: ask for this page again.";
  const { read } = new TextEncoder().encodeInto(text, new Uint8Array(room));
  const end = wordEnd(text, read);
  return `${text.slice(0, end)}\n… (cut off; ${callForRest(page, from + end)})`;
}

/** Returns the last place up to `limit` that cuts neither a word nor a character. */
function wordEnd(text: string, limit: number): number {
  for (let end = limit; end > Math.max(0, limit - LONGEST_WORD); end--) {
    if (/\s/.test(text.charAt(end))) return end;
  }
  return /[\ud800-\udbff]/.test(text.charAt(limit - 1)) ? limit - 1 : limit;
}

export function pagesToShow({ derived }: AttachedPdf, pages: readonly number[]): number[] {
  const inside = pages.filter((page) => page >= 1 && page <= derived.pageCount);
  return [...new Set(inside)].slice(0, MAX_PAGES_PER_REQUEST);
}

const plural = (count: number): string => (count === 1 ? "page" : "pages");

/** Lists pages as in "pages 1-3, 7". */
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
