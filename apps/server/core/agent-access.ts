// Limits what the agent's token may do. All programs that the agent starts can read this token. So it must not let a
// program act as a person, nor in another workspace.
import { ApiError } from "@tidewell/base/errors.ts";

/** The requests that the agent's tools send. A path must match exactly. */
const AGENT_CALLS = new Set([
  "GET /experimental/connect/state",
  "GET /experimental/connect/skills",
  "GET /experimental/connect/automations",
  "GET /experimental/extensions/actions",
  "POST /experimental/extensions/call",
  "GET /experimental/mcp-apps/tools",
  "GET /experimental/mcp/missing",
  "GET /experimental/instructions",
  "POST /experimental/own-files",
  // The agent may ask the window for something. It may neither take the window's requests nor answer in its place.
  "POST /ui-control/requests",
]);

export function assertAgentMayCall({ method, url }: Pick<Request, "method" | "url">): void {
  if (AGENT_CALLS.has(`${method} ${new URL(url).pathname}`)) return;
  throw new ApiError(403, "forbidden", "Only a person can do this, not the agent");
}
