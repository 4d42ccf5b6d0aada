// Where an attached file lies. The engine keeps most files in the message itself, and tells their path only in a
// sentence for the model that stands before the file.
const SENTENCE = "Called the Read tool with the following input: ";

export function announcePath(filePath: string): string {
  return SENTENCE + JSON.stringify({ filePath });
}

/** Returns the path if the part is such a sentence, else undefined. */
export function announcedFile(part: Readonly<Record<string, unknown>> | undefined): string | undefined {
  const text = part?.text;
  if (part?.synthetic !== true || typeof text !== "string" || !text.startsWith(SENTENCE)) return undefined;
  try {
    const { filePath } = JSON.parse(text.slice(SENTENCE.length));
    return typeof filePath === "string" ? filePath : undefined;
  } catch {
    return undefined;
  }
}

/**
 * Returns the path that leads to the person's own file if the path is that of the app's copy. Any other path is returned
 * unchanged.
 */
export function ownPathOf(path: string): string {
  return path.replace(/(\/conversation-files(?:\/[^/]+){2})\/copy(?=\/[^/]+$)/, "$1/original");
}
