// Reads the content of single files, as a text for an editor or as bytes.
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
    return { path, content: bytes.toString("utf8"), bytes: bytes.length, updatedAt: mtimeMs };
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
