// Makes a document with one page that a picture covers, as PDFium draws that quickly in any size.
import { PNG } from "pngjs";

export interface PictureHead {
  type: "image/png" | "image/jpeg";
  width: number;
  height: number;
  /** Number of values for each pixel of a JPEG. */
  colours: number;
  /** Degrees by which the camera wants the picture turned. */
  turn: number;
}

const PNG_SIGNATURE = Buffer.from("89504e470d0a1a0a", "hex");
/** Limit, as a file of a few bytes can claim any size, and would get the memory for it. */
const MAX_PIXELS = 64e6;
const OPAQUE = 255;
/** Longer edge of the page in points. Renderings may have up to eight times as many pixels. */
const PAGE_EDGE = 1000;

/** Returns undefined for a file that is neither PNG nor JPEG. */
export function pictureHead(file: Buffer): PictureHead | undefined {
  if (!file.subarray(0, 8).equals(PNG_SIGNATURE))
    return file.readUInt16BE(0) === 0xffd8 ? jpegHead(file) : undefined;
  return {
    type: "image/png",
    width: file.readUInt32BE(16),
    height: file.readUInt32BE(20),
    colours: 0,
    turn: 0,
  };
}

export function pageOfPicture(file: Buffer): Buffer {
  const head = pictureHead(file);
  if (!head || head.width * head.height > MAX_PIXELS || isTrap(file, head))
    throw new Error("the picture can't be drawn");
  const { width, height, colours, turn, type } = head;
  const isJpeg = type === "image/jpeg";
  const points = [width, height].map((edge) => (edge / Math.max(width, height)) * PAGE_EDGE);
  const picture = [
    `/Type /XObject /Subtype /Image /Width ${width} /Height ${height} /BitsPerComponent 8`,
    `/ColorSpace /Device${colours === 1 ? "Gray" : "RGB"}${isJpeg ? " /Filter /DCTDecode" : ""}`,
  ];
  return assemble([
    ["/Type /Catalog /Pages 2 0 R"],
    ["/Type /Pages /Count 1 /Kids [3 0 R]"],
    [
      `/Type /Page /Parent 2 0 R /MediaBox [0 0 ${points.join(" ")}] /Rotate ${turn} /Contents 4 0 R /Resources << /XObject << /Picture 5 0 R >> >>`,
    ],
    ["", Buffer.from(`${points[0]} 0 0 ${points[1]} 0 0 cm /Picture Do`)],
    [picture.join(" "), isJpeg ? file : onWhite(PNG.sync.read(file).data)],
  ]);
}

/**
 * Whether a PNG could exhaust the memory: the library believes the last header in a file, and unpacks interlaced
 * pictures whatever their size.
 */
function isTrap(file: Buffer, { type }: PictureHead): boolean {
  return type === "image/png" && (file[28] !== 0 || file.includes("IHDR", 16));
}

/** Puts the picture on white. Returns red, green and blue for each pixel. */
function onWhite(rgba: Buffer): Buffer {
  const rgb = Buffer.alloc((rgba.length / 4) * 3);
  for (let from = 0, to = 0; from < rgba.length; from += 4) {
    const opacity = (rgba[from + 3] ?? OPAQUE) / OPAQUE;
    for (let at = 0; at < 3; at++) rgb[to++] = OPAQUE - (OPAQUE - (rgba[from + at] ?? 0)) * opacity;
  }
  return rgb;
}

function assemble(objects: [entries: string, data?: Buffer][]): Buffer {
  const parts: Buffer[] = [Buffer.from("%PDF-1.4\n")];
  const length = () => parts.reduce((sum, part) => sum + part.length, 0);
  let table = "0000000000 65535 f \n";
  for (const [index, [entries, data]] of objects.entries()) {
    table += `${String(length()).padStart(10, "0")} 00000 n \n`;
    parts.push(Buffer.from(`${index + 1} 0 obj\n<< ${entries}${data ? ` /Length ${data.length}` : ""} >>\n`));
    if (data) parts.push(Buffer.from("stream\n"), data, Buffer.from("\nendstream\n"));
    parts.push(Buffer.from("endobj\n"));
  }
  const count = objects.length + 1;
  const trailer = `trailer\n<< /Size ${count} /Root 1 0 R >>\nstartxref\n${length()}\n%%EOF\n`;
  return Buffer.concat([...parts, Buffer.from(`xref\n0 ${count}\n${table}${trailer}`)]);
}

/** Whether a segment tells the picture's size, by the second byte of its marker. */
const isFrame = (marker: number) => marker >= 0xc0 && marker <= 0xcf && ![0xc4, 0xc8, 0xcc].includes(marker);
const FROM_CAMERA = 0xe1;

function jpegHead(file: Buffer): PictureHead | undefined {
  let turn = 0;
  for (let at = 2; at + 10 <= file.length && file[at] === 0xff; at += 2 + file.readUInt16BE(at + 2)) {
    const marker = file[at + 1] ?? 0;
    if (marker === FROM_CAMERA) turn ||= turnIn(file.subarray(at + 4, at + 2 + file.readUInt16BE(at + 2)));
    if (!isFrame(marker)) continue;
    const [height, width] = [file.readUInt16BE(at + 5), file.readUInt16BE(at + 7)];
    const colours = file[at + 9] ?? 0;
    // With four values the colours are inks, whose meaning differs between programs.
    return [1, 3].includes(colours) ? { type: "image/jpeg", width, height, colours, turn } : undefined;
  }
  return undefined;
}

const ORIENTATION = 0x0112;
const TURNS: Record<number, number> = { 3: 180, 6: 90, 8: 270 };

function turnIn(segment: Buffer): number {
  const notes = segment.subarray(6);
  if (segment.toString("latin1", 0, 4) !== "Exif" || notes.length < 10) return 0;
  const isLittle = notes[0] === 0x49;
  const short = (at: number) =>
    at + 2 > notes.length ? 0 : isLittle ? notes.readUInt16LE(at) : notes.readUInt16BE(at);
  const first = isLittle ? notes.readUInt32LE(4) : notes.readUInt32BE(4);
  for (let entry = 0; entry < short(first); entry++) {
    const at = first + 2 + entry * 12;
    if (short(at) === ORIENTATION) return TURNS[short(at + 8)] ?? 0;
  }
  return 0;
}
