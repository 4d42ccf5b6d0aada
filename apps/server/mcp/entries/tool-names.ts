// What the engine calls the tools of an MCP server.
import { projectedNamePiece } from "../../engine/sync/mcp/tool-name-piece.ts";

export { projectedNamePiece };

/** The id under which the engine offers the tool, and under which rules name it. */
export function projectedMcpToolName(serverName: string, toolName: string): string {
  return `${projectedNamePiece(serverName)}_${projectedNamePiece(toolName)}`;
}
