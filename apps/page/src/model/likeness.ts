// A small likeness of an attached picture: most pasted ones are called "image.png".

/** Those that a model gets as pictures. */
const TYPES = new Set(["image/png", "image/jpeg", "image/gif", "image/webp"]);
/** For a sharp picture where the page is enlarged. */
const SIDE = 96;

export interface Likeness {
  /** As an address that holds the picture itself. */
  picture?: string;
  /** It is no such picture, or only a part of one; the engine would refuse it. */
  isBroken?: true;
}

/** Each photograph takes 50 MB while it is looked at. */
let last: Promise<unknown> = Promise.resolve();

export function likenessOf(file: File): Promise<Likeness> {
  if (!TYPES.has(file.type)) return Promise.resolve({});
  // Without one the file goes along all the same.
  const likeness = last.then(() => draw(file)).catch(() => ({}));
  last = likeness;
  return likeness;
}

async function draw(file: File): Promise<Likeness> {
  const bitmap = await createImageBitmap(file).catch(() => undefined);
  if (!bitmap) return { isBroken: true };
  const { width, height } = bitmap;
  const side = Math.min(width, height);
  const canvas = document.createElement("canvas");
  canvas.width = SIDE;
  canvas.height = SIDE;
  const pen = canvas.getContext("2d");
  if (pen) pen.imageSmoothingQuality = "high";
  pen?.drawImage(bitmap, (width - side) / 2, (height - side) / 2, side, side, 0, 0, SIDE, SIDE);
  bitmap.close();
  return { picture: canvas.toDataURL("image/webp", 0.8) };
}
