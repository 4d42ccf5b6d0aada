// All that the agent's token is good for. Whatever the agent starts can read the token: a program that holds it must
// not act as a person, nor in another workspace.
import { ApiError } from "@tidewell/base/errors.ts";

/** What the agent's tools ask of the server. A path counts exactly as it is written here. */
const AGENT_CALLS = new Set([
  "GET /experimental/connect/state",
  "GET /experimental/connect/skills",
  "GET /experimental/connect/automations",
  "GET /experimental/extensions/actions",
  "POST /experimental/extensions/call",
  "GET /experimental/mcp-apps/tools",
  "GET /experimental/mcp/missing",
  // It may ask the window for something, but neither take the window's requests nor answer in its place.
  "POST /ui-control/requests",
]);

export function assertAgentMayCall({ method, url }: Pick<Request, "method" | "url">): void {
  if (AGENT_CALLS.has(`${method} ${new URL(url).pathname}`)) return;
  throw new ApiError(403, "forbidden", "Only a person can do this, not the agent");
}
