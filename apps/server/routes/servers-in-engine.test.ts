import { expect, it } from "vitest";
import { sendJson } from "../engine/proxy/proxy.fixture.ts";
import { startMcpTestServer } from "../engine/sync/mcp/mcp-engine.fixture.ts";
import { readServersInEngine } from "./servers-in-engine.ts";

it("goes by the engine's rules and entries, and knows nothing without its answer", async () => {
  const { config, workspace, engine } = await startMcpTestServer();
  const rules = [
    ["*", "deny"],
    ["law_*", "allow"],
    ["mail*", "deny"],
    ["mail_find", "ask"],
    ["law", "deny"],
  ];
  const permission = rules.map(([name, action]) => ({ permission: name, pattern: "*", action }));
  engine.on.set("/agent", (_request, response) => sendJson(response, [{ name: "tidewell", permission }]));
  engine.on.set("/config", (_request, response) => sendJson(response, { mcp: { law: { type: "local" } } }));
  const { entries, deniesTools } = await readServersInEngine(config, workspace);
  expect(entries.map(({ name }) => name)).toEqual(["law"]);
  expect(["law", "mail", "other"].map(deniesTools)).toEqual([false, false, true]);

  engine.on.set("/agent", (_request, response) => sendJson(response, {}, 503));
  const unknown = await readServersInEngine(config, workspace);
  expect([unknown.entries, unknown.deniesTools("other")]).toEqual([[], false]);
});
