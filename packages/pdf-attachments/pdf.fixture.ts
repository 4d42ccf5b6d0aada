// Makes small PDF files for tests.
import { encode } from "jpeg-js";

export interface FixturePage {
  /** Lines of text. If absent, the page has no text layer. */
  lines?: string[];
  /** Covers the page with a photograph, as a scan does. Each page has it in a slightly different place. */
  scan?: boolean;
  /** Number of lines across the whole page, as drawings and maps have them. Many take minutes to draw. */
  strokes?: number;
  /** Size in points; US Letter if absent. */
  size?: [width: number, height: number];
}

/** Makes a PDF. `files` are the names of embedded files. */
export function makePdf(pages: FixturePage[], files: string[] = []): Buffer {
  const scan = pages.some((page) => page.scan) ? photograph(850, 1100) : Buffer.alloc(0);
  const objects = [
    `<< /Type /Catalog /Pages 2 0 R /Names << /EmbeddedFiles << /Names [${files.map(fileEntry).join(" ")}] >> >> >>`,
    `<< /Type /Pages /Count ${pages.length} /Kids [${pages.map((_, at) => `${5 + at * 2} 0 R`).join(" ")}] >>`,
    "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>",
    stream(
      scan,
      "/Type /XObject /Subtype /Image /Width 850 /Height 1100 /ColorSpace /DeviceRGB /BitsPerComponent 8 /Filter /DCTDecode",
    ),
  ];
  for (const [at, { lines = [], scan = false, strokes = 0, size = [612, 792] }] of pages.entries()) {
    const text = lines.map((line) => `(${line}) Tj T*`).join(" ");
    const drawing = Array.from({ length: strokes }, (_, n) => `${n % 612} 0 m ${(n * 7) % 612} 792 l S\n`);
    const content = `${drawing.join("")}${scan ? `q ${size[0]} 0 0 ${size[1]} ${at} 0 cm /Scan Do Q ` : ""}BT /F 24 Tf 30 TL 72 700 Td ${text} ET`;
    objects.push(
      `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 ${size.join(" ")}] /Contents ${6 + at * 2} 0 R /Resources << /Font << /F 3 0 R >> /XObject << /Scan 4 0 R >> >> >>`,
      stream(Buffer.from(content)),
    );
  }
  return assemble(objects);
}

function fileEntry(name: string): string {
  const text = `<FEFF${Buffer.from(name, "utf16le").swap16().toString("hex")}>`;
  return `${text} << /Type /Filespec /F ${text} /UF ${text} >>`;
}

/** Makes a form with one page and one field. Without `look`, the field's drawing is left to the reader. */
export function makeForm(value: string, look?: string): Buffer {
  const style = "/DA (/F 18 Tf 0 g)";
  const resources = "/Resources << /Font << /F 5 0 R >> >>";
  return assemble([
    `<< /Type /Catalog /Pages 2 0 R /AcroForm << /Fields [4 0 R] /NeedAppearances ${!look} ${style} /DR << /Font << /F 5 0 R >> >> >> >>`,
    "<< /Type /Pages /Count 1 /Kids [3 0 R] >>",
    `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 400 200] ${resources} /Annots [4 0 R] >>`,
    `<< /Type /Annot /Subtype /Widget /FT /Tx /T (name) /V (${value}) ${style} /F 4 /Rect [20 140 380 170] ${look ? "/AP << /N 6 0 R >>" : ""} >>`,
    "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>",
    stream(
      Buffer.from(`BT /F 18 Tf 2 8 Td (${look}) Tj ET`),
      `/Type /XObject /Subtype /Form /BBox [0 0 360 30] ${resources}`,
    ),
  ]);
}

/**
 * Makes pages of 400 by 200 points. `content` draws on one, with the font F, the picture Picture, the drawing Stamp, and
 * Before, which is all of the page before as one group; `notes` are entries of its annotations. One with the entry
 * `STAMPED` looks like the stamp.
 */
export function makeNotedPdf(...pages: { content: string; notes?: string[] }[]): Buffer {
  const font = "/Font << /F 3 0 R >>";
  const group = `/Type /XObject /Subtype /Form /BBox [0 0 400 200] /Resources << ${font} >>`;
  const objects = pages.flatMap(({ content, notes = [] }, at) => [
    `<< /Type /Page /Parent 2 0 R /MediaBox [0 0 400 200] /Contents ${7 + at * 2} 0 R /Resources << ${font} /XObject << /Picture 4 0 R /Stamp 5 0 R /Before ${5 + at * 2} 0 R >> >> /Annots [${notes.map((entries) => `<< /Type /Annot /F 4 ${entries} >>`).join(" ")}] >>`,
    stream(Buffer.from(content), group),
  ]);
  return assemble([
    "<< /Type /Catalog /Pages 2 0 R >>",
    `<< /Type /Pages /Count ${pages.length} /Kids [${pages.map((_, at) => `${6 + at * 2} 0 R`).join(" ")}] >>`,
    "<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>",
    stream(
      Buffer.from([0]),
      "/Type /XObject /Subtype /Image /Width 1 /Height 1 /ColorSpace /DeviceGray /BitsPerComponent 8",
    ),
    stream(Buffer.from("BT /F 12 Tf 2 4 Td (APPROVED) Tj ET"), group),
    ...objects,
  ]);
}
export const STAMPED = "/AP << /N 5 0 R >>";

function stream(data: Buffer, entries = ""): string {
  return `<< ${entries} /Length ${data.length} >>\nstream\n${data.toString("latin1")}\nendstream`;
}

function assemble(objects: string[]): Buffer {
  let file = "%PDF-1.4\n";
  let table = "0000000000 65535 f \n";
  for (const [at, object] of objects.entries()) {
    table += `${String(file.length).padStart(10, "0")} 00000 n \n`;
    file += `${at + 1} 0 obj\n${object}\nendobj\n`;
  }
  const count = objects.length + 1;
  const trailer = `trailer\n<< /Size ${count} /Root 1 0 R >>\nstartxref\n${file.length}\n%%EOF\n`;
  return Buffer.from(`${file}xref\n0 ${count}\n${table}${trailer}`, "latin1");
}

/** Makes a picture of flowing colours, with a grain that lossless formats can't compress. The same each time. */
function photograph(width: number, height: number): Buffer {
  const data = Buffer.alloc(width * height * 4, 255);
  let grain = 1;
  for (let at = 0; at < width * height; at++) {
    grain = (grain * 48271) % 2147483647;
    const noise = grain % 24;
    data.set([((at % width) / width) * 230 + noise, (at / width / height) * 230 + noise, 90 + noise], at * 4);
  }
  return encode({ width, height, data }, 85).data;
}
