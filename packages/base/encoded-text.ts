// Reads text in whatever encoding a person's programs have saved it, and writes it back in the same. Excel and banks
// still save tables in the encodings of Windows, one for each group of languages, and other programs save texts in
// UTF-16.
import iconv from "iconv-lite";
import { declaredEncoding, likelyEncoding, WESTERN } from "./found-encoding.ts";

/** Stands for UTF-8 with a few bytes that are no letters, as in a log that several programs have written. */
const DAMAGED = "damaged UTF-8";
/** An RTF file names each letter beyond ASCII by its number. Programs would take a plain one for another letter. */
const RTF = "RTF";

export interface EncodedText {
  text: string;
  /** The encoding's usual name. "UTF-16" and "UTF-16BE" have a mark at their beginning. */
  encoding: string;
  /** Whether the bytes begin with the mark of the encoding, which doesn't belong to the text. */
  hasMark: boolean;
}

export interface DecodeOptions {
  /** True if the bytes are only the beginning of a file, and may end in the middle of a letter. */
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
  // Some PDF files consist of plain characters only, and would pass for a text.
  if (content.includes(0) || content.subarray(0, 5).toString("latin1") === "%PDF-") return undefined;
  try {
    const decoder = new TextDecoder("utf-8", { fatal: true, ignoreBOM: true });
    const text = decoder.decode(content, { stream: isCut });
    const letters = isRtf(text) ? text.replace(NUMBERS, lettersOf) : text;
    if (letters !== text) return { text: letters, encoding: RTF, hasMark };
    // Plain ASCII is the same in every encoding. Programs will read letters that are added later as the text declares.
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
 * gets half of a surrogate pair, which no real text contains, so that it can be written back.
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
 * Keeps bytes that are no letter as halves of surrogate pairs, which no text in UTF-8 contains. A "�" that the file has
 * already is kept in the same way, as `encodeText` refuses any other: a model writes it for bytes that it can't read.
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
  // Models write the byte order mark as a part of the text, even if the file has one already or its encoding has none.
  const letters = text.replace(/^\ufeff+/, "");
  // Without a mark: programs don't recognise an RTF file that begins with one, and show its source.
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
    // Not with the flag "u": the engine's runtime would then take "ﬁ" and similar letters for half of a surrogate pair.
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

/** Names letters by their numbers. "\uc0" tells programs that no plain substitute for a letter follows its number. */
function withNumbers(rtf: string): string {
  const numberOf = (half: string) => `\\u${(half.charCodeAt(0) << 16) >> 16} `;
  return rtf.replace(/[^\0-\x7f]+/g, (letters) => `{\\uc0${letters.split("").map(numberOf).join("")}}`);
}

/** Returns the letters for their numbers. Keeps numbers that `withNumbers` wouldn't write, such as that of a brace. */
function lettersOf(group: string, numbers: string): string {
  const letters = numbers.replace(/\\u(-?\d+) /g, (_, number) => String.fromCharCode(Number(number)));
  return withNumbers(letters) === group ? letters : group;
}

/** Matches a letter beyond ASCII, and one in several pieces, such as "u" and its dots. */
const SIGN = /[\s\S][\u0300-\u036f\u3099\u309a]+|[\ud800-\udbff][\udc00-\udfff]|[^\0-\x7f]/g;

/** Returns the bytes of a letter as characters. Most encodings know "ü" in one form only: whole, or "u" with dots. */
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
