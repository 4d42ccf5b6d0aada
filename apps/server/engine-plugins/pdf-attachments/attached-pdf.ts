// Reads PDFs that the user attached or a tool returned: their text, and images of their pages. The results are kept as
// long as a conversation has the PDF, even if the file is changed or deleted.
import { join } from "node:path";
import { workspaceConversationFilesDir } from "@tidewell/paths";
import {
  cachedDerivedPdf,
  type DerivedPdf,
  derivePdf,
  EAGER_RENDERED_PAGES,
  extractPages,
  forgetDerivedPdf,
  KeptPdfs,
  MAX_PAGES_PER_REQUEST,
  materializePdf,
  pageImageOf,
  RENDER_TIME_BUDGET_MS,
  readMaterializedPdf,
  rememberDerivedPdf,
  renderPdfPages,
  safePdfFilename,
} from "@tidewell/pdf-attachments";
import type { Origin } from "./pdf-links.ts";

/**
 * How much the model gets unasked. A longer text would leave most models no room to think, and the conversation could
 * not go on. Tools get less, as the agent may read a whole folder of documents.
 */
export const SHARES: Record<Origin, { characters: number; images: number }> = {
  user: { characters: 300_000, images: EAGER_RENDERED_PAGES },
  tool: { characters: 48_000, images: 3 },
};

export const GONE = "The file was changed or deleted since.";
/** Stands for a PDF of which nothing was read while it was there. */
const NOTHING_LEFT: DerivedPdf = {
  scope: "",
  sha256: "",
  filename: "",
  bytes: 0,
  pageCount: 0,
  textPages: 0,
  text: "",
  loadError: GONE,
  pdfPath: null,
  directory: null,
  textPath: null,
  pagesWithoutText: [],
  renderedPages: [],
  textBudgetExhausted: false,
  renderBudgetExhausted: false,
};

export interface PdfFile {
  name: string;
  /** The file's place; undefined when the message holds the whole file. */
  path: string | undefined;
  origin: Origin;
  digest: string;
  conversation: string;
  /** Reads the file. Returns undefined if it was changed or deleted since, and there is no copy. */
  readBytes(): Promise<Uint8Array | undefined>;
}

export interface AttachedPdf extends PdfFile {
  /** The folder with the copies of an attached file; null if there are none. */
  root: string | null;
  /** False when the model can't take images. */
  hasImages: boolean;
  derived: DerivedPdf;
  /** Pages that could not be drawn in time. Only a new call of the page tool tries them again. */
  late: Set<number>;
  /** True if the file was needed again, but had been changed or deleted. */
  isGone: boolean;
}

export interface PageImage {
  page: number;
  mime: string;
  url: string;
}

export class PdfShelf {
  readonly #kept: KeptPdfs;
  /** Late pages by the file's digest. They are remembered beyond the turn, so that no further turn waits for them. */
  readonly #late = new Map<string, Set<number>>();
  /** Digests of files that could not be copied, as on a full disk, so that not every turn tries again. */
  readonly #uncopied = new Set<string>();

  constructor(workspaceRoot: string) {
    this.#kept = new KeptPdfs(workspaceConversationFilesDir(workspaceRoot));
    void this.#kept.forgetUnused().catch(() => {});
  }

  /** Copies an attached PDF unless it is copied already. Returns the copy's path. */
  async copy(name: string, digest: string, bytes: Uint8Array, conversation: string): Promise<string> {
    const root = await this.#kept.makeRoot(digest, conversation);
    return join(root, await materializePdf(root, safePdfFilename(name), digest, bytes));
  }

