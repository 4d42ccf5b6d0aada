// Keeps a file's text from being replaced by what a model can't mean: by nothing, by its lines with the numbers that the
// agent has read before them, or by dots for all that stays as it is, as in "... existing code ...".

/**
 * Matches a line that has only dots and other signs, or begins with dots, in any language. In code, a name or a bracket
 * follows on dots at once. Longer rows of dots are there to be signed on.
 */
const DOTS =
  /^(?!.*(?:\.{5}|…{3}))[^\p{L}\p{N}]*(?:\.{3}|…)(?:\s|[^\p{L}\p{N}[({]*$|[^\])].*(?:\.{3}|…)[^\p{L}\p{N}]*$)/u;

/** Throws if the agent can't mean its text in place of the file's, which it knows. */
export function refuseUnmeantText(old: string, text: string): void {
  const reason = old.trim() && (ofNothing(text) || ofNumbers(text, old) || ofDots(text, old));
  if (reason) throw new Error(`${reason} If you mean it so, change the file part by part.`);
}

function ofNothing(text: string): string {
  return text.trim() ? "" : "An empty text would take the place of the file's: nothing was changed.";
}

function ofNumbers(text: string, old: string): string {
  return isNumbered(text) && !isNumbered(old)
    ? "The numbers before the lines aren't in the file: nothing was changed. Leave them out."
    : "";
}

function isNumbered(text: string): boolean {
  return text
    .trimEnd()
    .split("\n")
    .every((line, index) => line.startsWith(`${index + 1}:`));
}

function ofDots(text: string, old: string): string {
  // Whoever has written most of the text has hardly left out the rest.
  if (text.length > old.length * 0.75) return "";
  const known = new Set(linesOf(old));
  // In a long line with hundreds of dots, the search would hold up the engine for minutes.
  const dots = linesOf(text).find((line) => line.length < 200 && DOTS.test(line) && !known.has(line));
  return dots
    ? `"${dots}" would take the place of the text that it stands for: nothing was changed. Write the whole text.`
    : "";
}

function linesOf(text: string): string[] {
  return text.split("\n").map((line) => line.trim());
}
