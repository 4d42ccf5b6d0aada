import iconv from "iconv-lite";
import { afterEach, expect, test, vi } from "vitest";
import { decodeText, encodeText, withWholeLetters } from "./encoded-text.ts";

/**
 * Mixes both kinds of line ends and closes with character 26, the one that `NO_TEXT` lets through
 * for old editors.
 */
const WORDS = "Größe;„5 €“\r\nŠkoda\n\x1a";
/**
 * Joins pieces into a buffer: a string becomes UTF-16 with the low byte first, and an array stands
 * for its raw bytes.
 */
const bytes = (...pieces: (string | number[])[]) =>
  Buffer.concat(
    pieces.map((piece) => (typeof piece === "string" ? Buffer.from(piece, "utf16le") : Buffer.from(piece))),
  );
const WINDOWS = Buffer.from("Gr\xf6\xdfe;\x845 \x80\x93\r\n\x8akoda\n\x1a", "latin1");

test.each([
  ["UTF-8", Buffer.from(WORDS)],
  ["UTF-8", Buffer.from(`\ufeff${WORDS}`)],
  ["UTF-16", bytes([0xff, 0xfe], WORDS)],
  ["UTF-16BE", bytes([0xff, 0xfe], WORDS).swap16()],
  ["Windows-1252", WINDOWS],
])("text in %s is read, and written back to the same bytes", (encoding, content) => {
  const decoded = decodeText(content);
  expect(decoded).toMatchObject({ text: WORDS, encoding });
  expect(decoded && encodeText(decoded)).toEqual(content);
});

test.each(["UTF-8", "UTF-16", "RTF", "Windows-1252"])(
  "%s has no second mark where a model writes one",
  (encoding) => {
    const own = { text: "Köln", encoding, hasMark: encoding !== "Windows-1252" };
    expect(encodeText({ ...own, text: "\ufeffKöln" })).toEqual(encodeText(own));
  },
);

test("letters in RTF are numbers, as every program reads them, and what others have written there stays", () => {
  // These must stay as they are, since `withNumbers` would write none of them. 92 is a backslash
  // and 125 a closing brace: as plain characters they would change the structure of the RTF, so
  // `lettersOf` leaves the whole group alone, even the "ü" (252) beside the brace.
  const others = "\\'fc \\u252? {\\uc0\\u92 } {\\uc0\\u252 \\u125 }";
  const text = `{\\rtf1 Grüße, {\\b Ț} 👍 ${others}}`;
  // RTF numbers are signed with 16 bits, and a letter beyond them takes two. The first half of "👍"
  // is 0xd83d, or 55357, which becomes 55357 - 65536 = -10179.
  const stored = `{\\rtf1 Gr{\\uc0\\u252 \\u223 }e, {\\b {\\uc0\\u538 }} {\\uc0\\u-10179 \\u-9139 } ${others}}`;
  for (const written of [text, `\ufeff${text}`])
    expect(encodeText({ text: written, encoding: "UTF-8", hasMark: false }).toString()).toBe(stored);
  expect(decodeText(Buffer.from(stored))).toEqual({ text, encoding: "RTF", hasMark: false });
});

afterEach(() => vi.unstubAllEnvs());

/** Tables as Excel saves them in some countries. */
const POLISH =
  "Nazwa;Ilość;Cena\r\nŚrubokręt;3;12 zł\r\nŻarówka;10;4 zł\r\nŁańcuch;2;59 zł\r\nGwoździe;1;1 zł\r\n";
const GERMAN = "Größe;Straße;Müller;für;Übung;Gehälter;Bäckerei;Gebühren;Nürnberg;Köln;Schröder;Brötchen\r\n";

