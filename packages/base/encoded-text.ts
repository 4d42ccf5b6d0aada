// Reads text in whatever encoding a person's programs have saved it, and writes it back in the same. Excel and banks
// still save tables in the encodings of Windows, one for each group of languages, and other programs save texts in
// UTF-16.
import iconv from "iconv-lite";
import { declaredEncoding, likelyEncoding, WESTERN } from "./found-encoding.ts";

/** Has a few bytes that are no UTF-8, such as a mail or a log with texts of several programs. */
const DAMAGED = "damaged UTF-8";
/** Has letters by their numbers. Programs read any others in an encoding of Windows. */
const RTF = "RTF";

export interface EncodedText {
  text: string;
  /** The encoding's usual name. "UTF-16" and "UTF-16BE" have a mark at their beginning. */
  encoding: string;
  /** Whether the bytes begin with the mark of the encoding, which doesn't belong to the text. */
  hasMark: boolean;
}

export interface DecodeOptions {
  /** True for the beginning of a file, which may end in a character. */
  isCut?: boolean;
  /** The encoding that the file had before. It counts more than what its present letters suggest. */
  known?: string;
}

const MARKS: [string, Buffer][] = [
  ["UTF-8", Buffer.from([0xef, 0xbb, 0xbf])],
  ["UTF-16", Buffer.from([0xff, 0xfe])],
  ["UTF-16BE", Buffer.from([0xfe, 0xff])],
  [DAMAGED, Buffer.from([0xef, 0xbb, 0xbf])],
  [RTF, Buffer.from([0xef, 0xbb, 0xbf])],
];

/** Control characters that no text has. Old editors end a file with character 26. */
const NO_TEXT = /[\0-\x08\x0e-\x19\x1c-\x1f\x7f]/;

/** Matches the bytes of a letter in UTF-8, or else a single byte. */
const LETTER = /[\xc2-\xdf][\x80-\xbf]|[\xe0-\xef][\x80-\xbf]{2}|[\xf0-\xf4][\x80-\xbf]{3}|[\x80-\xff]/g;

/** Returns undefined if the bytes are no text. */
export function decodeText(
  bytes: Buffer,
  { isCut = false, known }: DecodeOptions = {},
): EncodedText | undefined {
  const [encoding, mark] = MARKS.find(([, start]) => bytes.subarray(0, start.length).equals(start)) ?? [];
  const content = bytes.subarray(mark?.length ?? 0);
  const hasMark = mark !== undefined;
  if (encoding === "UTF-16" || encoding === "UTF-16BE") {
    const even = content.subarray(0, content.length & ~1);
    if (even.length < content.length && !isCut) return undefined;
    const text = (encoding === "UTF-16" ? even : Buffer.from(even).swap16()).toString("utf16le");
    return text.includes("\0") ? undefined : { text, encoding, hasMark };
  }
  // Some PDF files have only signs that texts have, too.
  if (content.includes(0) || content.subarray(0, 5).toString("latin1") === "%PDF-") return undefined;
  try {
    const decoder = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true });
    const text = decoder.decode(content, { stream: isCut });
    const letters = isRtf(text) ? text.replace(NUMBERS, lettersOf) : text;
    if (letters !== text) return { text: letters, encoding: RTF, hasMark };
    // Without a letter beyond ASCII, only the declaration tells how programs will read those to come.
    const declared = text.length === bytes.length ? declaredEncoding(text) : undefined;
    return { text, encoding: declared ?? "UTF-8", hasMark };
  } catch {
    const signs = bytes.toString("latin1");
    if (NO_TEXT.test(signs)) return undefined;
    if (isMostlyUtf8(bytes)) {
      return { text: content.toString("latin1").replace(/.+/g, lineOrBytes), encoding: DAMAGED, hasMark };
    }
    const former = MARKS.some(([name]) => name === known) ? undefined : known;
    for (const encoding of [declaredEncoding(signs), former, likelyEncoding(signs)]) {
      const text = encoding && decodeExactly(bytes, encoding, isCut);
      if (text) return { text, encoding, hasMark: false };
    }
    return { text: decodeExactly(bytes, WESTERN, isCut) ?? signs, encoding: WESTERN, hasMark: false };
  }
}

/** Whether most letters beyond ASCII are in UTF-8. Counts them one by one, as a long text has millions. */
export function isMostlyUtf8(bytes: Buffer): boolean {
  const follows = (at: number) => ((bytes[at] ?? 0) & 0xc0) === 0x80;
  let more = 0;
  for (let at = 0; at < bytes.length; at++) {
    const first = bytes[at] ?? 0;
    if (first < 0x80) continue;
    const rest = first < 0xc2 || first > 0xf4 ? 0 : first < 0xe0 ? 1 : first < 0xf0 ? 2 : 3;
    const isWhole =
      rest > 0 && follows(at + 1) && (rest < 2 || follows(at + 2)) && (rest < 3 || follows(at + 3));
    more += isWhole ? 1 : -1;
    if (isWhole) at += rest;
  }
  return more > 0;
}

/** Returns undefined if the text couldn't be written back to the same bytes. */
function decodeExactly(bytes: Buffer, encoding: string, isCut: boolean): string | undefined {
  const letters = singleBytes(encoding);
  if (letters) {
    return bytes.toString("latin1").replace(/[\x80-\xff]/g, (byte) => letters[byte.charCodeAt(0)] ?? byte);
  }
  for (let cut = 0; cut < (isCut ? 4 : 1); cut++) {
    const whole = bytes.subarray(0, bytes.length - cut);
    const text = iconv.decode(whole, encoding);
    if (iconv.encode(text, encoding).equals(whole)) return text;
  }
  return undefined;
}

