// Decodes pictures of any origin within limits, scales them, and writes them as PNG. This takes a while, so it runs in
// a worker.
import { inflateSync } from "node:zlib";
import jpeg from "jpeg-js";
import { PNG } from "pngjs";

export interface Picture {
  width: number;
  height: number;
  /** Red, green, blue and opacity of each pixel. */
  data: Uint8Array;
}

/** Limits for a decoded picture. One of a few bytes can claim any size, and would be given the memory for it. */
const MAX_MEGAPIXELS = 10;
const MAX_MEMORY_MB = 512;
const PNG_SIGNATURE = Buffer.from("89504e470d0a1a0a", "hex");

/** Decodes a PNG or JPEG. Fails on anything else, and on pictures too large for an icon. */
export function decodePicture(bytes: Uint8Array): Picture {
  const file = Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length);
  if (file.subarray(0, 8).equals(PNG_SIGNATURE)) {
    checkPng(file);
    return PNG.sync.read(file);
  }
  const limits = { maxResolutionInMP: MAX_MEGAPIXELS, maxMemoryUsageInMB: MAX_MEMORY_MB };
  return jpeg.decode(file, { useTArray: true, ...limits });
}

export function encodePng({ width, height, data }: Picture): Buffer {
  const png = new PNG({ width, height });
  png.data = Buffer.from(data.buffer, data.byteOffset, data.length);
  return PNG.sync.write(png, { deflateLevel: 6 });
}

/** Stretches the picture into the new size. */
export function resize(picture: Picture, width: number, height: number): Picture {
  return transposed(withWidth(transposed(withWidth(picture, width)), height));
}

const BYTES_PER_PIXEL = 8;

/**
 * Checks the real size of a PNG. The library believes the last header that it meets, and unpacks interlaced pictures
 * however large they get.
 */
function checkPng(file: Buffer): void {
  const pixels = file.readUInt32BE(16) * file.readUInt32BE(20);
  if (pixels > MAX_MEGAPIXELS * 1e6) throw new Error("The picture is too large");
  const parts: Buffer[] = [];
  for (let at = 8; at + 8 <= file.length; at += file.readUInt32BE(at) + 12) {
    const type = file.toString("latin1", at + 4, at + 8);
    if ((type === "IHDR") !== (at === 8)) throw new Error("The picture is broken");
    if (type === "IDAT") parts.push(file.subarray(at + 8, at + 8 + file.readUInt32BE(at)));
  }
  const isInterlaced = file[28] !== 0;
  if (isInterlaced)
    inflateSync(Buffer.concat(parts), { maxOutputLength: pixels * (BYTES_PER_PIXEL + 1) + 1024 });
}

/**
 * Scales a picture in one direction. Each new pixel is the mean of the old ones around its place, in which near and
 * opaque pixels count more.
 */
function withWidth({ width: oldWidth, height, data: old }: Picture, width: number): Picture {
  const data = new Uint8Array(width * height * 4);
  const scale = oldWidth / width;
  const reach = Math.max(1, scale);
  for (let x = 0; x < width; x++) {
    const center = (x + 0.5) * scale - 0.5;
    const first = Math.max(0, Math.ceil(center - reach));
    const last = Math.min(oldWidth - 1, Math.floor(center + reach));
    for (let y = 0; y < height; y++) {
      let [red, green, blue, opacity, total] = [0, 0, 0, 0, 0];
      for (let from = first; from <= last; from++) {
        const at = (y * oldWidth + from) * 4;
        const weight = 1 - Math.abs(from - center) / reach;
        const visible = weight * (old[at + 3] ?? 0);
        red += visible * (old[at] ?? 0);
        green += visible * (old[at + 1] ?? 0);
        blue += visible * (old[at + 2] ?? 0);
        opacity += visible;
        total += weight;
      }
      const shades = opacity > 0 ? [red / opacity, green / opacity, blue / opacity] : [0, 0, 0];
      data.set([...shades, opacity / total].map(Math.round), (y * width + x) * 4);
    }
  }
  return { width, height, data };
}

function transposed({ width, height, data }: Picture): Picture {
  const turned = new Uint8Array(data.length);
  for (let y = 0; y < height; y++) {
    for (let x = 0; x < width; x++) {
      const at = (y * width + x) * 4;
      turned.set(data.subarray(at, at + 4), (x * height + y) * 4);
    }
  }
  return { width: height, height: width, data: turned };
}
