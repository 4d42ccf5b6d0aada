// Runs in the worker: makes all pictures that the app's icon needs from one file.
import { parentPort, workerData } from "node:worker_threads";
import { decodePicture, encodePng, resize } from "./picture.ts";

export interface PictureJob {
  bytes: Uint8Array;
  /** Sides of the wanted squares, in pixels. */
  sizes: number[];
}

/** Pictures as PNG files. */
export interface IconImage {
  width: number;
  height: number;
  /** The picture in its own size. */
  png: Uint8Array;
  /** The picture in its own proportions, no larger than a window needs. */
  small: Uint8Array;
  squares: { size: number; png: Uint8Array }[];
}

const WINDOW_ICON = 256;

if (parentPort) {
  const { bytes, sizes }: PictureJob = workerData;
  const picture = decodePicture(bytes);
  const { width, height } = picture;
  const scale = Math.min(1, WINDOW_ICON / Math.max(width, height));
  const small = encodePng(resize(picture, Math.round(width * scale), Math.round(height * scale)));
  const squares = sizes.map((size) => ({ size, png: encodePng(resize(picture, size, size)) }));
  parentPort.postMessage({ width, height, png: encodePng(picture), small, squares } satisfies IconImage);
}
