import { expect, test } from "vitest";
import { decodeText, encodeText, withWholeLetters } from "./encoded-text.ts";

const WORDS = "Größe;„5 €“\r\nŠkoda\n\x1a";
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

test("every byte that isn't a control character survives Windows-1252", () => {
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
  expect(() => decoded && encodeText({ ...decoded, text: shown })).toThrow('"�" would replace them');
});

test.each([
  ["a PDF without other signs", Buffer.from("%PDF-1.4\n%\x93\x8c\x8b\x9e ReportLab", "latin1")],
  ["a program", Buffer.from("PK\x03\x04\0")],
  ["other signs", Buffer.from("\xe4\x02", "latin1")],
  ["half a letter of UTF-16", bytes([0xff, 0xfe, 0x41])],
])("%s is no text", (_name, content) => expect(decodeText(content)).toBeUndefined());

test("the beginning of a file may end within a letter", () => {
  expect(decodeText(Buffer.from("aä").subarray(0, 2), { isCut: true })?.text).toBe("a");
  expect(decodeText(bytes([0xff, 0xfe], "a", [0xe4]), { isCut: true })?.text).toBe("a");
});

test("a letter that the encoding lacks is named, and one in two pieces is joined", () => {
  const windows = { encoding: "Windows-1252", hasMark: false } as const;
  expect(encodeText({ ...windows, text: "u\u0308" })).toEqual(Buffer.from([0xfc]));
  expect(() => encodeText({ ...windows, text: "Wałęsa" })).toThrow('Windows-1252, which has no "ł"');
  expect(() => encodeText({ ...windows, text: "👍" })).toThrow('no "👍"');
});
