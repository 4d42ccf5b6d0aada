// Writes out characters that hide or reorder others: a text on which a person decides must look like what it is.

const HIDDEN = /[\p{Cc}\p{Cf}\p{Zl}\p{Zp}\u115f\u1160\u2800\u3164\uffa0]/gu;

export function plainText(text: string): string {
  return text.replace(HIDDEN, (sign) => (sign === "\n" || sign === "\t" ? sign : written(sign)));
}

/** Writes out line breaks too. In a file's name, they could push the text below out of sight. */
export function plainName(name: string): string {
  return name.replace(HIDDEN, written);
}

function written(sign: string): string {
  return `⟨U+${sign.codePointAt(0)?.toString(16).toUpperCase().padStart(4, "0")}⟩`;
}
