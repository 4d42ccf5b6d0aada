// Makes photographs smaller, which have far more pixels than models look at. The browser does it quickly. Large ones
// would hold up the engine and the message.
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import {
  JPEG_QUALITY,
  PAGE_IMAGE_MAX_BYTES,
  PAGE_LONG_EDGE_PX,
  PICTURE_EDGE_PX,
} from "@tidewell/pdf-attachments/limits.ts";

const PICTURE = /^image\/(png|jpeg|webp)$/;
/** Number of pictures at a time. Each takes some 50 MB meanwhile. */
const LANES = 4;

const lanes = new KeyedChain<number>();
let lastLane = 0;

/** Returns a smaller picture, or undefined if the file is small enough or no picture. */
export function smallerPicture(file: File): Promise<Blob | undefined> {
  if (!PICTURE.test(file.type)) return Promise.resolve(undefined);
  lastLane = (lastLane + 1) % LANES;
  return lanes.run(lastLane, () => shrink(file).catch(() => undefined));
}

async function shrink(file: File): Promise<Blob | undefined> {
  const picture = await createImageBitmap(file);
  try {
    const longest = Math.max(picture.width, picture.height);
    if (longest <= PICTURE_EDGE_PX && file.size <= PAGE_IMAGE_MAX_BYTES) return undefined;
    const scale = Math.min(1, PAGE_LONG_EDGE_PX / longest);
    const shrunk = (edge: number) => Math.max(1, Math.round(edge * scale));
    const canvas = new OffscreenCanvas(shrunk(picture.width), shrunk(picture.height));
    const context = canvas.getContext("2d");
    if (!context) return undefined;
    // Transparent parts would turn black.
    context.fillStyle = "white";
    context.fillRect(0, 0, canvas.width, canvas.height);
    context.imageSmoothingQuality = "high";
    context.drawImage(picture, 0, 0, canvas.width, canvas.height);
    return await canvas.convertToBlob({ type: "image/jpeg", quality: JPEG_QUALITY / 100 });
  } finally {
    picture.close();
  }
}

export function addressHolding(picture: Blob): Promise<string> {
  const reader = new FileReader();
  return new Promise((resolve, reject) => {
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(picture);
  });
}
