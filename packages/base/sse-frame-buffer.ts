// Splits one connection's server-sent events into frames and tells when a frame grows without end.

/** Far above any event the engine sends; only a stream that stops ending its frames reaches it. */
export const ENGINE_SSE_FRAME_MAX_CHARS = 4 * 1024 * 1024;

const DELIMITER = /\n\r?\n/g;

export interface SseFrames {
  /** Those that the chunk completed, without their delimiters. */
  frames: string[];
  /** The unfinished rest is over the limit: the reader has to end the connection. */
  overflow: boolean;
}

export class BoundedSseFrameBuffer {
  readonly #maxFrameChars: number;
  readonly #decoder = new TextDecoder();
  #buffered = "";
  #lastTwo = "";

  constructor(maxFrameChars = ENGINE_SSE_FRAME_MAX_CHARS) {
    this.#maxFrameChars = maxFrameChars;
  }

  push(chunk: Uint8Array): SseFrames {
    const text = this.#decoder.decode(chunk, { stream: true });
    // A delimiter may have begun in the last two characters; what lies before them was searched already.
    const unsearched = this.#lastTwo + text;
    const searchFrom = this.#buffered.length - this.#lastTwo.length;
    this.#buffered += text;
    // A search in all that is buffered would copy it together, again with every chunk of a long frame.
    const frames = unsearched.search(DELIMITER) < 0 ? [] : this.#takeFrames(searchFrom);
    this.#lastTwo = (frames.length > 0 ? this.#buffered : unsearched).slice(-2);
    return { frames, overflow: this.#buffered.length > this.#maxFrameChars };
  }

  #takeFrames(searchFrom: number): string[] {
    const frames: string[] = [];
    const text = this.#buffered;
    let start = 0;
    DELIMITER.lastIndex = searchFrom;
    for (let match = DELIMITER.exec(text); match; match = DELIMITER.exec(text)) {
      const end = text[match.index - 1] === "\r" && match.index > start ? match.index - 1 : match.index;
      frames.push(text.slice(start, end));
      start = DELIMITER.lastIndex;
    }
    if (start > 0) this.#buffered = text.slice(start);
    return frames;
  }
}

/** The JSON value that a frame's data lines carry, or null. */
export function parseSsePayload(frame: string): unknown {
  const data = frame
    .split(/\r?\n/)
    .filter((line) => line.startsWith("data:"))
    .map((line) => line.slice("data:".length).trimStart())
    .join("\n");
  try {
    return JSON.parse(data);
  } catch {
    return null;
  }
}
