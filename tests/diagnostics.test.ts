// One call tells why the agent can't use the organisation's cloud, whatever is broken, and no secret with it.
import { readdir, readFile, writeFile } from "node:fs/promises";
import { join, relative } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { type AgentContextDiagnosticsReport, agentContextDiagnosticsReportSchema } from "@tidewell/types";
import { expect, it, vi } from "vitest";
import {
  APP_HOST_AUTHORIZATION,
  cloudEntry,
  storeCloudEntry,
} from "../apps/server/organisation/cloud/cloud.fixture.ts";
import { runtimeDbPath, writeRuntimeOpencodeConfig } from "../apps/server/platform/store/engine-config.ts";
import { startCloud } from "./support/cloud.ts";
import { freePort } from "./support/free-port.ts";
import { processorTime } from "./support/processor-time.ts";
import { startProgram } from "./support/program.ts";
import { type CallOptions, startTestServer, type TestServer, until } from "./support/server.ts";

/**
 * The request of someone who is signed out. Its code comes back in the report as "skipped
 * signed_out" for organization-connections.
 */
const REQUEST = {
  organizationConnectionsProbe: { status: "skipped", code: "signed_out", totalCount: 0, truncated: false },
  organizationConnections: [],
};

/**
 * Pieces for names that are hard to show: some look like keys, passwords or paths, one is
 * percent-encoded twice, one hides a word behind invisible characters, one is a NUL, and one has
 * 5000 characters.
 */
const HOSTILE = [
  "ghp_0123456789abcdef",
  "password=",
  "/etc/passwd ",
  "%2541+,".repeat(70),
  "s\u200be\u202ec r-e-t: sk-",
  "\u0000",
  "x".repeat(5000),
];

/**
 * Asks for one report and holds every one of them to the same rules: status 200, no cloud token in
 * the text, and the published schema. The options come last in the call, so a test can replace the
 * body.
 */
async function diagnose({ call }: Pick<TestServer, "call">, id: string, options: CallOptions = {}) {
  const path = `/workspace/${id}/diagnostics/agent-context`;
  const { status, body } = await call("POST", path, { body: REQUEST, ...options });
  expect(status, JSON.stringify(body)).toBe(200);
  // Looks at the raw answer before it is parsed, so a token in a field that the schema doesn't
  // know would be found as well.
  expect(JSON.stringify(body)).not.toContain("tw_mcp_at_");
  return agentContextDiagnosticsReportSchema.parse(body);
}

/**
 * Turns the checks into one flat record, so that a failed comparison names the check: status
 * "passed" with code "signed_in" would read "passed signed_in" under its id.
 */
function codes({ checks }: AgentContextDiagnosticsReport): Record<string, string> {
  return Object.fromEntries(checks.map(({ id, status, code }) => [id, `${status} ${code}`]));
}

/** A server whose engine's address nobody listens on. */
async function startWithoutEngine(): Promise<TestServer> {
  // Set before the server is made, so the value is there whenever the server reads it.
  vi.stubEnv("TIDEWELL_AGENT_DIAGNOSTICS_COOLDOWN_MS", "0");
  return startTestServer({ opencodeBaseUrl: `http://127.0.0.1:${await freePort()}` });
}

/** Reads all files in a folder, except those that the engine writes itself. */
async function contents(folder: string): Promise<Record<string, string>> {
  // A recursive listing gives just the last part of each name, so parentPath is needed to build
  // the full one.
  const entries = await readdir(folder, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => entry.isFile()).map((entry) => join(entry.parentPath, entry.name));
  // Compares the path relative to the folder, so this drops top-level names that begin with
  // "engine", such as engine/calls.jsonl, but not a deeper work/engine.
  const own = files.filter((file) => !relative(folder, file).startsWith("engine"));
  // Hex keeps every byte. Read as UTF-8, two different binary files could come out equal, since
  // invalid bytes are replaced.
  return Object.fromEntries(await Promise.all(own.map(async (file) => [file, await readFile(file, "hex")])));
}

