/*
 * Checks the two text helpers for engine output without a process: the bounded tail and the line
 * reader. `linesOf` feeds chunks in order and stops the reader from inside its own callback.
 */
import { describe, expect, it } from "vitest";
import {
  appendEngineOutputTail,
  createEngineStartupLineReader,
  ENGINE_OUTPUT_MAX_CHARS,
  ENGINE_STARTUP_LINE_MAX_CHARS,
} from "./engine-output.ts";

describe("the tail of an engine's output", () => {
  it("keeps the end and never grows beyond the limit", () => {
    let tail = "first";
    // Feeds 256 × 4096 characters, 16 times the limit, so "first" must drop out.
    for (let chunk = 0; chunk < 256; chunk += 1) tail = appendEngineOutputTail(tail, "x".repeat(4096));
    expect(tail).toBe("x".repeat(ENGINE_OUTPUT_MAX_CHARS));

    // One chunk above the limit replaces the old tail entirely.
    tail = appendEngineOutputTail(tail, `${"y".repeat(4 * ENGINE_OUTPUT_MAX_CHARS)}last`);
    expect(tail).toBe(`${"y".repeat(ENGINE_OUTPUT_MAX_CHARS - 4)}last`);
  });
});

describe("the start-up line reader", () => {
  function linesOf(chunks: string[]): string[] {
    const lines: string[] = [];
    const reader = createEngineStartupLineReader((line) => {
      lines.push(line);
      if (line === "stop") reader.stop();
    });
    for (const chunk of chunks) reader.write(chunk);
    return lines;
  }

  // Exactly the limit still fits; one more character makes the line oversized, and that lasts
  // until its line feed, so "ready" is lost too.
  const long = "x".repeat(ENGINE_STARTUP_LINE_MAX_CHARS);

  it.each<[string, string[], string[]]>([
    ["joins pieces and keeps a carriage return", ["a", "b", "c\r\nd\n\ne"], ["abc\r", "d", ""]],
    ["leaves out an oversized line whole", [long, "x", "ready\nnext\n"], ["next"]],
    ["leaves out an oversized line in one chunk", [`${long}x\nnext\n`], ["next"]],
    ["delivers nothing after a stop", ["one\nstop\ntwo\n", "three\n"], ["one", "stop"]],
  ])("%s", (_name, chunks, lines) => {
    expect(linesOf(chunks)).toEqual(lines);
  });
});
