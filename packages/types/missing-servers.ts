// The note that accompanies a person's message if MCP servers were missing when its turn began. The model reads it, and
// clients show it to the person.
const BEGINNING = "These MCP servers are not connected, so this turn goes without their tools: ";
const END = ". Say so if the answer depends on them.";

export function missingServersNote(names: readonly string[]): string {
  return BEGINNING + JSON.stringify(names) + END;
}

/** Returns the names in the note, or none for any other text. */
export function readMissingServers(text: string): string[] {
  if (!text.startsWith(BEGINNING) || !text.endsWith(END)) return [];
  try {
    const names: unknown = JSON.parse(text.slice(BEGINNING.length, -END.length));
    return Array.isArray(names) ? names.map(String) : [];
  } catch {
    return [];
  }
}
