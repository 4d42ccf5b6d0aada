// The note beside a person's message that says which tools were missing as its turn began. The model reads it, and
// clients show it to the person.

export interface MissingTools {
  /** MCP servers, by their names. */
  servers: readonly string[];
  /**
   * The organisation's connections, by the names that it gave them. The name of one of the engine's own entries, such
   * as `tidewell-cloud`, stands for all tools of the organisation.
   */
  connections: readonly string[];
}

const BEGINNINGS = {
  servers: "These MCP servers are not connected, so this turn goes without their tools: ",
  connections: "These connections of the organisation are not there, so this turn goes without their tools: ",
};
const END = ". Say so if the answer depends on them.";

/** Makes the note, with a line for each kind. Empty if nothing is missing. */
export function missingToolsNote({ servers, connections }: MissingTools): string {
  const line = (beginning: string, names: readonly string[]) =>
    names.length > 0 ? [beginning + JSON.stringify(names) + END] : [];
  return [...line(BEGINNINGS.servers, servers), ...line(BEGINNINGS.connections, connections)].join("\n");
}

/** Returns the names in a note. Any other text gives none, though it may quote a note. */
export function readMissingTools(text: string): MissingTools {
  const lines = text.split("\n");
  const isNote = lines.every((line) => Object.values(BEGINNINGS).some((one) => line.startsWith(one)));
  const read = (beginning: string) => (isNote ? namesIn(lines, beginning) : []);
  return { servers: read(BEGINNINGS.servers), connections: read(BEGINNINGS.connections) };
}

function namesIn(lines: readonly string[], beginning: string): string[] {
  const line = lines.find((one) => one.startsWith(beginning) && one.endsWith(END));
  try {
    const names: unknown = JSON.parse(line?.slice(beginning.length, -END.length) ?? "[]");
    return Array.isArray(names) ? names.map(String) : [];
  } catch {
    return [];
  }
}
