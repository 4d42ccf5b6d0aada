// One HTTP/1.1 answer to a GET request, out of the pieces in which it arrives.
import { PlainHeaders } from "./plain-headers.ts";

export interface AnswerSink {
  /** Interim answers are not told. */
  onHead(status: number, headers: PlainHeaders): void;
  /** The chunk is the sink's own. */
  onData(chunk: Buffer): void;
  onEnd(): void;
}

type Part = "head" | "body" | "chunk size" | "chunk" | "chunk end" | "trailers" | "nothing";

const MAX_HEAD_BYTES = 64 * 1024;
const NO_BODY_STATUSES = new Set([204, 304]);
const STATUS_LINE = /^HTTP\/1\.([01]) ([1-9]\d\d)(?: |$)/;
const HEADER_NAME = /^[\w!#$%&'*+.^`|~-]+$/;
const NOT_IN_HEADERS = /[^\t\x20-\xff]|\x7f/;
const OUTER_BLANKS = /^[ \t]+|[ \t]+$/g;
const CHUNK_SIZE = /^([\da-f]{1,12})[ \t]*(?:;|$)/i;

export class AnswerReader {
  /** Nothing has arrived yet. */
  untouched = true;
  complete = false;
  /** Whether the connection can carry another answer after this one. */
  keepsAlive = false;
  readonly #sink: AnswerSink;
  #part: Part = "head";
  /** Of the body or chunk; without end when the body lasts as long as the connection. */
  #bytesLeft = 0;
  /** The beginning of a head or line whose end has not arrived. */
  #unfinished: Buffer | undefined;

  constructor(sink: AnswerSink) {
    this.#sink = sink;
  }

  /** Keeps none of the given bytes. Fails when they are no valid answer. */
  push(received: Buffer): void {
    this.untouched = false;
    let bytes = this.#unfinished ? Buffer.concat([this.#unfinished, received]) : received;
    this.#unfinished = undefined;
    while (bytes.length > 0) {
      const taken = this.#take(bytes);
      if (taken === 0) {
        if (bytes.length > MAX_HEAD_BYTES) throw invalidAnswer("its head does not end");
        this.#unfinished = Buffer.from(bytes);
        return;
      }
      bytes = bytes.subarray(taken);
    }
  }

  /** The other side has closed the connection. Fails when something is missing. */
  close(): void {
    if (this.#part !== "body" || this.#bytesLeft !== Infinity) {
      throw Object.assign(new Error("other side closed"), { code: "ECONNRESET" });
    }
    this.#finish();
  }

  /** How many of the bytes are dealt with; 0 when it takes more of them to go on. */
  #take(bytes: Buffer): number {
    switch (this.#part) {
      case "head":
        return this.#takeHead(bytes);
      case "body":
      case "chunk":
        return this.#takeData(bytes);
      case "nothing":
        // Bytes after the answer's end: where the next one begins can't be told, so the connection is given up.
        this.keepsAlive = false;
        return bytes.length;
      default:
        return this.#takeLine(bytes);
    }
  }

  #takeHead(bytes: Buffer): number {
    const end = bytes.indexOf("\r\n\r\n");
    if (end < 0) return 0;
    const [statusLine = "", ...lines] = bytes.toString("latin1", 0, end).split("\r\n");
    const [, minorVersion, statusText] = STATUS_LINE.exec(statusLine) ?? [];
    if (!statusText) throw invalidAnswer("it has no status");
    const status = Number(statusText);
    if (status >= 200) {
      const headers = parseHeaders(lines);
      this.keepsAlive = minorVersion === "1" && !/\bclose\b/i.test(headers.get("connection") ?? "");
      this.#chooseFraming(status, headers);
      this.#sink.onHead(status, headers);
      if (this.#part === "nothing") this.#finish();
    }
    return end + 4;
  }

  #chooseFraming(status: number, headers: PlainHeaders): void {
    const encoding = headers.get("transfer-encoding");
    const length = headers.get("content-length");
    if (NO_BODY_STATUSES.has(status)) {
      this.#part = "nothing";
    } else if (encoding !== null) {
      const isChunked = length === null && /^chunked$/i.test(encoding);
      if (!isChunked) throw invalidAnswer("its length is ambiguous");
      this.#part = "chunk size";
    } else if (length !== null) {
      if (!/^\d{1,15}$/.test(length)) throw invalidAnswer("its length is no number");
      this.#bytesLeft = Number(length);
      this.#part = this.#bytesLeft > 0 ? "body" : "nothing";
    } else {
      this.#bytesLeft = Infinity;
      this.#part = "body";
      this.keepsAlive = false;
    }
  }

  #takeData(bytes: Buffer): number {
    const data = bytes.length > this.#bytesLeft ? bytes.subarray(0, this.#bytesLeft) : bytes;
    this.#bytesLeft -= data.length;
    this.#sink.onData(Buffer.from(data));
    if (this.#bytesLeft === 0) {
      if (this.#part === "chunk") this.#part = "chunk end";
      else this.#finish();
    }
    return data.length;
  }

  #takeLine(bytes: Buffer): number {
    const end = bytes.indexOf("\r\n");
    if (end < 0) return 0;
    const line = bytes.toString("latin1", 0, end);
    if (this.#part === "chunk size") {
      const size = CHUNK_SIZE.exec(line)?.[1];
      if (size === undefined) throw invalidAnswer("a chunk has no size");
      this.#bytesLeft = Number.parseInt(size, 16);
      this.#part = this.#bytesLeft > 0 ? "chunk" : "trailers";
    } else if (this.#part === "chunk end") {
      if (line !== "") throw invalidAnswer("a chunk is longer than it said");
      this.#part = "chunk size";
    } else if (line === "") {
      this.#finish();
    }
    return end + 2;
  }

  #finish(): void {
    this.#part = "nothing";
    this.complete = true;
    this.#sink.onEnd();
  }
}

function parseHeaders(lines: string[]): PlainHeaders {
  const headers = new PlainHeaders();
  for (const line of lines) {
    const colon = line.indexOf(":");
    const name = line.slice(0, colon);
    if (colon < 0 || !HEADER_NAME.test(name)) throw invalidAnswer("a header has no name");
    if (NOT_IN_HEADERS.test(line)) throw invalidAnswer("a header has control characters");
    headers.append(name, fieldValue(line, colon + 1));
  }
  return headers;
}

/** Without the blanks around it. Not by `trim`, which would also take the last byte of some letters. */
function fieldValue(line: string, start: number): string {
  const usual =
    line[start] === " " && line[start + 1] !== " " && line[start + 1] !== "\t" && !/[ \t]$/.test(line);
  return usual ? line.slice(start + 1) : line.slice(start).replace(OUTER_BLANKS, "");
}

function invalidAnswer(reason: string): Error {
  return Object.assign(new Error(`Not a valid HTTP answer: ${reason}`), { code: "EPROTO" });
}
