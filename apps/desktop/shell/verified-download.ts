// Downloads a large file, and keeps it only if it is the one that its publisher has announced.
import { createHash } from "node:crypto";
import { open, rm } from "node:fs/promises";

export interface VerifiedDownload {
  url: string;
  /** Digest of the whole file, in base64. */
  sha512: string;
  /** Path of the file. An existing file is overwritten; after a failure the file is removed. */
  path: string;
  mode?: number;
  fetch: (url: string, init: { signal: AbortSignal }) => Promise<Response>;
  maxBytes?: number;
  /** Ends the download when no byte has come for so long. */
  stallMs?: number;
  onBytes?: (count: number) => void;
  /** Makes the error for an answer that is no success. */
  refuse?: (status: number) => Error;
  mismatch?: () => Error;
}

export const MAX_INSTALLER_BYTES = 1024 * 1024 * 1024;
const STALL_MS = 60_000;

export async function downloadVerified(options: VerifiedDownload): Promise<void> {
  const { url, sha512, path, mode = 0o600, maxBytes = MAX_INSTALLER_BYTES, stallMs = STALL_MS } = options;
  const stalled = new AbortController();
  const giveUp = () => stalled.abort(new Error("The download has stalled. Try again."));
  const timer = setTimeout(giveUp, stallMs);
  try {
    const response = await options.fetch(url, { signal: stalled.signal });
    if (!response.ok || !response.body) {
      response.body?.cancel().catch(() => {});
      throw options.refuse?.(response.status) ?? new Error(`The download was refused (${response.status}).`);
    }
    await rm(path, { force: true });
    const file = await open(path, "wx", mode);
    try {
      const hash = createHash("sha512");
      let size = 0;
      for await (const chunk of response.body) {
        size += chunk.length;
        // Throwing here ends the download.
        if (size > maxBytes) throw new Error(`The download is longer than ${maxBytes} bytes.`);
        timer.refresh();
        hash.update(chunk);
        await file.writeFile(chunk);
        options.onBytes?.(chunk.length);
      }
      if (hash.digest("base64") !== sha512) {
        throw options.mismatch?.() ?? new Error("The download is not what its publisher has announced.");
      }
      // The file may be renamed over a good one. Unless it is on the disk first, a power failure could leave it empty.
      await file.sync();
    } finally {
      await file.close();
    }
  } catch (error) {
    await rm(path, { force: true }).catch(() => {});
    throw error;
  } finally {
    clearTimeout(timer);
  }
}
