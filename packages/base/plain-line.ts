// Texts of others in front of a person who decides about them: on one line, and reading as what they are.

const MAX_LENGTH = 300;

/** Without line breaks and signs that hide or turn what stands beside them. */
export function plainLine(text: string): string {
  const line = text.replace(/[\p{C}\s]+/gu, " ").trim();
  return line.length > MAX_LENGTH ? `${line.slice(0, MAX_LENGTH)}… (${line.length} characters)` : line;
}

/** As one would type it: a part with blanks or signs of its own stands in quotes. */
export function commandLine(parts: readonly unknown[]): string {
  const quoted = parts
    .map(String)
    .map((part) => (/^[\w./:@%+=,~-]+$/.test(part) ? part : JSON.stringify(part)));
  return plainLine(quoted.join(" "));
}
