// Reads what people have added to a page with a viewer: filled-in fields, typed words, marks, comments, signatures.
import { type Box, type Pdfium, readBox, readUtf16, withMemory } from "./pdfium-functions.ts";

export type NoteKind =
  "field" | "tick" | "typed" | "comment" | "drawing" | "highlighted" | "underlined" | "struck out";

export interface PageNote {
  kind: NoteKind;
  place: Box;
  /** Words that the mark is on. Empty for other notes. */
  marked: readonly Box[];
  /** What its author has written, or the value of a field. */
  words: string;
  author: string;
}

/** Kinds by PDFium's numbers. Links, and the windows of comments, add nothing to a page. */
const KINDS: Record<number, NoteKind> = {
  1: "comment",
  3: "typed",
  4: "drawing",
  5: "drawing",
  6: "drawing",
  7: "drawing",
  8: "drawing",
  9: "highlighted",
  10: "underlined",
  11: "underlined",
  12: "struck out",
  13: "drawing",
  14: "comment",
  15: "drawing",
  17: "comment",
  24: "typed",
};
const FIELD = 20;
const [PUSH_BUTTON, CHECKBOX, RADIO_BUTTON] = [1, 2, 3];
/** Flags of notes that nobody sees: hidden ones, and those for printing only. */
const UNSEEN = 2 | 32;

/** Limits for a page. */
const MAX_NOTES = 5000;
const MAX_WORDS = 4000;

/** `form` is PDFium's number of the document's form, or 0. */
export function readNotes(pdfium: Pdfium, page: number, form: number): PageNote[] {
  const count = Math.min(pdfium._FPDFPage_GetAnnotCount(page), MAX_NOTES);
  return Array.from({ length: count }, (_, index) => {
    const annotation = pdfium._FPDFPage_GetAnnot(page, index);
    if (annotation === 0) return [];
    try {
      return readNote(pdfium, annotation, form) ?? [];
    } finally {
      pdfium._FPDFPage_CloseAnnot(annotation);
    }
  }).flat();
}

function readNote(pdfium: Pdfium, annotation: number, form: number): PageNote | undefined {
  const kind = kindOf(pdfium, annotation, form);
  const place = readBox(pdfium, 2, (to) => pdfium._FPDFAnnot_GetRect(annotation, to));
  if (!kind || !place || pdfium._FPDFAnnot_GetFlags(annotation) & UNSEEN) return undefined;
  const read = (key: string) => readEntry(pdfium, annotation, key);
  const words =
    kind === "field"
      ? readUtf16(pdfium, (to, length) => pdfium._FPDFAnnot_GetFormFieldValue(form, annotation, to, length))
      : read("Contents");
  // Each run of marked words has four corners, in an order that differs between programs.
  const runs = Math.min(pdfium._FPDFAnnot_CountAttachmentPoints(annotation), MAX_NOTES);
  const marked = Array.from({ length: runs }, (_, index) =>
    readBox(pdfium, 4, (to) => pdfium._FPDFAnnot_GetAttachmentPoints(annotation, index, to)),
  ).filter((box) => box !== undefined);
  return {
    kind,
    place,
    marked,
    words: words.trim().slice(0, MAX_WORDS),
    author: read("T").replace(/[,\s]+$/, ""),
  };
}

function kindOf(pdfium: Pdfium, annotation: number, form: number): NoteKind | undefined {
  const subtype = pdfium._FPDFAnnot_GetSubtype(annotation);
  if (subtype !== FIELD) return KINDS[subtype];
  const type = form === 0 ? 0 : pdfium._FPDFAnnot_GetFormFieldType(form, annotation);
  if (type === PUSH_BUTTON) return undefined;
  if (type !== CHECKBOX && type !== RADIO_BUTTON) return "field";
  return pdfium._FPDFAnnot_IsChecked(form, annotation) ? "tick" : undefined;
}

function readEntry(pdfium: Pdfium, annotation: number, key: string): string {
  const name = Buffer.from(`${key}\0`);
  const read = (address: number) => {
    pdfium.HEAPU8.set(name, address);
    return readUtf16(pdfium, (to, length) =>
      pdfium._FPDFAnnot_GetStringValue(annotation, address, to, length),
    );
  };
  return withMemory(pdfium, name.length, read) ?? "";
}