// The last row is plain ASCII and so valid UTF-8, yet it gets the encoding that it declares, so
// that letters added later are written as programs will read them.
test.each([
  ["pl_PL.UTF-8", "Windows-1250", "Żarówka\r\n"],
  ["pl_PL.UTF-8", "Windows-1250", POLISH],
  ["de_DE.UTF-8", "Windows-1250", POLISH],
  ["de_DE.UTF-8", "Windows-1252", GERMAN],
  ["de_DE.UTF-8", "Windows-1252", "für\r\n"],
  ["C", "Windows-1251", "Наименование;Цена\r\nОтвёртка;120 руб\r\nЛампа;49 руб\r\n"],
  ["C", "Windows-1253", "Περιγραφή;Ποσότητα;Τιμή\r\nΚατσαβίδι;3;12,50 €\r\n"],
  ["C", "Shift_JIS", "品名,数量,価格\r\nドライバー,3,1200円\r\n電球,10,300円\r\n"],
  ["ja_JP.UTF-8", "Shift_JIS", "田中,5\r\n"],
  ["de_DE.UTF-8", "Windows-1250", '<?xml version="1.0" encoding="windows-1250"?><a>Żar</a>'],
  ["de_DE.UTF-8", "Windows-1251", "<html><head><meta charset='windows-1251'></head>Да</html>"],
  ["de_DE.UTF-8", "Windows-1252", '<?xml version="1.0" encoding="ISO-8859-1"?><a>no letter yet</a>'],
])("with the language %s, a text in %s is read: %s", (language, encoding, text) => {
  vi.stubEnv("LC_ALL", language);
  const content = iconv.encode(text, encoding);
  const decoded = decodeText(content);
  expect(decoded).toMatchObject({ text, encoding });
  expect(decoded && encodeText(decoded)).toEqual(content);
});

test("what is valid UTF-8 is that, whatever it declares, and a known encoding counts more than a guess", () => {
  // The "ü" takes two bytes, so the text is shorter than its bytes, and `decodeText` doesn't ask
  // for the declaration.
  const declared = '<?xml version="1.0" encoding="ISO-8859-1"?><a>ü</a>';
  expect(decodeText(Buffer.from(declared))).toMatchObject({ text: declared, encoding: "UTF-8" });
  const known = "Windows-1250";
  expect(decodeText(iconv.encode("Żar", known), { known })?.text).toBe("Żar");
  // These bytes are no text in the known encoding, so somebody has saved the file anew.
  expect(decodeText(Buffer.from("Gr\xf6", "latin1"), { known: "Shift_JIS" })?.text).toBe("Grö");
});

test("every byte that isn't a control character survives Windows-1252", () => {
  // Bytes such as 0x81 have no letter there. They travel as half a surrogate pair, 0xdc00 + 0x81,
  // and `encodeText` finds them in the same table.
  const all = Buffer.from(Array.from({ length: 128 }, (_, index) => 128 + index));
  const decoded = decodeText(all);
  expect(decoded && encodeText(decoded)).toEqual(all);
});

test("a wrong byte in UTF-8 spoils no other letter, and stays", () => {
  const content = Buffer.concat([
    Buffer.from("\ufeffGröße 😀"),
    Buffer.from([0xfc, 0xe0, 0x80, 0x80]),
    Buffer.from("€ \ufffd"),
  ]);
  const decoded = decodeText(content);
  const shown = withWholeLetters(decoded?.text ?? "");
  expect(shown).toBe("Größe 😀����€ ���");
  expect(decoded && encodeText(decoded)).toEqual(content);
  // The halves are gone from `shown`, and with them the original bytes, so writing it must fail
  // rather than damage the file.
  expect(() => decoded && encodeText({ ...decoded, text: shown })).toThrow('"�" would replace them');
});

test.each([
  ["a PDF without other signs", Buffer.from("%PDF-1.4\n%\x93\x8c\x8b\x9e ReportLab", "latin1")],
  ["a program", Buffer.from("PK\x03\x04\0")],
  ["other signs", Buffer.from("\xe4\x02", "latin1")],
  ["half a letter of UTF-16", bytes([0xff, 0xfe, 0x41])],
])("%s is no text", (_name, content) => expect(decodeText(content)).toBeUndefined());

test("the beginning of a file may end within a letter", () => {
  // The second byte is only the first half of "ä". With `isCut` the decoder holds it back instead
  // of failing.
  expect(decodeText(Buffer.from("aä").subarray(0, 2), { isCut: true })?.text).toBe("a");
  expect(decodeText(bytes([0xff, 0xfe], "a", [0xe4]), { isCut: true })?.text).toBe("a");
});

test("a letter that the encoding lacks is named, and one in two pieces is joined", () => {
  const windows = { encoding: "Windows-1252", hasMark: false } as const;
  // Windows-1252 has no separate dots, so `bytesOf` fails with the text as given and succeeds with
  // its composed form "ü", which is 0xfc.
  expect(encodeText({ ...windows, text: "u\u0308" })).toEqual(Buffer.from([0xfc]));
  expect(() => encodeText({ ...windows, text: "Wałęsa" })).toThrow('Windows-1252, which has no "ł"');
  expect(() => encodeText({ ...windows, text: "👍" })).toThrow('no "👍"');
});
