// Makes the names and texts of the files that are stored for an attached PDF. Nothing here touches a file.
import { basename } from "node:path";
import type { DerivedPdf } from "./derived-pdf.ts";

export const MATERIALIZED_DIR = ".opencode/tidewell/inbox/chat-attachments";
/** Folder that contains the bundle of each document, a folder too. */
export const DERIVED_DIR = ".opencode/tidewell/inbox/pdf-pages";
export const TEXT_FILENAME = "text.md";
export const MANIFEST_FILENAME = "manifest.json";
export const MANIFEST_VERSION = 3;

const SUFFIX = ".pdf";
const MAX_NAME_LENGTH = 120;
const PAGE_HEADER = /(?:^|\n)--- page (\d+)(?: \(no text layer\))? ---/g;

/** Returns a name that is harmless on every file system and ends in ".pdf". */
export function safePdfFilename(filename: string): string {
  const name = basename(filename)
    .replace(/[\u0000-\u001f\u007f]/g, "")
    .replace(/[^A-Za-z0-9._ -]+/g, "_")
    .replace(/^\.+/, "")
    .trim()
    .slice(0, MAX_NAME_LENGTH);
  const stem = name
    .replace(/(?<=.)\.[^.]+$/, "")
    .replace(/\.+$/, "")
    .trim();
  return (stem || "attachment").slice(0, MAX_NAME_LENGTH - SUFFIX.length) + SUFFIX;
}

/** Returns names for the attachment's copy. The second one is for the case that another file has the first. */
export function materializedNames(digest: string, safeName: string): string[] {
  return [`${digest.slice(0, 16)}-${safeName}`, `${digest}-${safeName}`];
}

/** Returns the path of the bundle's folder, from the workspace's root. */
export function bundlePath(digest: string, safeName: string): string {
  return `${DERIVED_DIR}/${digest.slice(0, 16)}-${safeName.slice(0, -SUFFIX.length)}`;
}

export function pageFileName(page: number, mime: string): string {
  return `page-${String(page).padStart(3, "0")}.${mime === "image/png" ? "png" : "jpg"}`;
}

/** Makes the text for models. `pageTexts` are the extracted texts from page 1 on. */
export function pageMarkedText(
  document: Pick<DerivedPdf, "filename" | "pageCount" | "sha256">,
  pageTexts: readonly string[],
): string {
  const { filename, pageCount, sha256 } = document;
  const lines = [`# ${filename}`, "", `pages: ${pageCount}`, `sha256: ${sha256}`];
  if (pageTexts.length < pageCount) {
    lines.push(`text_extracted_for_pages: 1-${pageTexts.length} (of ${pageCount})`);
  }
  lines.push("");
  for (const [index, text] of pageTexts.entries()) {
    if (text === "") lines.push(`--- page ${index + 1} (no text layer) ---`, "");
    else lines.push(`--- page ${index + 1} ---`, text, "");
  }
  return `${lines.join("\n").trimEnd()}\n`;
}

/** Finds one page's text in a text with page marks. Returns null if that page was not extracted. */
export function pageTextFrom(text: string, page: number): string | null {
  const headers = [...text.matchAll(PAGE_HEADER)];
  const position = headers.findIndex(([, number]) => Number(number) === page);
  const header = headers[position];
  if (header === undefined) return null;
  return text.slice(header.index + header[0].length, headers[position + 1]?.index).trim();
}

/** Makes the description of a bundle, for people and tools. This program never reads it. */
export function manifestText(derived: DerivedPdf): string {
  const manifest = {
    version: MANIFEST_VERSION,
    sha256: derived.sha256,
    filename: derived.filename,
    pageCount: derived.pageCount,
    textPages: derived.textPages,
    textBudgetExhausted: derived.textBudgetExhausted,
    pagesWithoutText: derived.pagesWithoutText,
    renderedPages: derived.renderedPages,
    renderBudgetExhausted: derived.renderBudgetExhausted,
  };
  return JSON.stringify(manifest, null, 2);
}
