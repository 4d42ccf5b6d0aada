// Sends a file of a workspace as the body of an answer.
import type { FileHandle } from "node:fs/promises";
import { Readable } from "node:stream";
import { DirectResponse } from "../../platform/http/direct-response.ts";
import { contentDisposition } from "./file-types.ts";

const CHUNK_BYTES = 64 * 1024;

export interface DownloadOptions {
  /** Path of the file. Its last part becomes the download's name. */
  path: string;
  contentType?: string;
  disposition: "attachment" | "inline";
}

/** Makes the answer. The open file belongs to it, and is closed with it. */
export async function downloadResponse(file: FileHandle, options: DownloadOptions): Promise<Response> {
  const { path, contentType = "application/octet-stream", disposition } = options;
  const { size } = await file.stat();
  const body = Readable.from(contentOf(file, size), { objectMode: false });
  // Comes even if nobody has begun to read the body.
  body.once("close", () => void file.close().catch(() => {}));
  const name = path.slice(path.lastIndexOf("/") + 1);
  return new DirectResponse(body, {
    headers: {
      "Content-Type": contentType,
      "Content-Length": String(size),
      "Content-Disposition": contentDisposition(disposition, name),
    },
  });
}

/** Reads exactly as many bytes as were announced, though the file may grow meanwhile. */
async function* contentOf(file: FileHandle, size: number): AsyncGenerator<Buffer, undefined> {
  for (let position = 0; position < size; ) {
    const length = Math.min(CHUNK_BYTES, size - position);
    const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(length), 0, length, position);
    // Throwing cuts the connection. Otherwise the client would wait for the rest.
    if (bytesRead === 0) throw new Error("The file became shorter while it was sent");
    yield buffer.subarray(0, bytesRead);
    position += bytesRead;
  }
}
