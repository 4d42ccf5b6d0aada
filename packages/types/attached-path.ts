// The engine's own sentence that names an attached file's path. For most files, the message itself contains the
// content, without the path.

const SENTENCE = "Called the Read tool with the following input: ";

export function announcePath(filePath: string): string {
  return SENTENCE + JSON.stringify({ filePath });
}

/** Returns the path in the sentence, or undefined for any other text. */
export function readAnnouncement(text: string): string | undefined {
  return text.startsWith(SENTENCE) ? text.slice(SENTENCE.length) : undefined;
}
