// Writes out characters that hide or reorder others, and leaves out space that would push a text out of sight: a text on
// which a person decides must look like what it is.

const HIDDEN = /[\p{Cc}\p{Cf}\p{Zl}\p{Zp}\u115f\u1160\u2800\u3164\uffa0]/gu;
/** Whatever looks empty within a line. */
const BLANK = String.raw`(?!\n)[\p{White_Space}\p{Cc}\p{Cf}\p{DI}\u2800]`;
const MANY_BLANKS = new RegExp(`(?:${BLANK}){41,}`, "gu");
/** Matches several empty lines in a row. In the text of a change, each of them begins with the same "+" or "-". */
const EMPTY_LINES = new RegExp(String.raw`(?<![^\n])([+-]?)(?:${BLANK})*\n(?:\1(?:${BLANK})*\n){3,}`, "gu");

/** Shows many lines that look empty as one. A few of them are usual between the parts of a program. */
export function plainText(text: string): string {
  return withoutGaps(text.replace(EMPTY_LINES, "$1\n")).replace(HIDDEN, (sign) =>
    sign === "\n" || sign === "\t" ? sign : written(sign),
  );
}

/** Writes out line breaks too. In a file's name, they could push the text below out of sight. */
export function plainName(name: string): string {
  return withoutGaps(name).replace(HIDDEN, written);
}

function withoutGaps(text: string): string {
  return text.replace(MANY_BLANKS, (blanks) => `⟨${blanks.length} blanks⟩`);
}

function written(sign: string): string {
  return `⟨U+${sign.codePointAt(0)?.toString(16).toUpperCase().padStart(4, "0")}⟩`;
}
