// Reads files that anybody may have put there. A pipe or a device never blocks, and a huge file never fills the memory.
import { constants } from "node:fs";
import { type FileHandle, open, realpath, stat } from "node:fs/promises";
import { liesWithin } from "./contain.ts";
import { ApiError, errorCode } from "./errors.ts";

export interface RegularFileOptions {
  /** Folder that must contain the real file, wherever links lead. */
  within?: string;
}

export interface BoundedReadOptions extends RegularFileOptions {
  maxBytes: number;
  /** Ends the read, which then throws the signal's reason. */
  signal?: AbortSignal;
}

/** Returns the text of a regular file up to a limit, decoded as UTF-8. */
export async function readBoundedRegularTextFile(path: string, options: BoundedReadOptions): Promise<string> {
  return (await readBoundedRegularFile(path, options)).toString("utf8");
}

export async function readBoundedRegularFile(path: string, options: BoundedReadOptions): Promise<Buffer> {
  const { maxBytes, signal } = options;
  signal?.throwIfAborted();
  const file = await openRegularFile(path, options);
  try {
    const { size } = await file.stat();
    const bytes = size > maxBytes ? undefined : await readUpTo(file, size, maxBytes, signal);
    if (bytes && bytes.length <= maxBytes) return bytes;
    throw fileTooLarge(path, maxBytes);
  } finally {
    await file.close();
  }
}

/** Returns the last bytes of a regular file, up to the limit, or none if there is no file. */
export async function readFileEnd(
  path: string,
  { maxBytes, within }: Omit<BoundedReadOptions, "signal">,
): Promise<Buffer> {
  const file = await openRegularFile(path, { within }).catch(ifMissing);
  if (!file) return Buffer.alloc(0);
  try {
    const { size } = await file.stat();
    const length = Math.min(size, maxBytes);
    const { buffer, bytesRead } = await file.read(Buffer.alloc(length), 0, length, size - length);
    return buffer.subarray(0, bytesRead);
  } finally {
    await file.close();
  }
}

/** Opens a regular file for reading. The caller must close it. Anything else is refused without waiting. */
export async function openRegularFile(path: string, options: RegularFileOptions = {}): Promise<FileHandle> {
  const { within } = options;
  const place = within === undefined ? path : await placeWithin(within, path);
  // Check before opening, too, as opening a device may already have an effect.
  if (!(await stat(place)).isFile()) throw notRegularFile(path);
  // The path may have become a pipe meanwhile. With O_NONBLOCK, opening a pipe doesn't wait for a writer.
  const file = await open(place, constants.O_RDONLY | (constants.O_NONBLOCK ?? 0));
  try {
    if (!(await file.stat()).isFile()) throw notRegularFile(path);
    // A link may have taken the place of a folder on the way.
    if (within !== undefined && (await realpath(place)) !== place) throw escapes(path);
    return file;
  } catch (error) {
    await file.close();
    throw error;
  }
}

/** Codes of a missing file. ELOOP stands for links that lead to each other. */
const MISSING = new Set(["ENOENT", "ENOTDIR", "ELOOP"]);

/**
 * Handles the error of a file operation. Returns undefined if the file doesn't exist, and throws all other errors
 * again.
 */
export function ifMissing(error: unknown): undefined {
  if (!MISSING.has(errorCode(error) ?? "")) throw error;
}

async function placeWithin(folder: string, path: string): Promise<string> {
  const [root, place] = await Promise.all([realpath(folder), realpath(path)]);
  if (!liesWithin(root, place)) throw escapes(path);
  return place;
}

/** Reads to the end, but stops at the first byte above the limit, as the file may be growing. */
export async function readUpTo(
  file: FileHandle,
  size: number,
  maxBytes: number,
  signal?: AbortSignal,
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

export function notRegularFile(path: string): ApiError {
  return new ApiError(422, "NOT_REGULAR_FILE", `${path} is not a regular file`);
}

export function fileTooLarge(path: string, maxBytes: number): ApiError {
  return new ApiError(422, "FILE_TOO_LARGE", `${path} holds more than ${maxBytes} bytes`);
}

function escapes(path: string): ApiError {
  return new ApiError(400, "path_escape", `${path} leads out of its folder`);
}
