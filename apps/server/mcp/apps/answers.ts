// Refusals that the old transport of the MCP library tells only in words.
import { discard, type McpFetch } from "@tidewell/mcp-exchange";

/** An HTTP refusal whose status is known. */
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
