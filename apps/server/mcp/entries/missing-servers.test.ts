/*
 * Follows one workspace through the two ways of finding missing servers: by the engine's reported
 * status, and, when that request fails, by what was handed over to the engine.
 */
import { expect, it } from "vitest";
import { sendJson } from "../../engine/proxy/proxy.fixture.ts";
import { startMcpTestServer } from "../../engine/sync/mcp/mcp-engine.fixture.ts";
import { syncRuntimeMcpToOpencodeEngine } from "../../engine/sync/mcp/mcp-registration.ts";
import { writeGlobalRuntimeOpencodeConfig } from "../../platform/store/engine-config.ts";
import { missingMcpServers } from "./missing-servers.ts";

it("names the servers that the engine lacks, also while the engine doesn't answer", async () => {
  const { config, workspace, clients, engine, setEntries } = await startMcpTestServer();
  const entry = { type: "remote", url: "http://a" };
  await setEntries({ given: entry, late: entry, off: { ...entry, enabled: false } });
  // Only "given" is handed over, so "late" is missing, while "off" never counts.
  await syncRuntimeMcpToOpencodeEngine(config, workspace, { onlyNames: ["given"] });
  const missing = () => missingMcpServers(config, workspace);
  expect(await missing()).toEqual(["late"]);
  clients.set("late", { status: "connected" });
  expect(await missing()).toEqual([]);
  // With a 503 the status set above is out of reach. "late" was never handed over by this server,
  // so it counts as missing again.
  engine.on.set("/mcp", (_request, response) => sendJson(response, {}, 503));
  expect(await missing()).toEqual(["late"]);
  // The organisation's entry belongs to no single workspace.
  await writeGlobalRuntimeOpencodeConfig(config, () => ({ mcp: { "tidewell-cloud": entry } }));
  expect(await missing()).toEqual(["tidewell-cloud", "late"]);
});
