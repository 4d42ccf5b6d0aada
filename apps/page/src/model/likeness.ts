// Makes a small picture of an attached one, to tell pictures apart: most pasted ones are called "image.png".

/** Types that a model gets as pictures. */
const TYPES = new Set(["image/png", "image/jpeg", "image/gif", "image/webp"]);
/** Side in pixels, large enough to be sharp on an enlarged page. */
const SIDE = 96;

export interface Likeness {
  /** The small picture, as a `data:` address. */
  picture?: string;
  /** Set if the file is no complete picture of its type. The engine would refuse it. */
  isBroken?: true;
}

/** Pictures are read one after another, as each photograph takes 50 MB meanwhile. */
let last: Promise<unknown> = Promise.resolve();

export function likenessOf(file: Blob): Promise<Likeness> {
  if (!TYPES.has(file.type)) return Promise.resolve({});
  // After a failure the file goes along without a small picture.
  const likeness = last.then(() => draw(file)).catch(() => ({}));
  last = likeness;
  return likeness;
}

async function draw(file: Blob): Promise<Likeness> {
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
