/** The one error type of the MCP Apps host. Its message may be shown to the user. */
export class McpAppHostError extends Error {
  /** A stable text in snake_case. The routes choose the status by it. */
  readonly code: string;

  constructor(code: string, message: string) {
    super(message);
    this.name = "McpAppHostError";
    this.code = code;
  }
}
