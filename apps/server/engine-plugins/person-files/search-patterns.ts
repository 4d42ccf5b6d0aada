// Writes the agent's patterns so that they find the same letters in other bytes.

/** Matches what has no other form in a regular expression: a sign that is taken as it is, and a set of letters. */
const LETTERS = /\\[\s\S]|\[(?:\\[\s\S]|[^\\\]])*\]|[^\0-\x7f]/gu;

/** Finds "ü" also where it is a "u" with two dots behind it, as a Mac writes it. */
export function bothForms(pattern: string, begin = "(?:", or = "|", end = ")"): string {
  return pattern.normalize("NFC").replace(LETTERS, (letter) => {
    const pieces = letter.normalize("NFD");
    return letter === pieces || letter.length > 2 ? letter : begin + letter + or + pieces + end;
  });
}

/** Names are compared byte by byte, and each name in a path may have its own form. The last pattern that fits wins. */
export function globs(pattern = ""): string[] {
  // An older `rg` takes no braces inside others.
  const hasLettersInBraces = /\{[^}]*[^\0-\x7f]/.test(pattern);
  const forms = hasLettersInBraces
    ? [pattern.normalize("NFC"), pattern.normalize("NFD")]
    : [bothForms(pattern, "{", ",", "}")];
  return [...forms, "!.git"].filter(Boolean).map((one) => `--glob=${one}`);
}
