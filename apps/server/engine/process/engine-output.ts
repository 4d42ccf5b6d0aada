// What an engine prints while it starts, held within bounds however much it is.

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
