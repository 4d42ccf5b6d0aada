// Turns the bytes of an attachment into a record with text and page images. The record is remembered for the later
// steps of a turn.
import { createHash } from "node:crypto";
import { materializePdf, storePageImage, updateManifest, writeBundle } from "./bundle.ts";
import type { DerivedPdf, RenderedPdfPage } from "./derived-pdf.ts";
import { bundlePath, pageMarkedText, safePdfFilename } from "./formats.ts";
import { EAGER_RENDERED_PAGES, MAX_PAGES_PER_REQUEST } from "./limits.ts";
import { DerivedPdfMemory, memoryKey } from "./memory.ts";
import { extractText, renderPages } from "./pdf-reader.ts";
import { sourceFileOf } from "./verified-files.ts";

export interface DeriveOptions {
  /** True to render the first pages at once. */
  renderPages: boolean;
}

let memory = new DerivedPdfMemory();

/**
 * Returns the record of an attachment. If the attachment can't be read, the record has a `loadError`. Throws only if
 * the copies can't be stored safely, or a page can't be rendered.
 */
export async function derivePdf(
  root: string | null,
  filename: string,
  bytes: Uint8Array,
  options: DeriveOptions,
): Promise<DerivedPdf> {
  const scope = root ?? "";
  const digest = sourceFileOf(bytes)?.digest ?? sha256(bytes);
  const known = cachedDerivedPdf(root, digest, options);
  if (known !== null) return known;

  // Keep this memory: a reset meanwhile makes a new one, which must not get the result.
  const current = memory;
  const key = memoryKey(scope, digest);
  return current.build(`${key}:${options.renderPages ? "pages" : "text"}`, async () => {
    const derived = current.get(key)?.derived ?? (await deriveText(scope, filename, digest, bytes));
    if (!options.renderPages || coversPages(derived)) return current.remember(derived);
    return renderFirstPages(current, derived, bytes);
  });
}

/** Returns the remembered record if it has everything that the options ask for. */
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

/** Remembers a record that an earlier process has made, with the images of its pages. */
export function rememberDerivedPdf(derived: DerivedPdf, images: ReadonlyMap<number, Uint8Array>): DerivedPdf {
  const renders = derived.renderedPages.flatMap((page) => {
    const image = images.get(page.page);
    return image ? [{ page, image }] : [];
  });
  return memory.remember({ ...derived, renderedPages: [] }, renders);
}

/** Renders further pages by their number, at most eight at once. Skips rendered and missing ones. */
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

/** Forgets a document, so that its next derivation begins anew. */
export function forgetDerivedPdf({ scope, sha256 }: DerivedPdf): void {
  memory.forget(memoryKey(scope, sha256));
}

/** Returns the encoded image of a page, or null if the document is no longer remembered. */
export function pageImageOf(derived: DerivedPdf, page: RenderedPdfPage): Uint8Array | null {
  return memory.get(memoryKey(derived.scope, derived.sha256))?.pageImages.get(page.page) ?? null;
}

export function sha256(bytes: Uint8Array): string {
  return createHash("sha256").update(bytes).digest("hex");
}

export function resetDerivedPdfMemory(): void {
  memory = new DerivedPdfMemory();
}

/** Whether the record needs no first rendering any more. */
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
