// Replaces PDFs in stored conversations by links with a digest. With whole files in it, a conversation would be slow
// with each question and each look at its messages.
import { basename, resolve } from "node:path";
import { pathToFileURL } from "node:url";
import { asText, type JsonRecord } from "@tidewell/base/values.ts";
import { readUnchanged, sha256 } from "@tidewell/pdf-attachments";
import { announcedPath } from "../../engine/calls/attached-files.ts";
import { READ_ALREADY, toolAnswer } from "../message-parts.ts";
import type { PdfShelf } from "./attached-pdf.ts";

export type Origin = "user" | "tool";

/** A PDF's file part, and where it comes from. */
export interface FoundPdf {
  file: JsonRecord;
  name: string;
  origin: Origin;
}

const DATA_URL = "data:application/pdf;base64,";
const LINK = /^file:[^#]*#sha256=([0-9a-f]{64})$/;

export const isPdf = (part: JsonRecord): boolean => isWholePdf(part) || digestIn(part) !== undefined;
export const isWholePdf = ({ type, url }: JsonRecord): boolean =>
  type === "file" && asText(url).startsWith(DATA_URL);

export function pdfsOf(part: JsonRecord): FoundPdf[] {
  const answer = toolAnswer(part);
  return (answer?.files ?? [part]).filter(isPdf).map((file) => ({
    file,
    name: asText(file.filename) || basename(asText(answer?.args.filePath)) || "attachment.pdf",
    origin: answer ? "tool" : "user",
  }));
}

export function bytesIn({ url }: JsonRecord): Buffer {
  return Buffer.from(asText(url).slice(DATA_URL.length), "base64");
}

/** Returns the digest in a link, or undefined if the part is no link to a PDF. */
export function digestIn({ type, url }: JsonRecord): string | undefined {
  return type === "file" ? LINK.exec(asText(url))?.[1] : undefined;
}

export function linkTo(file: JsonRecord, path: string, digest: string): JsonRecord {
  return { ...file, mime: READ_ALREADY, url: `${pathToFileURL(path).href}#sha256=${digest}` };
}

/**
 * Replaces a whole PDF in a message by a link, and keeps a copy. The link leads to the file's own place if the engine
 * has named that in the part `before`, else to the copy. If there is neither, as with a full disk, the PDF stays as it
 * is.
 */
export async function linkAttached(
  file: JsonRecord,
  before: JsonRecord | undefined,
  shelf: Pick<PdfShelf, "copy">,
): Promise<JsonRecord> {
  const bytes = bytesIn(file);
  const digest = sha256(bytes);
  const copy = await shelf
    .copy(asText(file.filename), digest, bytes, asText(file.sessionID))
    .catch(() => undefined);
  const path = announcedPath(before) ?? copy;
  const isThere = path && (copy || (await readUnchanged(path, digest)));
  return isThere ? linkTo(file, path, digest) : file;
}

/** Returns the path of the file that a tool has read, or undefined if the tool's arguments don't tell. */
export function readPath({ filePath }: JsonRecord, folder: string): string | undefined {
  return asText(filePath) ? resolve(folder, asText(filePath)) : undefined;
}
