/*
 * Runs the health report against a local test engine, with real stores and delivery records in
 * between. Before each test, a new engine is set up in which nothing is wrong; a test then spoils
 * one part of it, asks for a report through `read` and compares the phase, the first failure and
 * the delivery state. The engine's answers are handlers kept by path, so a test can replace one
 * between two reports. `server` is shared by the helpers and the tests, and is usable only once a
 * test has started.
 */
import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { sendJson } from "../../../engine/proxy/proxy.fixture.ts";
import { type McpTestServer, startMcpTestServer } from "../../../engine/sync/mcp/mcp-engine.fixture.ts";
import { syncRuntimeMcpToOpencodeEngine } from "../../../engine/sync/mcp/mcp-registration.ts";
import { cloudEntry, storeCloudEntry } from "../cloud.fixture.ts";
import { cloudMcpDeliveryState } from "../entry/delivery-state.ts";
import { type CloudMcpHealthInput, readTidewellCloudMcpHealth } from "./health.ts";

/**
 * The ids carry the entry's name as a prefix, which is also what the deny pattern
 * `tidewell-cloud_*` matches further down.
 */
const CLOUD_TOOLS = ["tidewell-cloud_search_capabilities", "tidewell-cloud_execute_capability"];
const CANARIES = ["tidewell_docs_search", "tidewell_query"];
const providerModel = { provider: "dev", model: "echo" };
/**
 * Nothing is expected to listen at this address. A report without `probe` sends nothing there, so
 * the entry can count as delivered all the same.
 */
const entry = cloudEntry("http://127.0.0.1:1");

let server: McpTestServer;

/** Starts an engine without any problem. */
beforeEach(async () => {
  // This has to come first: `answer` and the lines below write into the new server.
  server = await startMcpTestServer();
  server.clients.set("tidewell-cloud", { status: "connected" });
  answer("/global/health", { healthy: true, version: "1.2.3" });
  answer("/experimental/tool/ids", [...CLOUD_TOOLS, ...CANARIES]);
  answer(
    "/experimental/tool",
    CLOUD_TOOLS.map((id) => ({ id })),
  );
  await storeCloudEntry(server.config, entry);
  // Vitest runs a function returned from `beforeEach` after the test. Without it, the 50 ms limit
  // of the timeout test would stay set for the tests after it.
  return () => vi.unstubAllEnvs();
});

function answer(path: string, data: unknown, status = 200): void {
  server.engine.on.set(path, (_request, response) => sendJson(response, data, status));
}

/**
 * The input is spread last, so a test can replace even the workspace, as the remote case does.
 */
function read(input: Partial<CloudMcpHealthInput> = {}) {
  const { config, workspace } = server;
  return readTidewellCloudMcpHealth({ config, workspace, ...input });
}

// No model is chosen, hence the null for `usableByCurrentModel`. The delivery is "ready" because a
// report without failures marks the entry as delivered itself, in `adoptDelivered`.
it("takes an entry that the engine has connected as delivered", async () => {
  const report = await read();
  expect(report).toMatchObject({
    phase: "ready",
    usable: true,
    usableByCurrentModel: null,
    firstFailure: null,
    delivery: { state: "ready", appliedRevision: report.desired.revision },
    engineInspection: { checked: true, cloudPresent: true, serverCount: 1 },
    tools: { present: CLOUD_TOOLS, missing: [], direct: { checked: false } },
    compatibility: { opencode: { actualVersion: "1.2.3", probe: "ok" } },
  });
  // Searches the whole report as text, so that the token's beginning is found in whatever field it
  // might turn up.
  expect(JSON.stringify(report)).not.toContain("tw_mcp_at");
});

