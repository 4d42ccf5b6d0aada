// Splits one connection's server-sent events into frames, and reports a frame that grows without end.

/** Far longer than any event that the engine sends. Only a stream that has stopped ending its frames reaches it. */
export const ENGINE_SSE_FRAME_MAX_CHARS = 4 * 1024 * 1024;

const DELIMITER = /\n\r?\n/g;

export interface SseFrames {
  /** Frames that the chunk has completed, without their delimiters. */
  frames: string[];
  /** True if the unfinished rest exceeds the limit. The reader must then end the connection. */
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
    // A delimiter may have begun in the last two characters. All before them was searched already.
    const unsearched = this.#lastTwo + text;
    const searchFrom = this.#buffered.length - this.#lastTwo.length;
    this.#buffered += text;
    // Search the new text first. A search in the whole buffer would copy it, for every chunk of a long frame.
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

/** Returns the JSON value in a frame's data lines, or null. */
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
