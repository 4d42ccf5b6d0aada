// What an engine prints while it starts, held within bounds however much it is.
import type { Readable } from "node:stream";
import { StringDecoder } from "node:string_decoder";

export const ENGINE_OUTPUT_MAX_CHARS = 64 * 1024;
export const ENGINE_STARTUP_LINE_MAX_CHARS = 8 * 1024;

/** The end of everything printed so far. */
export function appendEngineOutputTail(tail: string, text: string): string {
  if (text.length >= ENGINE_OUTPUT_MAX_CHARS) return text.slice(-ENGINE_OUTPUT_MAX_CHARS);
  return (tail + text).slice(-ENGINE_OUTPUT_MAX_CHARS);
}

export interface EngineStartupLineReader {
  write(chunk: string): void;
  /** No line is delivered after this, not even one of the chunk being written. */
  stop(): void;
}

/** Hands over whole lines without their line feed. A line above the limit is left out as a whole. */
export function createEngineStartupLineReader(onLine: (line: string) => void): EngineStartupLineReader {
  let pending = "";
  let oversized = false;
  let stopped = false;

  const append = (piece: string) => {
    oversized ||= pending.length + piece.length > ENGINE_STARTUP_LINE_MAX_CHARS;
    pending = oversized ? "" : pending + piece;
  };

  return {
    write(chunk) {
      let start = 0;
      while (!stopped) {
        const end = chunk.indexOf("\n", start);
        if (end === -1) return append(chunk.slice(start));
        append(chunk.slice(start, end));
        const line = oversized ? undefined : pending;
        pending = "";
        oversized = false;
        start = end + 1;
        if (line !== undefined) onLine(line);
      }
    },
    stop() {
      stopped = true;
      pending = "";
    },
  };
}

/**
 * The word must stand alone: something has to follow it, or the stream has to end there. Of a port that is taken the
 * first generation says nothing but "ServeError".
 */
const ADDRESS_IN_USE = /(?<!\w)(?:EADDRINUSE|ServeError)(?=\W)/;
const ADDRESS_IN_USE_LAST = /(?<!\w)EADDRINUSE$/;
const OVERLAP_CHARS = 16;

/** One of a process's two output pipes. It is read for the life of the process, which would stop at a full one. */
export class EngineOutput {
  tail = "";
  readonly #stream: Readable | null;
  readonly #decoder = new StringDecoder("utf8");
  readonly #onData = (chunk: Buffer) => this.#add(this.#decoder.write(chunk));
  readonly #onText: (text: string) => void;
  #addressInUse = false;

  constructor(stream: Readable | null, onText: (text: string) => void = () => {}) {
    this.#stream = stream;
    this.#onText = onText;
    stream?.on("data", this.#onData).on("error", () => {});
  }

  namesAddressInUse(): boolean {
    return this.#addressInUse || ADDRESS_IN_USE_LAST.test(this.tail);
  }

  /** Later output is discarded unread. */
  release(): void {
    this.tail = "";
    this.#stream?.off("data", this.#onData).resume();
  }

  #add(text: string): void {
    // The word may be split between chunks, and much later output may push it out of the tail.
    const cut = this.tail.length > OVERLAP_CHARS ? "_" : "";
    this.#addressInUse ||= ADDRESS_IN_USE.test(cut + this.tail.slice(-OVERLAP_CHARS) + text);
    this.tail = appendEngineOutputTail(this.tail, text);
    this.#onText(text);
  }
}
