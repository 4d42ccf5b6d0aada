// Reads the content of single files, as a text for an editor or as bytes.
import { isUtf8 } from "node:buffer";
import { decodeText, type EncodedText, encodeText } from "@tidewell/base/encoded-text.ts";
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

/** Reads a text in the encoding that it has. `path` must come from `resolveClientPath`. */
export async function readInlineText(root: string, path: string): Promise<InlineText> {
  const { bytes, updatedAt } = await readInlineBytes(root, path);
  const content = otherEncoding(bytes)?.text ?? bytes.toString("utf8");
  return { path, content, bytes: bytes.length, updatedAt };
}

/** Encodes a text like the file that it replaces, or in UTF-8 if that encoding lacks one of its letters. */
export async function encodeInlineText(root: string, path: string, text: string): Promise<Buffer> {
  try {
    const former = otherEncoding((await readInlineBytes(root, path)).bytes);
    if (former) return encodeText({ ...former, text });
  } catch {}
  return Buffer.from(text);
}

/** Excel and other programs save texts in older encodings. Returns undefined for UTF-8, and for what is no text. */
function otherEncoding(bytes: Buffer): EncodedText | undefined {
  return isUtf8(bytes) ? undefined : decodeText(bytes);
}

/** Reads the bytes of a text. */
export async function readInlineBytes(
  root: string,
  path: string,
): Promise<{ bytes: Buffer; updatedAt: number }> {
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
