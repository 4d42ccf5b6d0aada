// What stands with a person's message when tools weren't there as its turn began: for the model, and for clients that
// show it to the person.

export interface MissingTools {
  /** MCP servers, by their names. */
  servers: readonly string[];
  /** Connections of the organisation, by the names that it gave them. The engine's own name stands for all its tools. */
  connections: readonly string[];
}

const BEGINNINGS = {
  servers: "These MCP servers are not connected, so this turn goes without their tools: ",
  connections: "These connections of the organisation are not there, so this turn goes without their tools: ",
};
const END = ". Say so if the answer depends on them.";

/** A line for each kind; empty when nothing is missing. */
export function missingToolsNote({ servers, connections }: MissingTools): string {
  const line = (beginning: string, names: readonly string[]) =>
    names.length > 0 ? [beginning + JSON.stringify(names) + END] : [];
  return [...line(BEGINNINGS.servers, servers), ...line(BEGINNINGS.connections, connections)].join("\n");
}

/** The names in such a note; none in any other text, though it may quote one. */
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
