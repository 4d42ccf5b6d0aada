// The only place that uses PDFium. It has a single thread, and one heap for all documents. So there is one instance,
// loaded when first needed, and one open document at a time.
import { readFile } from "node:fs/promises";
import { createRequire } from "node:module";
import { setImmediate as otherWork } from "node:timers/promises";
import { fileURLToPath } from "node:url";
import { PDFiumModule } from "@hyzyla/pdfium";
import { type EmbeddedFiles, readEmbeddedFiles } from "./embedded-files.ts";
import { type DocumentForm, openForm } from "./filled-form.ts";
import { textWithNotes } from "./noted-text.ts";
import { type PageNote, readNotes } from "./page-notes.ts";
import { drawnObjects, hasDrawing, levelLines } from "./page-objects.ts";
import { PageSigns, readLetters } from "./page-signs.ts";
import { isWhole, type Pdfium } from "./pdfium-functions.ts";

export const PDFIUM_WASM_FILENAME = "pdfium.wasm";

export interface PdfPageBitmap {
  page: number;
  width: number;
  height: number;
  /** Four bytes for each pixel, without gaps. */
  bgra: Uint8Array;
}

export interface PageContent {
  /** The page's text, with all that people have added to it or struck out. */
  text: string;
  /** Whether the page shows more than its text says, and more than an earlier page of this document. */
  isPictured: boolean;
}

/** An open document. Pages are counted from 1. */
export interface PdfDocumentView {
  info: { pageCount: number; files: EmbeddedFiles };
  pageText(page: number): Promise<string>;
  pageContent(page: number): Promise<PageContent>;
  renderPage(page: number, longEdgePx: number): Promise<PdfPageBitmap>;
}

const MAX_SCALE = 8;
const BYTES_PER_PIXEL = 4;
const BGRA = 4;
const WHITE = 0xffffffff;
const WITH_ANNOTATIONS = 1;
const FOR_DISPLAY = 0;
/** Reasons by PDFium's own numbers. */
const OPEN_ERRORS: Record<number, string> = {
  3: "the file is damaged",
  4: "it is protected by a password",
  5: "its kind of protection is not supported",
};

let instance: Promise<Pdfium> | undefined;
let lastTask: Promise<void> = Promise.resolve();

export function looksLikePdf(bytes: Uint8Array): boolean {
  return Buffer.from(bytes.subarray(0, 1024)).includes("%PDF-");
}

/**
 * Opens the document for `work` once all earlier tasks have settled, and closes it afterwards. `work` must not wait for
 * another document, which itself waits for `work`.
 */
export function withPdfDocument<T>(
  bytes: Uint8Array,
  work: (document: PdfDocumentView) => Promise<T>,
): Promise<T> {
  const result = lastTask.then(() => runTask(bytes, work));
  lastTask = result.then(
    () => {},
    () => {},
  );
  return result;
}

async function runTask<T>(bytes: Uint8Array, work: (document: PdfDocumentView) => Promise<T>): Promise<T> {
  const pdfium = await loadedPdfium();
  try {
    const document = openDocument(pdfium, bytes);
    try {
      return await work(document.view);
    } finally {
      document.close();
    }
  } catch (error) {
    if (isCrash(error)) instance = undefined;
    throw error;
  }
}

/**
 * Whether the error has stopped PDFium in the middle. Such an instance stays broken, so the next document needs a new
 * one.
 */
function isCrash(error: unknown): boolean {
  if (!(error instanceof Error)) return false;
  return (
    error.name === "RuntimeError" || (error instanceof RangeError && error.message.includes("call stack"))
  );
}

function loadedPdfium(): Promise<Pdfium> {
  instance ??= loadPdfium().catch((error) => {
    instance = undefined;
    throw error;
  });
  return instance;
}

async function loadPdfium(): Promise<Pdfium> {
  const wasmBinary = await readRuntimeFile();
  // With an empty place, the loader takes the bytes at once. Otherwise it would look for a file first.
  const pdfium = await PDFiumModule({ wasmBinary, locateFile: () => "" });
  if (!isWhole(pdfium)) throw new Error("this PDFium lacks some of its functions");
  pdfium._FPDF_InitLibraryWithConfig({});
  return pdfium;
}

async function readRuntimeFile(): Promise<ArrayBuffer> {
  const tried: string[] = [];
  for (const path of runtimeFiles()) {
    try {
      return new Uint8Array(await readFile(path)).buffer;
    } catch (error) {
      tried.push(`${path}: ${error instanceof Error ? error.message : error}`);
    }
  }
  throw new Error(
    `PDF rendering runtime (${PDFIUM_WASM_FILENAME}) was not found. Tried: ${tried.join("; ")}`,
  );
}

/** Places of PDFium's file: beside this module in a build, in the installed package in a checkout. */
function runtimeFiles(): string[] {
  const beside = fileURLToPath(new URL(PDFIUM_WASM_FILENAME, import.meta.url));
  try {
    return [beside, createRequire(import.meta.url).resolve(`@hyzyla/pdfium/${PDFIUM_WASM_FILENAME}`)];
  } catch {
    return [beside];
  }
}

