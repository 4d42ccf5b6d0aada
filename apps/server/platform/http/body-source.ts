// Reads the body of an incoming message: as a whole, up to a limit, or as the source of a web stream with backpressure.
import type { IncomingMessage } from "node:http";
import type { ReadableStreamDefaultController, UnderlyingSource } from "node:stream/web";
import { ApiError } from "@tidewell/base/errors.ts";

/** Bodies up to this size are joined from their chunks. Most consist of a single one. */
const SMALL_BYTES = 64 * 1024;

export function readIncoming(incoming: IncomingMessage, maxBytes: number): Promise<Buffer> {
  return new Promise((resolve, reject) => {
    let chunks: Uint8Array[] = [];
    let size = 0;
    // For a large body, reserve its announced length at once. Joining the chunks at the end would take that much memory
    // once more.
    const length = Number(incoming.headers["content-length"]);
    const whole = length > SMALL_BYTES && length <= maxBytes ? Buffer.allocUnsafeSlow(length) : undefined;
    const onData = (chunk: Uint8Array) => {
      whole?.set(chunk, size);
      size += chunk.length;
      if (whole) return;
      if (size <= maxBytes) return void chunks.push(chunk);
      chunks = [];
      // Read and drop the rest, so that the client gets to read its answer.
      incoming.off("data", onData);
      incoming.resume();
      reject(bodyTooLarge(maxBytes));
    };
    incoming.on("data", onData);
    incoming.once("end", () => resolve(whole ?? Buffer.concat(chunks)));
    incoming.on("error", reject);
    incoming.once("close", () => reject(bodyCutOff()));
    if (incoming.destroyed) reject(bodyCutOff());
  });
}

export class BodySource implements UnderlyingSource<Uint8Array> {
  readonly #incoming: IncomingMessage;
  #stream: ReadableStreamDefaultController<Uint8Array> | undefined;

  constructor(incoming: IncomingMessage) {
    this.#incoming = incoming;
  }

  start(stream: ReadableStreamDefaultController<Uint8Array>): void {
    this.#stream = stream;
    const incoming = this.#incoming;
    incoming.on("data", this.#onData);
    incoming.once("end", () => this.#release()?.close());
    incoming.on("error", (error) => this.#release()?.error(error));
    incoming.once("close", () => this.#release()?.error(bodyCutOff()));
    if (incoming.destroyed) this.#release()?.error(bodyCutOff());
  }

  pull(): void {
    this.#incoming.resume();
  }

  cancel(): void {
    this.#release();
    this.#dropRest();
  }

  /**
   * Ends the stream if nobody has read it to its end. The rest is read and dropped, so that the connection can carry
   * the next request.
   */
  discard(): void {
    const stream = this.#release();
    if (!stream) return;
    stream.error(new DOMException("The request was answered before its body was read", "AbortError"));
    this.#dropRest();
  }

  readonly #onData = (chunk: Uint8Array) => {
    if (!this.#stream) return;
    this.#stream.enqueue(chunk);
    if ((this.#stream.desiredSize ?? 0) <= 0) this.#incoming.pause();
  };

  /** Returns the stream's controller and forgets it. The caller must end the stream. */
  #release(): ReadableStreamDefaultController<Uint8Array> | undefined {
    const stream = this.#stream;
    this.#stream = undefined;
    return stream;
  }

  #dropRest(): void {
    this.#incoming.off("data", this.#onData);
    this.#incoming.resume();
  }
}

export function bodyTooLarge(maxBytes: number): ApiError {
  return new ApiError(413, "request_too_large", "Request body is too large", { maxBytes });
}

function bodyCutOff(): Error {
  return Object.assign(new Error("aborted"), { code: "ECONNRESET" });
}