  /** Reads the copy of an attached PDF. Returns undefined if there is none, or it was changed. */
  readCopy(name: string, digest: string): Promise<Uint8Array | undefined> {
    return readMaterializedPdf(this.#kept.rootOf(digest), safePdfFilename(name), digest);
  }

  /** Reads a PDF, even if it can't be copied. Files that only the agent reads get no copy. */
  async open(file: PdfFile, canSeeImages: boolean): Promise<AttachedPdf> {
    const { digest, conversation, origin } = file;
    const late = this.#late.get(digest) ?? new Set();
    this.#late.set(digest, late);
    const open = async (root: string | null) => {
      const derived = await this.#derive(file, root, late);
      return { ...file, root, hasImages: canSeeImages, derived, late, isGone: false };
    };
    if (origin === "tool" || this.#uncopied.has(digest)) return open(null);
    return this.#kept
      .makeRoot(digest, conversation)
      .then(open)
      .catch(() => {
        this.#uncopied.add(digest);
        return open(null);
      });
  }

  /** Reads a PDF again if the first attempt failed, as the reason may have passed. */
  async tryAgain(pdf: AttachedPdf): Promise<void> {
    if (pdf.derived.loadError === null) return;
    forgetDerivedPdf(pdf.derived);
    const { root, derived } = await this.open(pdf, pdf.hasImages);
    Object.assign(pdf, { root, derived });
  }

  async #derive(
    { name, digest, conversation, readBytes }: PdfFile,
    root: string | null,
    late: Set<number>,
  ): Promise<DerivedPdf> {
    const known = await this.#recall(root, digest, conversation, late);
    if (known) {
      // The conversation that has read the PDF before may be deleted first, or belong to another workspace.
      const isKept = await this.#kept.addConversation(root ?? "", digest, conversation);
      if (!isKept) await this.#keep(known, conversation, late);
      return known;
    }
    const bytes = await readBytes();
    // Look among those without a copy as well: there may have been no room for one when the PDF was read.
    if (!bytes) return (await this.#recall(null, digest, conversation, late)) ?? NOTHING_LEFT;
    const derived = await derivePdf(root, name, bytes, { renderPages: false });
    await this.#keep(derived, conversation, late);
    return derived;
  }

  /** Returns what this process or an earlier one has read. */
  async #recall(
    root: string | null,
    digest: string,
    conversation: string,
    late: Set<number>,
  ): Promise<DerivedPdf | undefined> {
    const known = cachedDerivedPdf(root, digest, { renderPages: false });
    if (known) return known;
    const kept = await this.#kept.read(root ?? "", digest, conversation);
    for (const page of kept?.late ?? []) late.add(page);
    return kept && rememberDerivedPdf(kept.derived, kept.images);
  }

  /** Saves what was read. A failure is not saved, as its reason may be gone tomorrow. */
  async #keep(derived: DerivedPdf, conversation: string, late: Set<number>): Promise<void> {
    if (derived.loadError !== null) return;
    const images = new Map<number, Uint8Array>();
    for (const rendered of derived.renderedPages) {
      const image = pageImageOf(derived, rendered);
      if (image) images.set(rendered.page, image);
    }
    await this.#kept.write({ derived, images, late: [...late] }, conversation).catch(() => {});
  }

  /**
   * Returns images of pages, and draws those that are missing. Pages that can't be drawn, or take too long, are left
   * out.
   */
  async imagesOf(pdf: AttachedPdf, pages: readonly number[]): Promise<PageImage[]> {
    const { root, digest, conversation, late } = pdf;
    const wanted = pages.filter((page) => !late.has(page));
    if (!pdf.hasImages || wanted.length === 0) return [];
    let derived = (await this.#recall(root, digest, conversation, late)) ?? pdf.derived;
    const atHand = new Set(imagesIn(derived, wanted).map(({ page }) => page));
    const missing = wanted.filter((page) => !atHand.has(page));
    const bytes = missing.length > 0 ? await readAgain(pdf) : undefined;
    if (!bytes) return imagesIn(derived, wanted);
    const end = performance.now() + RENDER_TIME_BUDGET_MS;
    for (let at = 0; at < missing.length && performance.now() < end; at += MAX_PAGES_PER_REQUEST) {
      const next = missing.slice(at, at + MAX_PAGES_PER_REQUEST);
      derived = await renderPdfPages(root, derived, bytes, next).catch(() => derived);
    }
    const images = imagesIn(derived, wanted);
    for (const page of missing) if (!images.some((image) => image.page === page)) late.add(page);
    await this.#keep(derived, conversation, late);
    return images;
  }

  /**
   * Reads the text of pages behind `textPages`, the last page whose text is always read. Pages that take too long are
   * left out.
   */
  async laterTexts(pdf: AttachedPdf, pages: readonly number[]): Promise<ReadonlyMap<number, string>> {
    const wanted = pages.filter((page) => page > pdf.derived.textPages);
    const bytes = wanted.length > 0 ? await readAgain(pdf) : undefined;
    return bytes ? extractPages(bytes, wanted).catch(() => new Map()) : new Map();
  }
}

async function readAgain(pdf: AttachedPdf): Promise<Uint8Array | undefined> {
  const bytes = pdf.isGone ? undefined : await pdf.readBytes();
  pdf.isGone = !bytes;
  return bytes;
}

/**
 * Returns the pages whose images come with the document: the first of those that show more than their text. They can be
 * far behind, as a contract is signed on its last page.
 */
export function firstPages(derived: DerivedPdf, origin: Origin): number[] {
  const { pageCount, textPages, pagesWithoutText, picturedPages = [] } = derived;
  const unsaid = new Set([...pagesWithoutText, ...picturedPages]);
  const isShown = (page: number) =>
    unsaid.has(page) || (page > textPages && page <= Math.min(pageCount, EAGER_RENDERED_PAGES));
  return Array.from({ length: pageCount }, (_, index) => index + 1)
    .filter(isShown)
    .slice(0, SHARES[origin].images);
}

function imagesIn(derived: DerivedPdf, pages: readonly number[]): PageImage[] {
  return derived.renderedPages.flatMap((rendered) => {
    const { page, mime } = rendered;
    const image = pages.includes(page) && pageImageOf(derived, rendered);
    return image ? [{ page, mime, url: `data:${mime};base64,${Buffer.from(image).toString("base64")}` }] : [];
  });
}