it("finds nothing wrong with a healthy agent, and leaves everything as it was", async () => {
  const cloud = await startCloud();
  const program = await startProgram({
    env: { TIDEWELL_APPROVAL_MODE: "auto", TIDEWELL_AGENT_DIAGNOSTICS_COOLDOWN_MS: "0" },
  });
  const [id = ""] = program.ids;
  const body = { config: cloudEntry(cloud.origin), appHostAuthorization: APP_HOST_AUTHORIZATION };
  const reconcile = () => program.call("POST", `/workspace/${id}/mcp/tidewell-cloud/reconcile`, { body });
  // An engine that still loads its plugins may answer too late.
  await until("the agent has the cloud", async () => (await reconcile()).body.phase === "ready");

  // The engine's plugins write files when they are loaded.
  await program.call("GET", `/workspace/${id}/opencode/agent`);

  // Look again if the server's own checks of a new connection are still under way.
  let report!: AgentContextDiagnosticsReport;
  // Runs one diagnosis and returns what it has left behind. The order matters: the cloud's list is
  // cleared, the files are read and the engine's calls counted before the report is asked for.
  const traces = async () => {
    cloud.control("forget");
    const before = await contents(program.home);
    const earlier = (await program.engineCalls()).length;
    report = await diagnose(program, id);
    // The engine's log only grows here, so cutting off the earlier entries leaves the calls made
    // since.
    const calls = (await program.engineCalls()).slice(earlier);
    return {
      toEngine: calls.map(({ method, path }) => `${method} ${path}`).sort(),
      toCloud: cloud.calls.map(({ method, rpc }) => rpc ?? method),
      hasWritten: !isDeepStrictEqual(await contents(program.home), before),
    };
  };
  // One run must match in full. The engine's calls are sorted because their order is not part of
  // the promise; the cloud's are not, since an MCP session has to open, list and close in this
  // order. The closing DELETE carries no rpc name, so its method stands there.
  await expect.poll(traces).toEqual({
    toEngine: ["GET /agent", "GET /config"],
    toCloud: ["initialize", "notifications/initialized", "tools/list", "DELETE"],
    hasWritten: false,
  });
  // The report of the last run polled, which is the one that matched. toEqual lists the complete
  // set, so an added or renamed check must be entered here, and a healthy agent still has one
  // warning and some skipped checks.
  expect(codes(report)).toEqual({
    "request-safety": "passed strict_request_validated",
    "workspace-runtime": "passed workspace_runtime_configured",
    "connect-steering-scope": "passed connect_branch_cloud-disconnected",
    "agent-resolution": "passed effective_tidewell_agent_selected",
    "agent-prompt-markers": "passed effective_prompt_matches_canonical",
    "agent-connect-tool-permissions": "passed required_connect_tool_ids_not_denied_by_effective_policy",
    "plugin-registration": "passed connect_steering_plugin_effective",
    "mcp-inventory": "passed engine_config_and_runtime_mcp_inventory_observed",
    "engine-config": "passed effective_engine_config_observed",
    "engine-agent": "passed effective_tidewell_agent_observed",
    "engine-plugin-tools": "warning per_request_connect_context_not_observed",
    "engine-mcp-sync": "passed managed_mcp_registration_states_healthy",
    "engine-mcp-status": "skipped live_mcp_status_intentionally_not_queried",
    "cloud-tool-catalog": "passed cloud_catalog_exact_match",
    "cloud-endpoint-differential": "passed runtime_and_engine_connected",
    "cloud-endpoint-transport": "skipped transport_probe_not_required",
    "organization-connections": "skipped signed_out",
    "report-safety": "passed sanitized_allowlist_report",
  });
});

// One server gets worse in three steps: no engine, then a policy that denies a tool, then an
// unreadable store. The steps build on each other and can't change places, as the last one
// destroys what the others read.
it("names the first thing that is broken", async () => {
  const cloud = await startCloud();
  const server = await startWithoutEngine();
  const { config, id } = server;
  await storeCloudEntry(config, cloudEntry(cloud.origin));
  // An empty object is enough for workspace-runtime to pass; without a failure there, the later
  // steps can show their own.
  await writeRuntimeOpencodeConfig(config, id, () => ({}));
  const engineStopped = await diagnose(server, id);
  // A silent engine yields warnings and no failure, so there is no first failed check. The attempt
  // to read from it counts as performed.
  expect(engineStopped).toMatchObject({ firstFailedCheck: null, safety: { engineApiReadPerformed: true } });
  expect(codes(engineStopped)).toMatchObject({
    "workspace-runtime": "passed workspace_runtime_configured",
    "agent-resolution": "warning runtime_agent_intent_only",
    "agent-prompt-markers": "passed configured_prompt_matches_canonical",
    "agent-connect-tool-permissions": "warning effective_connect_tool_policy_unavailable",
    "plugin-registration": "passed connect_steering_plugin_configured",
    "engine-config": "warning engine_diagnostics_request_failed",
    "engine-mcp-sync": "warning mcp_registration_not_recorded",
    "cloud-tool-catalog": "passed cloud_catalog_exact_match",
    "cloud-endpoint-differential": "warning engine_evidence_stale_or_unavailable",
    "cloud-endpoint-transport": "skipped transport_probe_not_applicable",
  });

  // The pattern covers the search tool but not the one that executes, so one is "denied", the
  // other "unspecified", and the count is 1.
  const policy = { permission: { "tidewell-cloud_search_*": "deny" }, default_agent: "build" };
  await writeFile(join(server.folder, "opencode.jsonc"), JSON.stringify(policy));
  const denied = await diagnose(server, id);
  expect(denied.firstFailedCheck).toBe("agent-connect-tool-permissions");
  expect(denied.agent.configuredTidewellAgent.connectToolPermissions).toEqual({
    searchCapabilities: "denied",
    executeCapability: "unspecified",
    deniedRelevantToolCount: 1,
  });
  expect(codes(denied)).toMatchObject({
    "agent-resolution": "warning configured_agent_has_override_layers",
    "cloud-tool-catalog": "passed cloud_catalog_exact_match",
  });

  // Clears the calls of the two earlier reports, so the empty list at the end speaks for the third
  // alone: with its settings unreadable, the server doesn't turn to the cloud.
  cloud.control("forget");
  // Overwrites the database under the running server, so the failure must come from reading it
  // anew and not from a start that went wrong.
  await writeFile(runtimeDbPath(config), "no database");
  const corrupt = await diagnose(server, id);
  expect(corrupt).toMatchObject({ overall: "failed", firstFailedCheck: "workspace-runtime" });
  expect(codes(corrupt)).toMatchObject({
    "workspace-runtime": "failed runtime_config_unreadable",
    "connect-steering-scope": "warning connect_state_unavailable",
    "cloud-tool-catalog": "warning runtime_config_unavailable",
  });
  expect(cloud.calls).toEqual([]);
});

