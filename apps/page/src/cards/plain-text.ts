// Text that a person decides on must look like what it is: signs that hide or reorder others are written out.

const HIDDEN = /[\p{Cc}\p{Cf}\p{Zl}\p{Zp}\u115f\u1160\u2800\u3164\uffa0]/gu;

export function plainText(text: string): string {
  return text.replace(HIDDEN, (sign) => {
    if (sign === "\n" || sign === "\t") return sign;
    return `⟨U+${sign.codePointAt(0)?.toString(16).toUpperCase().padStart(4, "0")}⟩`;
  });
}
