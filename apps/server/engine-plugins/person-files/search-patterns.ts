// Writes the agent's patterns so that they find the same letters in other bytes.

/** Matches each letter beyond ASCII. Sets and escaped signs match as a whole, so that they stay as they are. */
const LETTERS = /\\[\s\S]|\[(?:\\[\s\S]|[^\\\]])*\]|[^\0-\x7f]/gu;

/** Finds "ü" also where it is a "u" with two dots behind it, as a Mac writes it. */
export function bothForms(pattern: string, begin = "(?:", or = "|", end = ")"): string {
  return pattern.normalize("NFC").replace(LETTERS, (letter) => {
    const pieces = letter.normalize("NFD");
    return letter === pieces || letter.length > 2 ? letter : begin + letter + or + pieces + end;
  });
}

/** Finds a letter also by its number, as the agent's own RTF has it. */
export function alsoByNumber(pattern: string): string {
  return pattern.replace(LETTERS, (letter) => {
    const numbers = letter.split("").map((half) => `\\\\u${(half.charCodeAt(0) << 16) >> 16}\\x20`);
    return /^[\\[]/.test(letter) ? letter : `(?:${letter}|(?:\\{\\\\uc0)?${numbers.join("")}\\}?)`;
  });
}

/**
 * Returns the arguments that limit a search to such names. The letters of each name may have either form. Git's own
 * folder is left out last, as the last pattern that fits wins.
 */
export function globs(pattern = ""): string[] {
  // An older `rg` takes no braces inside others.
  const hasLettersInBraces = /\{[^}]*[^\0-\x7f]/.test(pattern);
  const forms = hasLettersInBraces
    ? [pattern.normalize("NFC"), pattern.normalize("NFD")]
    : [bothForms(pattern, "{", ",", "}")];
  return [...forms, "!.git"].filter(Boolean).map((one) => `--glob=${one}`);
}

/** Matches a letter beyond ASCII in any encoding. */
const OTHER_LETTER = "(?-u:[\\x80-\\xff].{0,3})";
/** Matches each piece of a regular expression that stands for a letter or a place, but for plain letters and anchors. */
const PIECES = /\\[pP]\{[^}]*\}|\\[pP]?[\s\S]|\[\^?\]?(?:\\[\s\S]|\[[^\]]*\]|[^\\\]])*\]|[^\0-\x7f]|\./gu;
/** Found in what `PIECES` leaves of an expression if it has sets in sets, or flags that change how it is read. */
const UNUSUAL = /[[\]]|\(\?[a-z]*[-xuRU]/;

/**
 * Returns a regular expression that matches all that this one matches in whatever encoding a text has, and more. Returns
 * undefined if that isn't sure.
 */
export function looserPattern(pattern: string): string | undefined {
  if (/\\[xuU]/.test(pattern) || UNUSUAL.test(pattern.replace(PIECES, ""))) return undefined;
  return pattern.replace(PIECES, (piece) => {
    if (/^\\[bB<>]/.test(piece)) return "(?:)";
    const isPlain = /^\\(?:[^a-zA-Z]|[Aznrtfva]$)/.test(piece);
    return isPlain ? piece : `(?:${piece}|${OTHER_LETTER})`;
  });
}
