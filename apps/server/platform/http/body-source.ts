// The body of an incoming message: whole as text, or as the source of a web stream with backpressure.
import type { IncomingMessage } from "node:http";
import type { ReadableStreamDefaultController, UnderlyingSource } from "node:stream/web";

const utf8 = new TextDecoder();

export function readIncomingText(incoming: IncomingMessage): Promise<string> {
  return new Promise((resolve, reject) => {
    const chunks: Uint8Array[] = [];
    incoming.on("data", (chunk) => chunks.push(chunk));
    incoming.once("end", () => resolve(utf8.decode(Buffer.concat(chunks))));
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

  /** Nobody reads on: the rest is taken off the wire, so that the connection can carry the next request. */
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

  /** The stream, for the one step that ends it. */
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

function bodyCutOff(): Error {
  return Object.assign(new Error("aborted"), { code: "ECONNRESET" });
}
