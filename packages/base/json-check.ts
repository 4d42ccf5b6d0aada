// Checks whether bytes are JSON without parsing them. Parsing a text of 100 MB takes several times that memory, and
// blocks everybody else.
import { setImmediate as nextTurn } from "node:timers/promises";

/** After this many bytes, other requests get their turn. */
const SLICE_BYTES = 4 * 1024 * 1024;
const MAX_DEPTH = 100_000;
const BYTE_ORDER_MARK = [0xef, 0xbb, 0xbf];

const BLANK = /[ \t\r\n]/;
const HEX = /[\da-f]/i;
const REST = { rest: BLANK, NEXT: /,/, CLOSE: /[\]}]/ };
const VALUE = { text: /"/, minus: /-/, zero: /0/, integer: /[1-9]/, t: /t/, f: /f/, n: /n/, OPEN: /[[{]/ };

/**
 * For each place in a text, the next places and the bytes that lead there. The steps in capitals depend on the open
 * brackets.
 */
const PLACES: Record<string, Record<string, RegExp>> = {
  value: { value: BLANK, ...VALUE },
  firstValue: { firstValue: BLANK, CLOSE: /\]/, ...VALUE },
  firstKey: { firstKey: BLANK, CLOSE: /\}/, text: /"/ },
  key: { key: BLANK, text: /"/ },
  colon: { colon: BLANK, value: /:/ },
  rest: REST,
  text: { text: /[ !#-[\]-\xff]/, escape: /\\/, "END OF TEXT": /"/ },
  escape: { text: /["\\/bfnrt]/, hex1: /u/ },
  hex1: { hex2: HEX },
  hex2: { hex3: HEX },
  hex3: { hex4: HEX },
  hex4: { text: HEX },
  minus: { zero: /0/, integer: /[1-9]/ },
  zero: { point: /\./, power: /e/i, ...REST },
  integer: { integer: /\d/, point: /\./, power: /e/i, ...REST },
  point: { fraction: /\d/ },
  fraction: { fraction: /\d/, power: /e/i, ...REST },
  power: { exponent: /\d/, sign: /[-+]/ },
  sign: { exponent: /\d/ },
  exponent: { exponent: /\d/, ...REST },
  t: { tr: /r/ },
  tr: { tru: /u/ },
  tru: { rest: /e/ },
  f: { fa: /a/ },
  fa: { fal: /l/ },
  fal: { tru: /s/ },
  n: { nu: /u/ },
  nu: { nul: /l/ },
  nul: { rest: /l/ },
};

/** Places and steps by their numbers. All invalid bytes lead to number 0. */
const NAMES = ["", ...Object.keys(PLACES), "OPEN", "CLOSE", "NEXT", "END OF TEXT"];
const numberOf = (name: string) => NAMES.indexOf(name);

/** For each place and each byte, the number of the next place. */
const TABLE = new Uint8Array(NAMES.length * 256);
for (const [place, ways] of Object.entries(PLACES)) {
  for (const [next, bytes] of Object.entries(ways)) {
    for (let byte = 0; byte < 256; byte++) {
      if (bytes.test(String.fromCharCode(byte))) TABLE[numberOf(place) * 256 + byte] = numberOf(next);
    }
  }
}

const OPEN = numberOf("OPEN");
const CLOSE = numberOf("CLOSE");
const NEXT = numberOf("NEXT");
const VALUE_PLACE = numberOf("value");
const FIRST_VALUE = numberOf("firstValue");
const FIRST_KEY = numberOf("firstKey");
const KEY = numberOf("key");
const COLON = numberOf("colon");
const AFTER_VALUE = numberOf("rest");
const OPEN_RECORD = 0x7b;
/** Difference between the codes of an opening bracket and its closing one, the same for both kinds. */
const TO_CLOSING = 2;

/** Accepts exactly what `JSON.parse` accepts. Blank bytes are no JSON. */
export async function isJson(bytes: Uint8Array): Promise<boolean> {
  return (await countJsonValues(bytes)) > 0;
}

/** Counts the values in a JSON text at any depth. Returns 0 if the text is no JSON. */
export async function countJsonValues(bytes: Uint8Array): Promise<number> {
  const open: number[] = [];
  let place = VALUE_PLACE;
  let isKey = false;
  let values = 1;
  let index = BYTE_ORDER_MARK.every((byte, at) => bytes[at] === byte) ? BYTE_ORDER_MARK.length : 0;
  while (index < bytes.length) {
    const end = Math.min(index + SLICE_BYTES, bytes.length);
    for (; index < end; index++) {
      const byte = bytes[index] ?? 0;
      const next = TABLE[place * 256 + byte] ?? 0;
      if (next === 0) return 0;
      if (next < OPEN) {
        place = next;
      } else if (next === OPEN) {
        if (open.push(byte) > MAX_DEPTH) return 0;
        isKey = byte === OPEN_RECORD;
        place = isKey ? FIRST_KEY : FIRST_VALUE;
        values += 1;
      } else if (next === CLOSE) {
        if (open.pop() !== byte - TO_CLOSING) return 0;
        isKey = false;
        place = AFTER_VALUE;
      } else if (next === NEXT) {
        if (open.length === 0) return 0;
        isKey = open.at(-1) === OPEN_RECORD;
        place = isKey ? KEY : VALUE_PLACE;
        values += 1;
      } else {
        place = isKey ? COLON : AFTER_VALUE;
        isKey = false;
      }
    }
    if (index < bytes.length) await nextTurn();
  }
  // A number has no end mark. So the text is also complete in a place where a blank would end the value.
  const isWhole = open.length === 0 && TABLE[place * 256 + 0x20] === AFTER_VALUE;
  return isWhole ? values : 0;
}
