// Makes refused messages throw an error with the status. The MCP library's old transport only puts the status into its
// message.
import { discard, type McpFetch } from "@tidewell/mcp-exchange";

/** The error when a server has refused a message. */
export class RefusedPostError extends Error {
  readonly status: number;

  constructor(status: number) {
    super(`The MCP server refused a message with status ${status}.`);
    this.name = "RefusedPostError";
    this.status = status;
  }
}

export function failOnRefusedPost(fetch: McpFetch): McpFetch {
  return async (input, init) => {
    const answer = await fetch(input, init);
    if (answer.ok || init?.method !== "POST") return answer;
    discard(answer);
    throw new RefusedPostError(answer.status);
  };
}