/**
 * Returns the letter of each byte, or undefined if the encoding has letters of several bytes. A byte without a letter
 * becomes half of one, which no text has.
 */
function singleBytes(encoding: string): readonly string[] | undefined {
  const known = tables.get(encoding);
  if (known) return known;
  const bytes = Buffer.from(Array.from({ length: 256 }, (_, byte) => byte));
  const letters = Array.from(bytes, (byte) => iconv.decode(Buffer.of(byte), encoding));
  if (letters.join("") !== iconv.decode(bytes, encoding)) return undefined;
  const table = letters.map((letter, byte) => (letter === "\ufffd" ? halfLetter(byte) : letter));
  tables.set(encoding, table);
  return table;
}

const tables = new Map<string, readonly string[]>();
const halfLetter = (byte: number) => String.fromCharCode(0xdc00 + byte);

/** Looks at single letters only in the few damaged lines. A long text would otherwise take many seconds. */
function lineOrBytes(bytes: string): string {
  const line = Buffer.from(bytes, "latin1").toString();
  return line.includes("\ufffd") ? bytes.replace(LETTER, letterOrBytes) : line;
}

/**
 * Keeps bytes that are no letter as halves of letters, which no text in UTF-8 has. So is a "�" that another program has
 * left: `encodeText` must tell it from one that a model writes.
 */
function letterOrBytes(bytes: string): string {
  const letter = Buffer.from(bytes, "latin1").toString();
  return bytes.length > 1 && !letter.includes("\ufffd")
    ? letter
    : bytes.replace(/./g, (byte) => halfLetter(byte.charCodeAt(0)));
}

/**
 * Replaces halves of letters, as a cut leaves them and a damaged file has them. Providers of models refuse a request
 * with one, and so all later requests of the conversation.
 */
export function withWholeLetters(text: string): string {
  return Buffer.from(text).toString();
}

/** Throws if the encoding lacks a letter, and names it. */
export function encodeText({ text, encoding, hasMark }: EncodedText): Buffer {
  // Models write the mark as a letter, also where the file has it already, or where its encoding has none.
  const letters = text.replace(/^\ufeff+/, "");
  // Programs show the source of an RTF that begins with a mark.
  if (isRtf(letters) && [RTF, "UTF-8"].includes(encoding)) return Buffer.from(withNumbers(letters));
  const isMarked = hasMark || letters !== text;
  const mark = isMarked ? MARKS.find(([one]) => one === encoding)?.[1] : undefined;
  return Buffer.concat([mark ?? Buffer.alloc(0), contentOf(letters, encoding)]);
}

function contentOf(text: string, encoding: string): Buffer {
  if (encoding === "UTF-8" || encoding === RTF) return Buffer.from(text);
  if (encoding === DAMAGED) {
    if (text.includes("\ufffd"))
      throw new Error(
        'The file has bytes that are no letters, and "�" would replace them. Change other lines only.',
      );
    // Without the flag "u", with which the engine's runtime takes "ﬁ" and such letters for the first half of one.
    const pieces = text.split(/((?<![\ud800-\udbff])[\udc80-\udcff])/);
    return Buffer.concat(
      pieces.map((piece, at) => (at % 2 ? Buffer.of(piece.charCodeAt(0) - 0xdc00) : Buffer.from(piece))),
    );
  }
  if (encoding === "UTF-16") return Buffer.from(text, "utf16le");
  if (encoding === "UTF-16BE") return Buffer.from(text, "utf16le").swap16();
  if (!singleBytes(encoding)) {
    const bytes = iconv.encode(text, encoding);
    if (iconv.decode(bytes, encoding) === text) return bytes;
  }
  const found = new Map<string, string>();
  const bytes = text.replace(SIGN, (sign) => {
    const known = found.get(sign) ?? bytesOf(sign, encoding);
    found.set(sign, known);
    return known;
  });
  return Buffer.from(bytes, "latin1");
}

const isRtf = (text: string) => text.startsWith("{\\rtf");

/** Matches letters as `withNumbers` writes them. */
const NUMBERS = /\{\\uc0((?:\\u-?\d+ )+)\}/g;

/** "\uc0" says that no other letters stand in for these, and holds until the end of the group. */
function withNumbers(rtf: string): string {
  const numberOf = (half: string) => `\\u${(half.charCodeAt(0) << 16) >> 16} `;
  return rtf.replace(/[^\0-\x7f]+/g, (letters) => `{\\uc0${letters.split("").map(numberOf).join("")}}`);
}

/** Leaves alone what wouldn't be written back in the same way, such as the number of a brace. */
function lettersOf(group: string, numbers: string): string {
  const letters = numbers.replace(/\\u(-?\d+) /g, (_, number) => String.fromCharCode(Number(number)));
  return withNumbers(letters) === group ? letters : group;
}

/** Matches a letter beyond ASCII, and one in several pieces, such as "u" and its dots. */
const SIGN = /[\s\S][\u0300-\u036f\u3099\u309a]+|[\ud800-\udbff][\udc00-\udfff]|[^\0-\x7f]/g;

/** Returns the bytes of a letter as characters. Mostly, only one of its forms has any. */
function bytesOf(sign: string, encoding: string): string {
  const letters = singleBytes(encoding);
  for (const form of [sign, sign.normalize("NFC"), sign.normalize("NFD")]) {
    const bytes = letters
      ? Buffer.from(Array.from(form, (letter) => letters.indexOf(letter)))
      : iconv.encode(form, encoding);
    const back = letters
      ? Array.from(bytes, (byte) => letters[byte]).join("")
      : iconv.decode(bytes, encoding);
    if (back === form) return bytes.toString("latin1");
  }
  throw new Error(`The file is encoded in ${encoding}, which has no "${sign}".`);
}
