/** The one failure type of the MCP Apps host. The message may be shown to the user. */
export class McpAppHostError extends Error {
  /** Stable snake_case text; the routes choose the status by it. */
  readonly code: string;

  constructor(code: string, message: string) {
    super(message);
    this.name = "McpAppHostError";
    this.code = code;
  }
}
