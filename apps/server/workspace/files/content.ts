// Reads the content of single files, as a text for an editor or as bytes.
import { isUtf8 } from "node:buffer";
import { ApiError } from "@tidewell/base/errors.ts";
import { readUpTo } from "@tidewell/base/read-file.ts";
import { isSupportedWorkspaceTextFilePath } from "./file-types.ts";
import { invalidPath, resolveSafeChildPath } from "./paths.ts";
import { openWithin } from "./real-place.ts";

const FILE_SESSION_MAX_FILE_BYTES = 5_000_000;

export interface InlineText {
  path: string;
  content: string;
  bytes: number;
  updatedAt: number;
}

/** Reads a text. `path` must come from `resolveClientPath`. */
export async function readInlineText(root: string, path: string): Promise<InlineText> {
  const { bytes, updatedAt } = await readInlineBytes(root, path);
  return { path, content: bytes.toString("utf8"), bytes: bytes.length, updatedAt };
}

/**
 * Refuses a text in which "�" stands for letters that could not be read. Excel, for one, saves tables in another
 * encoding than UTF-8, and their letters would be lost.
 */
export async function requireWholeLetters(root: string, path: string, text: string): Promise<void> {
  if (!text.includes("\ufffd")) return;
  const current = await readInlineBytes(root, path).catch(() => undefined);
  if (!current || isUtf8(current.bytes)) return;
  throw new ApiError(
    422,
    "not_utf8",
    "The file isn't in UTF-8, and the letters shown as \ufffd would be lost",
  );
}

async function readInlineBytes(root: string, path: string): Promise<{ bytes: Buffer; updatedAt: number }> {
  if (!isSupportedWorkspaceTextFilePath(path)) {
    throw invalidPath("Only supported text artifact files can be read inline");
  }
  const file = await openWithin(root, resolveSafeChildPath(root, path));
  if (!file) throw fileNotFound();
  try {
    // Read the time before the content: a change during the reading must be noticed later.
    const { size, mtimeMs } = await file.stat();
    requireInlineSize(size);
    const bytes = await readUpTo(file, size, FILE_SESSION_MAX_FILE_BYTES);
    requireInlineSize(bytes.length);
    return { bytes, updatedAt: mtimeMs };
  } finally {
    await file.close();
  }
}

export function requireInlineSize(size: number): void {
  const maxBytes = FILE_SESSION_MAX_FILE_BYTES;
  if (size > maxBytes)
    throw new ApiError(413, "file_too_large", "File exceeds size limit", { maxBytes, size });
}

/** Decodes the plain or the URL's alphabet, with or without padding. */
export function decodeBase64(text: string): Buffer {
  const digits = text.replace(/[\t\n\f\r ]+/g, "");
  const padding = digits.endsWith("==") ? 2 : digits.endsWith("=") ? 1 : 0;
  const length = digits.length - padding;
  const isComplete = padding > 0 ? digits.length % 4 === 0 : length % 4 !== 1;
  if (!isComplete || /[^\w+/-]/.test(digits.slice(0, length))) {
    throw new ApiError(400, "invalid_payload", "dataBase64 is invalid");
  }
  return Buffer.from(digits, "base64");
}

export function fileNotFound(): ApiError {
  return new ApiError(404, "file_not_found", "File not found");
}
