// Finds the encoding of a text that isn't in UTF-8. Single bytes don't tell: "œ" in a German table is "ś" in a Polish
// one.
import { analyse } from "chardet";
import iconv from "iconv-lite";

/** The encoding in which the programs of Windows save texts, by the computer's language. */
const BY_LANGUAGE: [string, string][] = [
  ["Windows-1250", "bs cs hr hu pl ro sk sl sq"],
  ["Windows-1251", "be bg kk ky mk mn ru sr tg uk"],
  ["Windows-1253", "el"],
  ["Windows-1254", "az tr"],
  ["Windows-1255", "he"],
  ["Windows-1256", "ar fa ur"],
  ["Windows-1257", "et lt lv"],
  ["Windows-1258", "vi"],
  ["Windows-874", "th"],
  ["Shift_JIS", "ja"],
  ["EUC-KR", "ko"],
  ["Big5", "zh_tw zh_hk"],
  ["GB18030", "zh"],
];

export const WESTERN = "Windows-1252";

/** The encodings of Windows that contain an older one. Texts that declare the older one often use that of Windows. */
const BY_DECLARED_NAME: Readonly<Record<string, string>> = {
  "us-ascii": WESTERN,
  "iso-8859-1": WESTERN,
  latin1: WESTERN,
  "iso-8859-9": "Windows-1254",
};
/** The library reports the older encoding for a text without any of the characters that only that of Windows has. */
const BY_FOUND_NAME: Readonly<Record<string, string>> = {
  ...BY_DECLARED_NAME,
  "iso-8859-2": "Windows-1250",
  "iso-8859-7": "Windows-1253",
  "iso-8859-8": "Windows-1255",
};

const MARKUP = /^\s*<(?:\?xml|!doctype html|html|head|meta)\b/i;
const DECLARATION =
  /^\s*<\?xml[^>]*?\sencoding\s*=\s*["']([\w:.-]+)|<meta[^>]*?\bcharset\s*=\s*["']?([\w:.-]+)/i;
const SAMPLE_BYTES = 64 * 1024;
/** The library needs time for each byte, and a search may meet thousands of files. */
const ANALYSED_BYTES = 2048;
/** With fewer letters than this, the library takes short German notes for Hebrew. */
const MIN_LETTERS = 12;
/** In percent. */
const MIN_CONFIDENCE = 30;

/** Returns the encoding that a text in XML or HTML declares. `bytes` are its bytes as characters. */
export function declaredEncoding(bytes: string): string | undefined {
  const head = bytes.slice(0, 1024);
  const [, xml, html] = (MARKUP.test(head) && DECLARATION.exec(head)) || [];
  const name = xml ?? html;
  if (!name || /^(?:utf|ucs|unicode|cesu|base64|hex)/i.test(name) || !iconv.encodingExists(name))
    return undefined;
  return BY_DECLARED_NAME[name.toLowerCase()] ?? name.replace(/^(?:windows|cp)-?(?=125\d$)/i, "Windows-");
}

/** Returns the encoding of the computer's language, unless another one is much likelier. */
export function likelyEncoding(bytes: string): string {
  const locale = process.env.LC_ALL || process.env.LC_CTYPE || process.env.LANG || "";
  const language = locale.toLowerCase().slice(0, 2);
  const usual =
    BY_LANGUAGE.find(([, places]) =>
      places.split(" ").some((place) => locale.toLowerCase().startsWith(place)),
    )?.[0] ?? WESTERN;
  const start = bytes.search(/[\x80-\xff]/);
  const lines = bytes.slice(start, start + SAMPLE_BYTES).match(/.*[\x80-\xff].*/g) ?? [];
  const sample = lines.join("\n").slice(0, ANALYSED_BYTES);
  if ((sample.match(/[\x80-\xff]/g) ?? []).length < MIN_LETTERS) return usual;
  const found = analyse(Buffer.from(sample, "latin1"))
    .filter(({ name }) => !/^(?:UTF|ASCII|ISO-2022)/.test(name))
    .map(({ name, lang, confidence }) => ({ encoding: nameOf(name), lang, confidence }));
  const [best] = found;
  const own = found.find(({ encoding, lang }) => encoding === usual && lang === language)?.confidence ?? 0;
  return best && best.confidence >= Math.max(MIN_CONFIDENCE, 2 * own) ? best.encoding : usual;
}

function nameOf(name: string): string {
  return BY_FOUND_NAME[name.toLowerCase()] ?? name.replace("windows", "Windows");
}