// The engine says "disabled" in all three reports; only the delivery differs. Before a sync and
// during a registration, this is a retryable sync failure. After a finished sync, it means that
// the entry is switched off.
it("does not take an entry for switched off before its start, nor while a slow cloud holds that up", async () => {
  server.clients.set("tidewell-cloud", { status: "disabled" });
  const { config, workspace } = server;
  expect((await read()).firstFailure).toMatchObject({ code: "opencode_mcp_sync_failed", retryable: true });
  await syncRuntimeMcpToOpencodeEngine(config, workspace);
  // Set again, so that the second report meets the same status whatever the sync did to it.
  server.clients.set("tidewell-cloud", { status: "disabled" });
  const { desired, firstFailure } = await read();
  expect(firstFailure).toMatchObject({ code: "cloud_mcp_disabled" });
  const metadata = { token: { present: true, metadata: {} }, connectCatalogEnabled: true, updatedAt: 1 };
  // The revision must be the stored entry's own, because the report looks up the delivery state
  // for exactly that revision.
  const revision = desired.revision ?? "";
  cloudMcpDeliveryState.markDesired(workspace, workspace.path, revision, metadata);
  cloudMcpDeliveryState.markRegistering(workspace, workspace.path, revision);
  const starting = await read();
  expect(starting.firstFailure).toMatchObject({ code: "opencode_mcp_sync_failed", retryable: true });
});

// The reads in the loop ask for a probe and a model, too, to show that an obstacle stops even
// these optional questions. An unusable address still gets a revision; only a missing entry has
// none.
it("asks nobody when nothing is stored, or nothing that can work", async () => {
  for (const [stored, phase, revision] of [
    [null, "missing_desired", null],
    [{ ...entry, url: "http://127.0.0.1:1/mcp" }, "missing_desired", expect.any(String)],
    [{ ...entry, enabled: false }, "engine_disabled", expect.any(String)],
  ] as const) {
    await storeCloudEntry(server.config, stored);
    const report = await read({ probe: true, providerModel });
    expect(report).toMatchObject({ phase, usable: false, desired: { revision } });
    expect(report.engine).toEqual({ status: "not_checked" });
  }
  // The loop ends with a switched-off entry. The entry is judged before the workspace, so without
  // a working one the next reports would give "engine_disabled" again.
  await storeCloudEntry(server.config, entry);
  const remote = { id: "r", name: "r", path: "", preset: "remote", workspaceType: "remote" } as const;
  expect(await read({ workspace: remote })).toMatchObject({ phase: "workspace_ambiguous" });
  server.config.opencodeBaseUrl = "";
  expect(await read()).toMatchObject({ phase: "engine_unconfigured" });
  // Checked once at the end, so it covers the five reports above together.
  expect(server.engine.requests).toEqual([]);
});

describe("an engine without the cloud's tools", () => {
  // Each case holds a name, a change to the engine, and the expected phase and code. The changes
  // are functions because Vitest builds this table before `beforeEach` has set `server`. The list
  // of the "lacks a plugin" case has neither the cloud's tools nor the second canary, so it also
  // fixes which of the two problems is named first.
  const cases: [string, () => void, string, string][] = [
    ["has no entry", () => server.clients.clear(), "engine_missing", "cloud_mcp_missing"],
    [
      "was refused",
      () => server.clients.set("tidewell-cloud", { status: "failed", error: "HTTP 403 mcp_session_revoked" }),
      "engine_needs_auth",
      "mcp_session_revoked",
    ],
    ["is broken", () => answer("/mcp", {}, 502), "engine_unreachable", "opencode_engine_unreachable"],
    [
      "lists no tools",
      () => answer("/experimental/tool/ids", {}, 404),
      "tool_ids_unsupported",
      "opencode_tool_ids_unsupported",
    ],
    [
      "lacks a plugin",
      () => answer("/experimental/tool/ids", [CANARIES[0]]),
      "extensions_plugin_missing",
      "extensions_plugin_missing",
    ],
    [
      "is told to deny them",
      () => {
        const path = join(server.workspace.path, "opencode.json");
        writeFileSync(path, JSON.stringify({ tools: { "tidewell-cloud_*": false } }));
      },
      "denied_by_tools",
      "cloud_tools_denied",
    ],
  ];
  // A report with a failure must not mark the entry as delivered, so the state stays "pending".
  it.each(cases)("%s", async (_name, arrange, phase, code) => {
    arrange();
    const report = await read();
    expect(report).toMatchObject({ phase, usable: false, firstFailure: { code } });
    expect(report.delivery.state).toBe("pending");
  });

  it("does not answer in time", async () => {
    vi.stubEnv("TIDEWELL_CLOUD_MCP_PROBE_TIMEOUT_MS", "50");
    // This handler never responds, so only the time limit ends the call. The variable also
    // replaces the 20-second limit for a folder's first question.
    server.engine.on.set("/mcp", () => {});
    const report = await read();
    expect(report).toMatchObject({ phase: "engine_unreachable", engine: { status: "unreachable" } });
    expect(report.firstFailure?.details).toMatchObject({
      error: "OpenCode health probe timed out after 50ms",
    });
  });
});

