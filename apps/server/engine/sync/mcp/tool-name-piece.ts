/** Writes the name of an MCP server, or of one of its tools, as the engine does in the id of a tool. */
export function projectedNamePiece(name: string): string {
  return name.replace(/[^A-Za-z0-9_-]/g, "_");
}
