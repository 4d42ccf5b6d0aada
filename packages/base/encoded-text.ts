// Reads text in whatever encoding a person's programs have saved it, and writes it back in the same. Excel and banks
// still save tables in Windows-1252, and other programs of Windows save texts in UTF-16.

/** Has a few bytes that are no UTF-8, such as a mail or a log with texts of several programs. */
const DAMAGED = "damaged UTF-8";

export type Encoding = "UTF-8" | "UTF-16" | "UTF-16BE" | "Windows-1252" | typeof DAMAGED;

export interface EncodedText {
  text: string;
  encoding: Encoding;
  /** Whether the bytes begin with the mark of the encoding, which doesn't belong to the text. */
  hasMark: boolean;
}

const MARKS: [Encoding, Buffer][] = [
  ["UTF-8", Buffer.from([0xef, 0xbb, 0xbf])],
  ["UTF-16", Buffer.from([0xff, 0xfe])],
  ["UTF-16BE", Buffer.from([0xfe, 0xff])],
  [DAMAGED, Buffer.from([0xef, 0xbb, 0xbf])],
];

/**
 * The characters of Windows-1252 from byte 128 to 159, where Latin-1 has control characters. Node's decoder confuses
 * the two.
 */
const WINDOWS_SIGNS = "€\u0081‚ƒ„…†‡ˆ‰Š‹Œ\u008dŽ\u008f\u0090‘’“”•–—˜™š›œ\u009džŸ";

/** Control characters that no text has. Old editors end a file with character 26. */
const NO_TEXT = /[\0-\x08\x0e-\x19\x1c-\x1f\x7f]/;

/** Matches the bytes of a letter in UTF-8, or else a single byte. */
const LETTER = /[\xc2-\xdf][\x80-\xbf]|[\xe0-\xef][\x80-\xbf]{2}|[\xf0-\xf4][\x80-\xbf]{3}|[\x80-\xff]/g;

/** Returns undefined if the bytes are no text. Set `isCut` for the beginning of a file, which may end in a character. */
export function decodeText(bytes: Buffer, { isCut = false } = {}): EncodedText | undefined {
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
    return { text: decoder.decode(content, { stream: isCut }), encoding: "UTF-8", hasMark };
  } catch {
    const signs = bytes.toString("latin1");
    if (NO_TEXT.test(signs)) return undefined;
    const letters = signs.match(LETTER) ?? [];
    if (letters.filter(({ length }) => length > 1).length > letters.length / 2) {
      return { text: content.toString("latin1").replace(/.+/g, lineOrBytes), encoding: DAMAGED, hasMark };
    }
    const text = signs.replace(/[\x80-\x9f]/g, (sign) => WINDOWS_SIGNS.charAt(sign.charCodeAt(0) - 128));
    return { text, encoding: "Windows-1252", hasMark: false };
  }
}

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
    : bytes.replace(/./g, (byte) => String.fromCharCode(0xdc00 + byte.charCodeAt(0)));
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
  const mark = hasMark ? MARKS.find(([one]) => one === encoding)?.[1] : undefined;
  return Buffer.concat([mark ?? Buffer.alloc(0), contentOf(text, encoding)]);
}

function contentOf(text: string, encoding: Encoding): Buffer {
  if (encoding === "UTF-8") return Buffer.from(text);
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
  // Letters may come in two pieces, such as "u" and its dots, for which only the whole one has a byte.
  const signs = text.normalize("NFC").replace(/[^\0-\x7f\xa0-\xff]/gu, (sign) => {
    const place = WINDOWS_SIGNS.indexOf(sign);
    if (place >= 0) return String.fromCharCode(128 + place);
    throw new Error(`The file is encoded in ${encoding}, which has no "${sign}".`);
  });
  return Buffer.from(signs, "latin1");
}