it("judges the chosen model by its own list of tools, else by what the catalog says of it", async () => {
  const projection = { provider: "dev", model: "echo" };
  expect(await read({ providerModel })).toMatchObject({
    usableByCurrentModel: true,
    tools: { providerProjection: { ...projection, source: "experimental_tool", missing: [] } },
  });
  // A complete tool list settles the matter, so the catalog must not be asked.
  expect(server.engine.seen("/config/providers")).toEqual([]);

  // An empty list is a valid answer without the expected tools, which sends the following reports
  // to the catalog.
  answer("/experimental/tool", []);
  const catalog = (models: object) => ({ providers: [{ id: "dev", models }] });
  const cases: [unknown, number, boolean, object][] = [
    [catalog({ echo: { capabilities: { toolcall: true } } }), 200, true, { toolCalling: true }],
    [catalog({ echo: { capabilities: { toolcall: false } } }), 200, false, { toolCalling: false }],
    [catalog({}), 200, false, { modelExists: false, toolCalling: null }],
    [{ providers: [] }, 200, false, { modelExists: false, toolCalling: null }],
    [{}, 200, false, { error: expect.anything() }],
    [{}, 404, false, { error: expect.objectContaining({ status: 404 }) }],
  ];
  for (const [data, status, usable, details] of cases) {
    answer("/config/providers", data, status);
    const report = await read({ providerModel });
    // `missing` still names both tools when the model is usable: it describes the tool list, while
    // `toolCalling` decides.
    const shown = { source: "provider_capability", missing: CLOUD_TOOLS, ...details };
    expect(report).toMatchObject({ usableByCurrentModel: usable, tools: { providerProjection: shown } });
    expect(report.firstFailure?.stage).toBe(usable ? undefined : "provider_projection");
  }
});

// The failed probe is shown under `tools.direct` but does not become the first failure, since the
// engine has its own connection to the cloud.
it("stays ready when only this server can't reach the cloud", async () => {
  const report = await read({ probe: true });
  expect(report).toMatchObject({ phase: "ready", usable: true });
  expect(report.tools.direct).toMatchObject({ checked: false, failure: { code: "probe_unreachable" } });
});

it("leaves the record of a delivery that began during the report", async () => {
  const { workspace } = server;
  const metadata = { token: { present: true, metadata: {} }, connectCatalogEnabled: true, updatedAt: 1 };
  // The report has read the stored entry by the time it asks for the tool ids, so this delivery
  // begins in the middle of it. The full list is still sent, because only a report without
  // failures gets as far as `adoptDelivered`.
  server.engine.on.set("/experimental/tool/ids", (_request, response) => {
    cloudMcpDeliveryState.markDesired(workspace, workspace.path, "newer", metadata);
    sendJson(response, [...CLOUD_TOOLS, ...CANARIES]);
  });
  expect((await read()).usable).toBe(true);
  // Compares by identity: had the report marked its own entry, its own metadata object would be
  // here instead.
  expect(cloudMcpDeliveryState.latestMetadata(workspace, workspace.path)).toBe(metadata);
});
