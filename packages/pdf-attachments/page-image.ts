// Encodes a rendered page. Text stays sharp as PNG; photographs and scans become JPEG.
import { promisify } from "node:util";
import { deflate } from "node:zlib";
import { encode as encodeJpeg } from "jpeg-js";
import type { PageImageType } from "./derived-pdf.ts";
import { JPEG_CONSIDER_BYTES, JPEG_QUALITY } from "./limits.ts";
import type { PdfPageBitmap } from "./pdfium.ts";

export interface PdfPageImage {
  mime: PageImageType;
  bytes: Uint8Array;
  width: number;
  height: number;
}

/**
 * Latin-1 keeps \x89 as one byte, where UTF-8 would write two.
 */
const PNG_SIGNATURE = Buffer.from("\x89PNG\r\n\x1a\n", "latin1");
/**
 * CRC-32 remainders by byte value. For example, 128 shifts down to 1 in seven steps, and the
 * eighth gives 0xedb88320, which the array holds as a negative number.
 */
const CRC_TABLE = Int32Array.from({ length: 256 }, (_, byte) => {
  let rest = byte;
  for (let bit = 0; bit < 8; bit++) rest = rest & 1 ? 0xedb88320 ^ (rest >>> 1) : rest >>> 1;
  return rest;
});

const compress = promisify(deflate);

/**
 * Tries a JPEG only when the PNG exceeds the limit, and keeps it only if it is smaller. At equal
 * size the PNG stays.
 */
export async function encodeBitmap(bitmap: PdfPageBitmap): Promise<PdfPageImage> {
  const { width, height } = bitmap;
  const png = await encodePng(bitmap);
  if (png.length > JPEG_CONSIDER_BYTES) {
    const jpeg = encodeJpeg({ width, height, data: toRgba(bitmap.bgra) }, JPEG_QUALITY).data;
    if (jpeg.length < png.length) return { mime: "image/jpeg", bytes: jpeg, width, height };
  }
  return { mime: "image/png", bytes: png, width, height };
}

/** Makes a PNG with 8 bits for each of red, green and blue. Without filters, which gain little on pages of text. */
async function encodePng({ width, height, bgra }: PdfPageBitmap): Promise<Buffer> {
  const header = Buffer.alloc(13);
  header.writeUInt32BE(width, 0);
  header.writeUInt32BE(height, 4);
  // Bit depth 8, colour type 2 for RGB, then standard compression and filtering, and no
  // interlacing.
  header.set([8, 2, 0, 0, 0], 8);
  const data = await compress(scanlines(width, height, bgra));
  return Buffer.concat([PNG_SIGNATURE, chunk("IHDR", header), chunk("IDAT", data), chunk("IEND")]);
}

/** Returns the lines of a PNG. Each begins with the number of its filter, here 0 for none. */
function scanlines(width: number, height: number, bgra: Uint8Array): Buffer {
  const lines = Buffer.alloc(height * (1 + width * 3));
  let to = 0;
  for (let from = 0; from < bgra.length; from += 4) {
    // Skips the filter byte, which `alloc` has left at 0. With a width of 2, lines start at `from`
    // 0 and 8, and at `to` 0 and 7. This needs rows without padding.
    if (from % (width * 4) === 0) to++;
    lines[to++] = bgra[from + 2] ?? 0;
    lines[to++] = bgra[from + 1] ?? 0;
    lines[to++] = bgra[from] ?? 0;
  }
  return lines;
}

function chunk(type: string, data: Buffer = Buffer.alloc(0)): Buffer {
  const framed = Buffer.alloc(data.length + 12);
  framed.writeUInt32BE(data.length, 0);
  framed.write(type, 4, "latin1");
  framed.set(data, 8);
  // The checksum covers type and data, but not the length. It is a signed number, which
  // `writeUInt32BE` would refuse when negative.
  framed.writeInt32BE(crc32(framed.subarray(4, -4)), data.length + 8);
  return framed;
}

function crc32(bytes: Uint8Array): number {
  let crc = -1;
  // The unsigned shift brings in zeros from the left. With `>>`, a negative `crc` would bring in
  // ones and give wrong checksums.
  for (const byte of bytes) crc = (CRC_TABLE[(crc ^ byte) & 0xff] ?? 0) ^ (crc >>> 8);
  return ~crc;
}

function toRgba(bgra: Uint8Array): Uint8Array {
  const rgba = new Uint8Array(bgra.length);
  for (let at = 0; at < bgra.length; at += 4) {
    rgba[at] = bgra[at + 2] ?? 0;
    rgba[at + 1] = bgra[at + 1] ?? 0;
    rgba[at + 2] = bgra[at] ?? 0;
    // Makes each pixel opaque, whatever the bitmap's fourth byte holds.
    rgba[at + 3] = 255;
  }
  return rgba;
}