function openDocument(pdfium: Pdfium, bytes: Uint8Array): { view: PdfDocumentView; close(): void } {
  const { malloc, free } = pdfium.wasmExports;
  const copy = malloc(bytes.length);
  if (copy === 0) throw new Error("there is not enough memory for it");
  pdfium.HEAPU8.set(bytes, copy);
  const document = pdfium._FPDF_LoadMemDocument(copy, bytes.length, 0);
  if (document === 0) {
    const reason = OPEN_ERRORS[pdfium._FPDF_GetLastError()] ?? "unknown error";
    free(copy);
    throw new Error(reason);
  }

  const form = openForm(pdfium, document);
  const pageCount = pdfium._FPDF_GetPageCount(document);
  /** Places of drawings on the pages so far. */
  const drawings = new Set<string>();

  /** Reads one page. Other work gets its turn before each, as reading a page takes a while. */
  async function withPage<T>(page: number, read: (handle: number) => T, ifDamaged?: T): Promise<T> {
    if (!Number.isInteger(page) || page < 1 || page > pageCount) {
      throw new RangeError(`Page ${page} is outside 1..${pageCount}.`);
    }
    await otherWork();
    const handle = pdfium._FPDF_LoadPage(document, page - 1);
    if (handle === 0 && ifDamaged !== undefined) return ifDamaged;
    if (handle === 0) throw new Error(`page ${page} is damaged`);
    try {
      return form.withFields(handle, () => read(handle));
    } finally {
      pdfium._FPDF_ClosePage(handle);
    }
  }

  async function pageContent(page: number): Promise<PageContent> {
    // A damaged page gives an empty text, so that the texts of the others aren't lost.
    const ifDamaged = { text: "", isPictured: false };
    let before: OwnContent = { notes: [], ownText: "" };
    const content = await withPage(
      page,
      (handle) => {
        const notes = readNotes(pdfium, handle, form.id);
        if (notes.length === 0) return readContent(pdfium, handle, before, drawings);
        before = {
          notes,
          ownText: withTextPage(pdfium, handle, (textPage) => readLetters(pdfium, textPage).join("")),
        };
        // Notes have a text only as a part of the page, which must be loaded again for that.
        pdfium._FPDFPage_Flatten(handle, FOR_DISPLAY);
        return undefined;
      },
      ifDamaged,
    );
    return content ?? withPage(page, (handle) => readContent(pdfium, handle, before, drawings), ifDamaged);
  }

  return {
    view: {
      info: { pageCount, files: readEmbeddedFiles(pdfium, document) },
      pageContent,
      pageText: async (page) => (await pageContent(page)).text,
      renderPage: (page, longEdgePx) =>
        withPage(page, (handle) => ({ page, ...renderBitmap(pdfium, handle, form, longEdgePx) })),
    },
    close() {
      form.close();
      pdfium._FPDF_CloseDocument(document);
      free(copy);
    },
  };
}

interface OwnContent {
  notes: readonly PageNote[];
  /** The page's text without the notes. */
  ownText: string;
}

function readContent(
  pdfium: Pdfium,
  page: number,
  { notes, ownText }: OwnContent,
  drawings: Set<string>,
): PageContent {
  const objects = drawnObjects(pdfium, page);
  return withTextPage(pdfium, page, (textPage) => {
    const letters = readLetters(pdfium, textPage);
    const text = letters.join("");
    if (notes.length + objects.length === 0) return { text: normaliseText(text), isPictured: false };
    const signs = new PageSigns(pdfium, textPage, letters);
    const ownLength = notes.length > 0 && text.startsWith(ownText) ? ownText.length : text.length;
    const lines = levelLines(pdfium, objects);
    const noted = textWithNotes({ text, ownLength, notes, lines, signs });
    const isPictured = hasDrawing(pdfium, { page, objects, signs }, drawings) || noted !== text;
    return { text: normaliseText(noted), isPictured };
  });
}

function withTextPage<T>(pdfium: Pdfium, page: number, read: (textPage: number) => T): T {
  const textPage = pdfium._FPDFText_LoadPage(page);
  if (textPage === 0) throw new Error("the text of a page could not be read");
  try {
    return read(textPage);
  } finally {
    pdfium._FPDFText_ClosePage(textPage);
  }
}

/** Normalises a text: only line feeds, no blanks before them, and at most one empty line in a row. */
export function normaliseText(text: string): string {
  return (
    text
      .replace(/\r\n?/g, "\n")
      // Match only from the start of a run of blanks. Otherwise a page of nothing but blanks would take minutes.
      .replace(/(?<![ \t\f\v])[ \t\f\v]+\n/g, "\n")
      .replace(/\n{3,}/g, "\n\n")
      .trim()
  );
}

function renderBitmap(
  pdfium: Pdfium,
  page: number,
  form: DocumentForm,
  longEdgePx: number,
): Omit<PdfPageBitmap, "page"> {
  const points = [pdfium._FPDF_GetPageWidth(page), pdfium._FPDF_GetPageHeight(page)] as const;
  const scale = Math.min(longEdgePx / Math.max(...points, 1), MAX_SCALE);
  const [width, height] = [pixels(points[0], scale), pixels(points[1], scale)];
  const bitmap = pdfium._FPDFBitmap_CreateEx(width, height, BGRA, 0, 0);
  if (bitmap === 0) throw new Error("there is not enough memory for a page image");
  try {
    pdfium._FPDFBitmap_FillRect(bitmap, 0, 0, width, height, WHITE);
    pdfium._FPDF_RenderPageBitmap(bitmap, page, 0, 0, width, height, 0, WITH_ANNOTATIONS);
    form.draw(page, bitmap, width, height);
    const start = pdfium._FPDFBitmap_GetBuffer(bitmap);
    return { width, height, bgra: pdfium.HEAPU8.slice(start, start + width * height * BYTES_PER_PIXEL) };
  } finally {
    pdfium._FPDFBitmap_Destroy(bitmap);
  }
}

/** Rounds down, but ignores the rounding error of a fraction. A very thin page keeps one pixel. */
function pixels(points: number, scale: number): number {
  return Math.max(Math.floor(points * scale + 1e-6), 1);
}
