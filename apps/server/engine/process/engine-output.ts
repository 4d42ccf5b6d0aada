// Reads what an engine prints while it starts, within limits however much that is.
import type { Readable } from "node:stream";
import { StringDecoder } from "node:string_decoder";

export const ENGINE_OUTPUT_MAX_CHARS = 64 * 1024;
export const ENGINE_STARTUP_LINE_MAX_CHARS = 8 * 1024;

/** Appends text, and returns the end of everything printed so far. */
export function appendEngineOutputTail(tail: string, text: string): string {
  if (text.length >= ENGINE_OUTPUT_MAX_CHARS) return text.slice(-ENGINE_OUTPUT_MAX_CHARS);
  return (tail + text).slice(-ENGINE_OUTPUT_MAX_CHARS);
}

export interface EngineStartupLineReader {
  write(chunk: string): void;
  /** Stops the reader at once: even lines of the current chunk are no longer delivered. */
  stop(): void;
}

/** Calls `onLine` with each line, without its line feed. Lines above the limit are left out. */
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
 * Finds a message about a port that is taken. The word must stand alone, so another character must follow it, or the
 * stream must end. The engine's first generation only prints "ServeError".
 */
const ADDRESS_IN_USE = /(?<!\w)(?:EADDRINUSE|ServeError)(?=\W)/;
const ADDRESS_IN_USE_LAST = /(?<!\w)EADDRINUSE$/;
const OVERLAP_CHARS = 16;

/**
 * Reads one of a process's two output pipes. It goes on reading as long as the process lives, which would stop at a
 * full pipe.
 */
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

  /** Forgets the text, and discards later output unread. */
  release(): void {
    this.tail = "";
    this.#stream?.off("data", this.#onData).resume();
  }

  #add(text: string): void {
    // Look at the end of the earlier text, too: the word may be split between chunks. Remember the finding, as later
    // output may push the word out of the tail.
    const cut = this.tail.length > OVERLAP_CHARS ? "_" : "";
    this.#addressInUse ||= ADDRESS_IN_USE.test(cut + this.tail.slice(-OVERLAP_CHARS) + text);
    this.tail = appendEngineOutputTail(this.tail, text);
    this.#onText(text);
  }
}
