/*
 * Checks which server is connected anew after a tool has failed. Each case stores two servers,
 * hands one failed tool part to the watcher and looks at which connect requests the test engine
 * has seen.
 */
import { expect, it } from "vitest";
import { until } from "../../../../../tests/support/until.ts";
import { sendJson } from "../../proxy/proxy.fixture.ts";
import { startMcpTestServer } from "./mcp-engine.fixture.ts";
import { watchFailedTools } from "./mcp-live-status.ts";

const LOST = "Streamable HTTP error: Error POSTing to endpoint: Bad Request: No valid session ID provided";

// `law_eu_find` fits the prefixes of both servers, and the longer name must win. The last error
// mentions a session but lacks the prefix `Streamable HTTP error:`, so it leads only to a status
// request.
it.each([
  ["law_find", LOST, ["law"]],
  ["law_eu_find", LOST, ["law_eu"]],
  ["law_find", "Unauthorized", ["law"]],
  ["law_find", "No session of the court was found", []],
])("after %s has failed with %j the engine connects anew: %j", async (tool, error, expected) => {
  const { config, workspace, engine, setEntries } = await startMcpTestServer();
  const names = ["law", "law_eu"];
  await setEntries(Object.fromEntries(names.map((name) => [name, { type: "remote", url: "http://a" }])));
  for (const verb of ["disconnect", "connect"])
    for (const name of names)
      engine.on.set(`/mcp/${name}/${verb}`, (_request, response) => sendJson(response, true));
  const part = { type: "tool", tool, state: { status: "error", error } };
  const event = { type: "message.part.updated", directory: workspace.path, properties: { part } };
  watchFailedTools(config, async () => workspace.id).take(event);
  // Wait for the last request that a failed tool causes.
  await until(() => engine.seen("/mcp").length > 0);
  expect(names.filter((name) => engine.seen(`/mcp/${name}/connect`).length > 0)).toEqual(expected);
});
