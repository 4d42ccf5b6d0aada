/*
 * Feeds encoded text to the buffer in chunks and compares the frames that come out, with different
 * line ends, cuts and limits. Each buffer keeps its unfinished rest between pushes, so the order
 * of the calls matters.
 */
import { expect, test } from "vitest";
import { BoundedSseFrameBuffer } from "./sse-frame-buffer.ts";

const bytes = (text: string) => new TextEncoder().encode(text);

test("frames are put together across chunks, whatever their line ends", () => {
  const buffer = new BoundedSseFrameBuffer(64);
  const push = (text: string) => buffer.push(bytes(text));
  expect(push("data: one\n\ndata: ")).toEqual({ frames: ["data: one"], overflow: false });
  expect(push("two\r\n\r\ndata: three").frames).toEqual(["data: two"]);
  expect(push("\n\n").frames).toEqual(["data: three"]);
  // Two "\r" in a row end no frame, so "d" and "e" stay together. The four line feeds are two
  // delimiters, with an empty frame between them.
  expect(push("a\r\nb\n\r\nc\r\n\nd\r\re\n\n\n\n").frames).toEqual(["a\r\nb", "c", "d\r\re", ""]);
});

test("any cut gives the same frames, also through a character or a delimiter", () => {
  const stream = bytes("\uFEFFdata: käse\r\n\r\n: note\r\ndata: €\n\r\n\n\ndata: 🧀\r\n\n");
  const expected = ["data: käse", ": note\r\ndata: €", "", "data: 🧀"];
  // Size 1 cuts through each character of several bytes, and the last size passes the stream
  // whole.
  for (let size = 1; size <= stream.length; size++) {
    const buffer = new BoundedSseFrameBuffer();
    const frames: string[] = [];
    for (let at = 0; at < stream.length; at += size) {
      frames.push(...buffer.push(stream.subarray(at, at + size)).frames);
    }
    expect(frames).toEqual(expected);
  }
});

test("only an unfinished rest over the limit overflows", () => {
  // The finished frame has 16 characters and may exceed the limit of 8. The rest may have exactly
  // 8, and the ninth overflows.
  const buffer = new BoundedSseFrameBuffer(8);
  expect(buffer.push(bytes("data: a long one\n\n12345678"))).toEqual({
    frames: ["data: a long one"],
    overflow: false,
  });
  expect(buffer.push(bytes("9")).overflow).toBe(true);
});
