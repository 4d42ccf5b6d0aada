// The engine's own sentence for where an attached file lies. It keeps most files in the message itself, without their path.

const SENTENCE = "Called the Read tool with the following input: ";

export function announcePath(filePath: string): string {
  return SENTENCE + JSON.stringify({ filePath });
}

/** What the sentence names; undefined for any other text. */
export function readAnnouncement(text: string): string | undefined {
  return text.startsWith(SENTENCE) ? text.slice(SENTENCE.length) : undefined;
}
