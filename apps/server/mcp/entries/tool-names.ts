// Makes the names that the engine gives the tools of an MCP server.
import { projectedNamePiece } from "../../engine/sync/mcp/tool-name-piece.ts";

export { projectedNamePiece };

/** Returns the id under which the engine offers the tool, and which rules use. */
export function projectedMcpToolName(serverName: string, toolName: string): string {
  return `${projectedNamePiece(serverName)}_${projectedNamePiece(toolName)}`;
}
