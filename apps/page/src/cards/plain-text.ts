// Text that a person decides on must look like what it is: signs that hide or reorder others are written out.

const HIDDEN = /[\p{Cc}\p{Cf}\p{Zl}\p{Zp}\u115f\u1160\u2800\u3164\uffa0]/gu;

export function plainText(text: string): string {
  return text.replace(HIDDEN, (sign) => (sign === "\n" || sign === "\t" ? sign : written(sign)));
}

/** A file's name may hold line breaks, which would push out of sight what stands below. */
export function plainName(name: string): string {
  return name.replace(HIDDEN, written);
}

function written(sign: string): string {
  return `⟨U+${sign.codePointAt(0)?.toString(16).toUpperCase().padStart(4, "0")}⟩`;
}
