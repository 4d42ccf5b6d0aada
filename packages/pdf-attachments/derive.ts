// The derivation: from the bytes of an attachment to a record with text and page images, remembered for the
// later steps of a turn.
import { createHash } from "node:crypto";
import { materializePdf, storePageImage, updateManifest, writeBundle } from "./bundle.ts";
import type { DerivedPdf, RenderedPdfPage } from "./derived-pdf.ts";
import { bundlePath, pageMarkedText, safePdfFilename } from "./formats.ts";
import { EAGER_RENDERED_PAGES, MAX_PAGES_PER_REQUEST } from "./limits.ts";
import { DerivedPdfMemory, memoryKey } from "./memory.ts";
import { extractText, renderPages } from "./pdf-reader.ts";
import { placeOf } from "./verified-files.ts";

export interface DeriveOptions {
  /** Whether the first pages are rendered at once. */
  renderPages: boolean;
}

let memory = new DerivedPdfMemory();

/**
 * Gives the record of an attachment. One that can't be read gives a record with `loadError`; it fails only when
 * the copies in the workspace can't be stored safely, or a page can't be rendered.
 */
export async function derivePdf(
  root: string | null,
  filename: string,
  bytes: Uint8Array,
  options: DeriveOptions,
): Promise<DerivedPdf> {
  const scope = root ?? "";
  const digest = placeOf(bytes)?.digest ?? sha256(bytes);
  const known = cachedDerivedPdf(root, digest, options);
  if (known !== null) return known;

  // A reset while this runs replaces the memory; the result then goes to the old one.
  const current = memory;
  const key = memoryKey(scope, digest);
  return current.build(`${key}:${options.renderPages ? "pages" : "text"}`, async () => {
    const derived = current.get(key)?.derived ?? (await deriveText(scope, filename, digest, bytes));
    if (!options.renderPages || coversPages(derived)) return current.remember(derived);
    return renderFirstPages(current, derived, bytes);
  });
}

/** The remembered record, when it has what the options ask for. */
export function cachedDerivedPdf(
  root: string | null,
  digest: string,
  options: DeriveOptions,
): DerivedPdf | null {
  const key = memoryKey(root ?? "", digest);
  const entry = memory.get(key);
  if (entry === undefined || (options.renderPages && !coversPages(entry.derived))) return null;
  memory.touch(key, entry);
  return entry.derived;
}

/** Takes into the memory what an earlier process has derived. Its images are those of the pages that it names. */
export function rememberDerivedPdf(derived: DerivedPdf, images: ReadonlyMap<number, Uint8Array>): DerivedPdf {
  const renders = derived.renderedPages.flatMap((page) => {
    const image = images.get(page.page);
    return image ? [{ page, image }] : [];
  });
  return memory.remember({ ...derived, renderedPages: [] }, renders);
}

/** Renders more pages, by number, at most eight at once; those at hand and those outside are skipped. */
export async function renderPdfPages(
  root: string | null,
  derived: DerivedPdf,
  bytes: Uint8Array,
  pages: readonly number[],
): Promise<DerivedPdf> {
  if (derived.loadError !== null || derived.pageCount === 0) return derived;
  const current = memory;
  const entry = current.get(memoryKey(derived.scope, derived.sha256));
  const latest = entry?.derived ?? derived;
  const wanted = [...new Set(pages)]
    .filter((page) => Number.isInteger(page) && page >= 1 && page <= latest.pageCount)
    .filter((page) => !entry?.pageImages.has(page))
    .sort((a, b) => a - b)
    .slice(0, MAX_PAGES_PER_REQUEST);
  if (wanted.length === 0) return current.remember(latest);

  const { renders } = await renderPages(bytes, wanted);
  for (const render of renders) await storePageImage(root ?? "", latest, render);
  const updated = current.remember(latest, renders);
  await updateManifest(root ?? "", updated);
  return updated;
}

/** The next derivation of the document begins anew. */
export function forgetDerivedPdf({ scope, sha256 }: DerivedPdf): void {
  memory.forget(memoryKey(scope, sha256));
}

/** The encoded image of a page of that record, unless its document has left the memory. */
export function pageImageOf(derived: DerivedPdf, page: RenderedPdfPage): Uint8Array | null {
  return memory.get(memoryKey(derived.scope, derived.sha256))?.pageImages.get(page.page) ?? null;
}

export function sha256(bytes: Uint8Array): string {
  return createHash("sha256").update(bytes).digest("hex");
}

export function resetDerivedPdfMemory(): void {
  memory = new DerivedPdfMemory();
}

/** Whether there is nothing left for a first render to do. */
function coversPages(derived: DerivedPdf): boolean {
  return derived.renderedPages.length > 0 || derived.renderBudgetExhausted || derived.pageCount === 0;
}

async function deriveText(
  root: string,
  filename: string,
  digest: string,
  bytes: Uint8Array,
): Promise<DerivedPdf> {
  const safeName = safePdfFilename(filename);
  const { pageCount, files, pages, picturedPages, budgetExhausted, loadError } = await extractText(bytes);
  const derived: DerivedPdf = {
    scope: root,
    sha256: digest,
    filename: safeName,
    bytes: bytes.length,
    pageCount,
    ...(files.count > 0 && { files }),
    pdfPath: root === "" ? null : await materializePdf(root, safeName, digest, bytes),
    directory: root === "" ? null : bundlePath(digest, safeName),
    textPath: null,
    textPages: pages.length,
    textBudgetExhausted: budgetExhausted,
    pagesWithoutText: pages.flatMap((text, index) => (text === "" ? [index + 1] : [])),
    ...(picturedPages.length > 0 && { picturedPages }),
    renderedPages: [],
    renderBudgetExhausted: false,
    loadError,
    text: loadError === null ? pageMarkedText({ filename: safeName, pageCount, sha256: digest }, pages) : "",
  };
  if (root === "" || loadError !== null) return derived;
  return { ...derived, textPath: await writeBundle(root, derived) };
}

async function renderFirstPages(
  current: DerivedPdfMemory,
  derived: DerivedPdf,
  bytes: Uint8Array,
): Promise<DerivedPdf> {
  const count = Math.min(derived.pageCount, EAGER_RENDERED_PAGES);
  const pages = Array.from({ length: count }, (_, index) => index + 1);
  const { renders, budgetExhausted } = await renderPages(bytes, pages);
  for (const render of renders) await storePageImage(derived.scope, derived, render);
  const complete = current.remember({ ...derived, renderBudgetExhausted: budgetExhausted }, renders);
  await updateManifest(derived.scope, complete);
  return complete;
}