it("survives every name that others choose, and shows none that could be a secret", async () => {
  const cloud = await startCloud();
  const server = await startWithoutEngine();
  const { config, id, folder } = server;
  // Goes round the seven pieces and adds the index to keep the names apart: index 0 gives
  // "ghp_0123456789abcdef0", index 7 the same piece with a 7.
  const numbered = Array.from({ length: 200 }, (_, index) => `${HOSTILE[index % HOSTILE.length]}${index}`);
  const names = ["github-token", "__proto__", ...numbered];
  // Object.fromEntries makes "__proto__" an ordinary property, where an assignment would set the
  // prototype and lose the entry. So it also reaches the JSON file.
  const mcp = Object.fromEntries(names.map((name) => [name, { type: "remote", url: name }]));
  await writeRuntimeOpencodeConfig(config, id, () => ({ mcp }));
  await storeCloudEntry(config, cloudEntry(cloud.origin), id);
  await writeFile(join(folder, "opencode.jsonc"), JSON.stringify({ mcp }));
  // Only the listing of tools fails, after the session has opened. The request id in the answer
  // looks like a secret, and the report must not repeat it.
  cloud.control("fail", {
    path: "/mcp/agent",
    rpc: "tools/list",
    status: 500,
    headers: { "x-request-id": "token:9" },
  });
  const [workspace] = config.workspaces;
  // The workspace's own name goes through the same filter as those of the servers.
  if (workspace) workspace.name = "Bearer abc";

  let report!: AgentContextDiagnosticsReport;
  const look = async () => {
    report = await diagnose(server, id);
  };
  // Measures processor time, not waiting, so a slow machine or network weighs little. It guards
  // against patterns whose work explodes on long names.
  expect(await processorTime(look)).toBeLessThan(5000);
  expect(report.workspace.name).toBe("[redacted-sensitive-label]");
  // The list is cut at 200 entries, yet the organisation's own must survive the cut, in last
  // place.
  expect(report.mcps).toHaveLength(200);
  expect(report.mcps.at(-1)).toMatchObject({ name: "tidewell-cloud", path: "/mcp/agent" });
  const inventory = report.checks.find(({ id }) => id === "mcp-inventory");
  // The 202 names stand in both the stored settings and the workspace's file, so each collides
  // once: 202 collisions, and 2 × 202 plus the cloud's entry makes 405.
  expect(inventory).toMatchObject({
    code: "mcp_inventory_truncated",
    owner: "member",
    details: { configuredMcpEntryCount: 405, collisionCount: 202 },
  });
  // Searches the whole report and not just the names, since a secret could also come back in a
  // URL, a detail or an error.
  expect(JSON.stringify(report)).not.toMatch(/ghp_|sk-|token:9|\/etc|password=/);
});

it("reports an untrusted certificate, and sends no credential to its server", async () => {
  const server = await startWithoutEngine();
  // The server has to exist first, because the certificate's files go into its home.
  const cloud = await startCloud({ tls: { dir: join(server.home, "tls") } });
  await writeRuntimeOpencodeConfig(server.config, server.id, () => ({}));
  await storeCloudEntry(server.config, cloudEntry(cloud.tlsOrigin ?? ""));
  const report = await diagnose(server, server.id);
  expect(codes(report)).toMatchObject({
    "cloud-tool-catalog": "failed tls_error",
    "cloud-endpoint-transport": "failed endpoint_tls_untrusted",
  });
  // The probe that finds the cause was made without a credential. The cloud still has no call on
  // its list, as the connection breaks off over the certificate before a request is sent.
  expect(report.safety.credentialFreeTransportProbePerformed).toBe(true);
  expect(cloud.calls).toEqual([]);
});
