/*
 * Checks the encoder by unpacking its output again, with node:zlib for the chunks of a PNG and
 * jpeg-js for a JPEG. The bitmap's content steers the choice of format: one flat colour, noise in
 * the red channel, or random black and white. The random numbers start from the same seed for each
 * bitmap, so sizes and formats repeat.
 */
import { crc32, inflateSync } from "node:zlib";
import { decode } from "jpeg-js";
import { expect, test } from "vitest";
import { encodeBitmap } from "./page-image.ts";

/** Makes a square bitmap. `colour` gets random numbers from 0 to 255, which are the same each time. */
function bitmap(edge: number, colour: (random: number) => [blue: number, green: number, red: number]) {
  const bgra = new Uint8Array(edge * edge * 4);
  let random = 1;
  for (let at = 0; at < bgra.length; at += 4) {
    random = (random * 48271) % 2147483647;
    bgra.set([...colour(random % 256), 0], at);
  }
  return { page: 1, width: edge, height: edge, bgra };
}

test("a PNG holds each pixel's colour and sound checksums", async () => {
  const { mime, bytes } = await encodeBitmap(bitmap(2, () => [1, 2, 3]));
  expect(mime).toBe("image/png");

  const png = Buffer.from(bytes);
  const chunks = new Map<string, Buffer>();
  for (let at = 8; at < png.length; ) {
    // A chunk is 4 bytes of length, 4 of type, the data, then the checksum, which starts at `end`.
    const end = at + 8 + png.readUInt32BE(at);
    expect(png.readUInt32BE(end)).toBe(crc32(png.subarray(at + 4, end)));
    chunks.set(png.toString("latin1", at + 4, at + 8), png.subarray(at + 8, end));
    at = end + 4;
  }
  expect([...chunks.keys()]).toEqual(["IHDR", "IDAT", "IEND"]);
  // Each line is a filter byte of 0 and two pixels, with blue 1, green 2, red 3 turned round.
  expect([...inflateSync(chunks.get("IDAT") ?? "")]).toEqual([0, 3, 2, 1, 3, 2, 1, 0, 3, 2, 1, 3, 2, 1]);
});

test("a grainy photograph becomes a JPEG of the same colours", async () => {
  const { mime, bytes } = await encodeBitmap(bitmap(800, (random) => [20, 100, 200 + (random % 32)]));
  expect(mime).toBe("image/jpeg");
  const [red = 0, green = 0, blue = 0] = decode(bytes).data;
  expect(red).toBeGreaterThan(180);
  expect(Math.abs(green - 100)).toBeLessThan(25);
  expect(blue).toBeLessThan(60);
});

test("a large image in black and white stays a PNG, since a JPEG would be larger", async () => {
  const image = await encodeBitmap(bitmap(1568, (random) => (random < 128 ? [0, 0, 0] : [255, 255, 255])));
  expect(image.mime).toBe("image/png");
  // One random bit for each of 1568 × 1568 pixels makes 307,328 bytes, just above this bound of
  // 307,200.
  expect(image.bytes.length).toBeGreaterThan(300 * 1024);
});
