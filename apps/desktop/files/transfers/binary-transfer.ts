// Files on their way between this computer and the servers of remote workspaces. Only the person's own list of
// workspaces says where files may go, never anything that a workspace holds.
import { randomUUID } from "node:crypto";
import { rm } from "node:fs/promises";
import { join } from "node:path";
import { Readable, Transform } from "node:stream";
import { pipeline } from "node:stream/promises";
import { parseUrl } from "@tidewell/base/http-url.ts";
import { ensureDir, writeNewFile } from "@tidewell/base/own-files.ts";
import type { Transport } from "@tidewell/base/transports.ts";
import { withoutTrailingSlashes } from "@tidewell/base/values.ts";
import { readFiniteAnswer } from "./finite-http-fetch.ts";
import { openLandingPlace } from "./landing-place.ts";
import { TransferError } from "./transfer-error.ts";

/** Largest file that a page can hand over. The bridge's script has the same number. */
export const DESKTOP_TRANSFER_MAX_BYTES = 200_000_000;

export interface TransferOptions {
  allowedUrlPrefixes: readonly string[];
  fetcher: Transport;
  signal: AbortSignal;
}

export interface DownloadOptions extends TransferOptions {
  /** The folders in which a file may be put. */
  authorizedRoots: readonly string[];
  /** The folder that holds downloads until they are whole. */
  stagingDir: string;
}

export interface UploadRequest {
  url: string;
  bytes: Uint8Array;
  filename: string;
  size: number;
  contentType?: string;
  /** Further fields of the form. */
  fields?: Record<string, string>;
  headers?: Record<string, string>;
}

export interface DownloadRequest {
  url: string;
  destinationPath: string;
  maxBytes?: number;
  headers?: Record<string, string>;
}

export async function uploadMultipartFromBytes(
  request: UploadRequest,
  { allowedUrlPrefixes, fetcher, signal }: TransferOptions,
): Promise<{ status: number; body: string }> {
  const { url, bytes, filename, size, contentType, fields = {} } = request;
  requireAllowedUrl(url, allowedUrlPrefixes);
  if (!(size > 0)) throw emptyFile("The file's size must be greater than zero.");
  if (size > DESKTOP_TRANSFER_MAX_BYTES) throw tooLarge(DESKTOP_TRANSFER_MAX_BYTES);
  if (bytes.length !== size) {
    throw new TransferError("size-mismatch", `The file has ${bytes.length} bytes; expected ${size} bytes.`);
  }
  const body = new FormData();
  for (const [name, value] of Object.entries(fields)) body.append(name, value);
  body.append("file", new File([new Uint8Array(bytes)], filename, { type: contentType }));
  const headers = new Headers(request.headers);
  // The form brings its own content type, with its boundary.
  headers.delete("content-type");
  const response = await fetcher(url, { method: "POST", headers, body, redirect: "error", signal });
  return { status: response.status, body: await readFiniteAnswer(response) };
}

/** Downloads a file. The file appears at its destination only when it is whole, and only if nothing is there. */
export async function downloadBinaryToPath(
  request: DownloadRequest,
  options: DownloadOptions,
): Promise<{ path: string; bytes: number }> {
  const { allowedUrlPrefixes, authorizedRoots, stagingDir, signal } = options;
  requireAllowedUrl(request.url, allowedUrlPrefixes);
  const place = await openLandingPlace(request.destinationPath, authorizedRoots);
  await ensureDir(stagingDir, 0o700);
  const staged = join(stagingDir, randomUUID());
  try {
    const bytes = await receive(request, options, staged);
    await place.land(staged, signal);
    return { path: place.path, bytes };
  } catch (error) {
    // An abort reaches this place as various errors of the streams: report the abort itself.
    signal.throwIfAborted();
    throw error;
  } finally {
    await rm(staged, { force: true });
  }
}

async function receive(request: DownloadRequest, options: DownloadOptions, path: string): Promise<number> {
  const { url, headers, maxBytes = DESKTOP_TRANSFER_MAX_BYTES } = request;
  const { fetcher, signal } = options;
  const limit = Math.min(maxBytes, DESKTOP_TRANSFER_MAX_BYTES);
  const response = await fetcher(url, { headers, redirect: "error", signal });
  if (!response.ok) {
    await response.body?.cancel();
    throw new TransferError("refused-by-server", `The server answered with status ${response.status}.`);
  }
  let bytes = 0;
  const count = new Transform({
    transform(chunk: Uint8Array, _encoding, next) {
      bytes += chunk.length;
      next(bytes > limit ? tooLarge(limit) : null, chunk);
    },
  });
  const file = await writeNewFile(path);
  const body = response.body ? Readable.fromWeb(response.body) : Readable.from([]);
  await pipeline(body, count, file, { signal });
  if (bytes === 0) throw emptyFile("The file is empty.");
  return bytes;
}

function requireAllowedUrl(text: string, prefixes: readonly string[]): void {
  const url = parseUrl(text);
  if (url && /^https?:$/.test(url.protocol) && prefixes.some((prefix) => isBelow(url, prefix))) return;
  throw new TransferError("unauthorized-url", "The address belongs to no remote workspace of yours.");
}

function isBelow(url: URL, text: string): boolean {
  const prefix = parseUrl(text);
  if (!prefix || prefix.protocol !== url.protocol || prefix.host !== url.host) return false;
  const path = withoutTrailingSlashes(prefix.pathname);
  return url.pathname === path || url.pathname.startsWith(`${path}/`);
}

function emptyFile(message: string): TransferError {
  return new TransferError("zero-byte-file", message);
}

function tooLarge(limit: number): TransferError {
  return new TransferError("file-too-large", `The file exceeds the limit of ${limit} bytes.`);
}
