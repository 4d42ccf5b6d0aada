// The road to configuration files that people and other programs write: JSON with comments.
import { constants } from "node:fs";
import { type FileHandle, open, readFile, stat } from "node:fs/promises";
import { errorCode } from "../base/errors.ts";
import { jsonFileText, writeFileAtomic } from "../base/files.ts";
import { editJsoncPath, parseJsonc } from "./jsonc-text.ts";

export interface BoundedReadOptions {
  maxBytes: number;
  /** Once it has fired, the read fails with the reason it was fired with. */
  signal?: AbortSignal | undefined;
}

/** The text of a regular file within a budget; a pipe, a device or a huge file can neither block nor flood. */
export async function readBoundedRegularTextFile(path: string, options: BoundedReadOptions): Promise<string> {
  const { maxBytes, signal } = options;
  signal?.throwIfAborted();
  // Before opening as well: opening a device may already act on it.
  assertReadable(path, await stat(path), maxBytes);
  signal?.throwIfAborted();
  // The path may have become a pipe since: this way opening it does not wait for a writer.
  const file = await open(path, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
  try {
    const info = await file.stat();
    assertReadable(path, info, maxBytes);
    const bytes = await readUpTo(file, info.size, maxBytes, signal);
    if (bytes.length > maxBytes) throw tooLarge(path, maxBytes);
    return bytes.toString("utf8");
  } finally {
    await file.close();
  }
}

function assertReadable(path: string, info: { isFile(): boolean; size: number }, maxBytes: number): void {
  if (!info.isFile()) throw codedError("NOT_REGULAR_FILE", `${path} is not a regular file`);
  if (info.size > maxBytes) throw tooLarge(path, maxBytes);
}

/** Reads to the end, but stops at the first byte above the budget: the file may be growing. */
async function readUpTo(
  file: FileHandle,
  size: number,
  maxBytes: number,
  signal: AbortSignal | undefined,
): Promise<Buffer> {
  const pieces: Buffer[] = [];
  let total = 0;
  while (total <= maxBytes) {
    signal?.throwIfAborted();
    const room = Math.min(maxBytes + 1 - total, Math.max(size + 1 - total, 64 * 1024));
    const { bytesRead, buffer } = await file.read(Buffer.allocUnsafe(room), 0, room, null);
    if (bytesRead === 0) break;
    pieces.push(buffer.subarray(0, bytesRead));
    total += bytesRead;
  }
  signal?.throwIfAborted();
  return Buffer.concat(pieces);
}

function tooLarge(path: string, maxBytes: number): Error {
  return codedError("FILE_TOO_LARGE", `${path} holds more than ${maxBytes} bytes`);
}

function codedError(code: string, message: string): Error {
  return Object.assign(new Error(message), { code });
}

export interface JsoncReadOptions {
  /** Report a text that does not parse in the result instead of failing. */
  allowInvalid?: boolean;
  /** Read within the limits of `readBoundedRegularTextFile`. */
  regularFileOnly?: boolean;
  maxBytes?: number;
  signal?: AbortSignal;
}

export interface JsoncFile {
  /** Any JSON value; the fallback when the file is missing or not valid. */
  data: unknown;
  raw: string;
  invalid: boolean;
  missing: boolean;
}

export async function readJsoncFile(
  path: string,
  fallback: unknown,
  options: JsoncReadOptions = {},
): Promise<JsoncFile> {
  const raw = await readText(path, options);
  if (raw === undefined) return { data: fallback, raw: "", invalid: false, missing: true };
  const { root, value } = parseJsonc(raw);
  if (root) return { data: value, raw, invalid: false, missing: false };
  if (!options.allowInvalid) throw new Error(`${path} is not valid JSON with comments`);
  return { data: fallback, raw, invalid: true, missing: false };
}

async function readText(path: string, options: JsoncReadOptions): Promise<string | undefined> {
  const { regularFileOnly, maxBytes = Number.MAX_SAFE_INTEGER, signal } = options;
  try {
    if (regularFileOnly || options.maxBytes !== undefined) {
      return await readBoundedRegularTextFile(path, { maxBytes, signal });
    }
    signal?.throwIfAborted();
    return await readFile(path, "utf8");
  } catch (error) {
    signal?.throwIfAborted();
    if (errorCode(error) === "ENOENT") return undefined;
    throw error;
  }
}

/** Replaces the whole file; comments in it are lost. */
export async function writeJsoncFile(path: string, value: unknown): Promise<void> {
  await writeFileAtomic(path, jsonFileText(value));
}

/** Sets or, without a value, removes one member; the rest of the file stays as it is, comments included. */
export async function updateJsoncPath(
  path: string,
  keyPath: readonly string[],
  value?: unknown,
): Promise<void> {
  const before = await readText(path, {});
  if (before === undefined && value === undefined) return;
  await writeEditedText(path, before, editJsoncPath(before ?? "{}\n", keyPath, value));
}

/**
 * Writes an edited text in place of the one it was made from (nothing for a file that did not exist).
 * Refuses when the file's bytes are not that text: it was changed meanwhile, or is not UTF-8, and writing
 * would lose what the edit never saw.
 */
export async function writeEditedText(
  path: string,
  before: string | undefined,
  after: string,
): Promise<void> {
  if (after === before) return;
  const current = await readFile(path).catch((error: unknown) => {
    if (errorCode(error) === "ENOENT") return undefined;
    throw error;
  });
  const same = before === undefined ? current === undefined : current?.equals(Buffer.from(before));
  if (!same) throw new Error(`${path} was changed meanwhile or is not UTF-8 text`);
  await writeFileAtomic(path, after);
}
