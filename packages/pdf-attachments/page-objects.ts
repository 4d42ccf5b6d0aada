// Looks at what is drawn on a page: lines through words, which strike them out, and drawings that say more than the
// page's text.
import type { PageSigns } from "./page-signs.ts";
import { type Box, type Pdfium, readBox, readFloats, withMemory } from "./pdfium-functions.ts";

/** PDFium's numbers for kinds of objects. */
const [TEXT, PATH, IMAGE, SHADING, GROUP] = [1, 2, 3, 4, 5];
const [TO_LINE, TO_CURVE] = [0, 1];
/** Limits for each page. Some programs place each letter by itself, and a map may have millions of lines. */
const MAX_OBJECTS = 100_000;
const MAX_DRAWN = 10_000;
const MAX_SEGMENTS = 200;
/** Smallest edge of drawings that count, in points. Bullets are smaller, ticks are not, and lines are thinner. */
const SMALLEST = 5;
/** Number of pictures on a page from which on they may be the strips of a scan. */
const MANY_PICTURES = 20;
/** A group of objects that covers a part of the page between these two was placed there as a drawing. */
const PLACED_PARTS = [0.05, 0.8] as const;
/** Colours above this value, of 255, look white on paper. */
const LIGHTEST = 250;

/** Returns all objects on a page but its text. */
export function drawnObjects(pdfium: Pdfium, page: number): number[] {
  const count = Math.min(pdfium._FPDFPage_CountObjects(page), MAX_OBJECTS);
  const all = Array.from({ length: count }, (_, index) => pdfium._FPDFPage_GetObject(page, index));
  return all.filter((object) => pdfium._FPDFPageObj_GetType(object) !== TEXT).slice(0, MAX_DRAWN);
}

/** Returns the thin level lines among the objects. */
export function levelLines(pdfium: Pdfium, objects: readonly number[]): Box[] {
  return objects.flatMap((object) => {
    const box = pdfium._FPDFPageObj_GetType(object) === PATH ? boundsOf(pdfium, object) : undefined;
    return box && box.top - box.bottom < Math.min(SMALLEST, box.right - box.left) ? [box] : [];
  });
}

/**
 * Whether one of the objects says more than the page's text: a picture, a chart, a signature, a stamp, a tick. `seen`
 * tells those on earlier pages by their place and size. An emblem that each page has tells nothing new.
 */
export function hasDrawing(
  pdfium: Pdfium,
  { page, objects, signs }: { page: number; objects: readonly number[]; signs: PageSigns },
  seen: Set<string>,
): boolean {
  const pageArea = pdfium._FPDF_GetPageWidth(page) * pdfium._FPDF_GetPageHeight(page);
  const typeOf = (object: number) => pdfium._FPDFPageObj_GetType(object);
  let isFound = objects.filter((object) => typeOf(object) === IMAGE).length > MANY_PICTURES;
  for (const object of objects) {
    const box = boundsOf(pdfium, object);
    if (!box) continue;
    const [width, height] = [box.right - box.left, box.top - box.bottom];
    const part = (width * height) / pageArea;
    const isPlaced = typeOf(object) === GROUP && part > PLACED_PARTS[0] && part < PLACED_PARTS[1];
    if (Math.min(width, height) < SMALLEST) continue;
    // Look only once: some programs put all of a page into one group, with thousands of fields.
    let isWorded: boolean | undefined;
    const hasWords = () => (isWorded ??= signs.inside(box).length > 0);
    if (!isPlaced && !tellsMore(pdfium, object, hasWords)) continue;
    const key = [...Object.values(box).map(Math.round), sizeOf(pdfium, object)].join();
    if (!seen.has(key)) isFound = true;
    seen.add(key);
  }
  return isFound;
}

/** A number by which different drawings in the same place are told apart. */
function sizeOf(pdfium: Pdfium, object: number): number {
  const type = pdfium._FPDFPageObj_GetType(object);
  if (type === IMAGE) return pdfium._FPDFImageObj_GetImageDataRaw(object, 0, 0);
  return type === GROUP ? pdfium._FPDFFormObj_CountObjects(object) : pdfium._FPDFPath_CountSegments(object);
}

function tellsMore(pdfium: Pdfium, object: number, hasWords: () => boolean): boolean {
  const type = pdfium._FPDFPageObj_GetType(object);
  if (type === PATH) return isDrawing(pdfium, object, hasWords);
  if (type === SHADING) return !hasWords();
  if (type !== GROUP) return type === IMAGE;
  const count = Math.min(pdfium._FPDFFormObj_CountObjects(object), MAX_DRAWN);
  for (let index = 0; index < count; index++) {
    if (tellsMore(pdfium, pdfium._FPDFFormObj_GetObject(object, index), hasWords)) return true;
  }
  return false;
}

/**
 * Whether a path is a drawing, and not the frame or the coloured background of words. Without words on it, a filled
 * rectangle is the bar of a chart or a box that somebody has filled.
 */
function isDrawing(pdfium: Pdfium, path: number, hasWords: () => boolean): boolean {
  const { isFree, isFrame } = shapeOf(pdfium, path);
  if (isFree) return !isFrame || !hasWords();
  return isFilled(pdfium, path) && !hasWords();
}

/**
 * `isFree` is true for a path with curves or slanted lines. `isFrame` is true if level and upright lines make up most
 * of its outline all the same, as with rounded boxes.
 */
function shapeOf(pdfium: Pdfium, path: number): { isFree: boolean; isFrame: boolean } {
  const count = Math.min(pdfium._FPDFPath_CountSegments(path), MAX_SEGMENTS);
  let isFree = false;
  let straight = 0;
  let [fromX, fromY] = [0, 0];
  const across: number[] = [];
  const up: number[] = [];
  for (let index = 0; index < count; index++) {
    const segment = pdfium._FPDFPath_GetPathSegment(path, index);
    const type = pdfium._FPDFPathSegment_GetType(segment);
    const [x = 0, y = 0] = readFloats(pdfium, 2, (to) =>
      pdfium._FPDFPathSegment_GetPoint(segment, to, to + 4),
    );
    const [width, height] = [Math.abs(x - fromX), Math.abs(y - fromY)];
    if (type === TO_CURVE || (type === TO_LINE && Math.min(width, height) > 1)) isFree = true;
    else if (type === TO_LINE) straight += width + height;
    across.push(x);
    up.push(y);
    [fromX, fromY] = [x, y];
  }
  const outline = 2 * (rangeOf(across) + rangeOf(up));
  return { isFree, isFrame: straight > outline / 2 };
}

const rangeOf = (numbers: readonly number[]): number => Math.max(...numbers) - Math.min(...numbers);

/** Whether the path is filled with a colour that shows on paper. */
function isFilled(pdfium: Pdfium, path: number): boolean {
  const numbers = withMemory(pdfium, 24, (to) => {
    pdfium.HEAPU8.fill(0, to, to + 24);
    pdfium._FPDFPath_GetDrawMode(path, to, to + 4);
    pdfium._FPDFPageObj_GetFillColor(path, to + 8, to + 12, to + 16, to + 20);
    return [0, 8, 12, 16, 20].map((offset) => pdfium.HEAPU8[to + offset] ?? 0);
  });
  const [mode = 0, red = 0, green = 0, blue = 0, opacity = 0] = numbers ?? [];
  return mode > 0 && opacity > 0 && Math.min(red, green, blue) < LIGHTEST;
}

function boundsOf(pdfium: Pdfium, object: number): Box | undefined {
  return readBox(pdfium, 2, (to) => pdfium._FPDFPageObj_GetBounds(object, to, to + 4, to + 8, to + 12));
}
