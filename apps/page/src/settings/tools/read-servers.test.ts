/*
 * Gives readServers a made-up list and engine status, and checks the state and error that come out
 * for a single server.
 */
import { expect, test } from "vitest";
import { readServers } from "./read-servers.ts";

const remote = { type: "remote", url: "https://tools.example/mcp" };
const REFUSED = "This server doesn't let you in. It may need a key or a sign-in.";

// An empty error means a refusal for a remote server, but nothing certain for a local program, so
// the last case expects no words.
test.each([
  ["a key is missing", { config: remote }, { status: "failed", error: "" }, "failed", REFUSED],
  [
    "it refuses for whatever reason",
    { config: remote },
    { status: "failed", error: "SSE error: Non-200 status code (403)" },
    "failed",
    REFUSED,
  ],
  ["a rule denies its tools", { config: remote, hasNoTools: true }, { status: "connected" }, "denied", ""],
  ["a program has failed", { config: { type: "local" } }, { status: "failed", error: "" }, "failed", ""],
])("when %s, the list of MCP servers says no more than is certain", async (_, item, status, state, error) => {
  const list = { items: [{ name: "one", ...item }] };
  // Stands in for both requests: the engine's status by its path, the list for any other.
  const read = async (path: string) => (path.endsWith("/opencode/mcp") ? { one: status } : list);
  expect(await readServers({ read }, "")).toMatchObject([{ state, error }]);
});
