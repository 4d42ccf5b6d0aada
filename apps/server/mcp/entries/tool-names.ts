// What the engine calls the tools of an MCP server.

/** The id under which the engine offers the tool, and under which rules name it. */
export function projectedMcpToolName(serverName: string, toolName: string): string {
  return `${projectedNamePiece(serverName)}_${projectedNamePiece(toolName)}`;
}

export function projectedNamePiece(name: string): string {
  return name.replace(/[^A-Za-z0-9_-]/g, "_");
}
