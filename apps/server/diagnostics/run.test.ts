/*
 * Runs the whole diagnostics against a development cloud and a home folder that are set up again
 * before each test, then compares the codes of the checks that don't pass. The setup fills
 * `cloud`, `config` and `workspace`; `run` reads them only when it is called, so a test can change
 * the stored entry or the config first. Many tests inject the engine's answer as a function. The
 * calls that the cloud has recorded show whether a run went out to it or stopped before.
 */
import { writeFile } from "node:fs/promises";
import { ensurePlainObject } from "@tidewell/base/values.ts";
import type { AgentContextDiagnosticsReport } from "@tidewell/types";
import { beforeEach, describe, expect, it, vi } from "vitest";
import { type DevCloud, startCloud } from "../../../tests/support/cloud.ts";
import { buildTidewellRuntimeConfigObjectFromSnapshot } from "../engine/configuration/runtime-config-file.ts";
import { vaultPath } from "../mcp/managed/vault-file.ts";
import { cloudEntry, storeCloudEntry } from "../organisation/cloud/cloud.fixture.ts";
import type { ServerConfig, WorkspaceInfo } from "../platform/model/types.ts";
import { testHome } from "../platform/store/store.fixture.ts";
import { type AgentContextDiagnosticsInput, runAgentContextDiagnostics } from "./run.ts";

const request = {
  organizationConnectionsProbe: { status: "skipped", code: "signed_out", totalCount: 0, truncated: false },
  organizationConnections: [],
};
/**
 * Built by the server's own configuration code, so the engine in these tests reports the agent and
 * plugin that the server itself would configure.
 */
const { agent, plugin } = buildTidewellRuntimeConfigObjectFromSnapshot({});
/**
 * The empty `permission` list leads to the reported search permission `unspecified`. A row with a
 * rule replaces the whole list.
 */
const tidewell = {
  ...ensurePlainObject(ensurePlainObject(agent).tidewell),
  name: "tidewell",
  permission: [],
};
const engineConfig = { default_agent: "tidewell", plugin };

let cloud: DevCloud;
let config: ServerConfig;
let workspace: WorkspaceInfo;

beforeEach(async () => {
  // The cloud has to start first, as its origin goes into the stored entry. The exact call counts
  // below rely on a new cloud for each test.
  cloud = await startCloud();
  const home = testHome({ opencodeBaseUrl: "http://127.0.0.1:1" });
  config = home.config;
  workspace = { id: "ws", name: "Work", path: home.folder, preset: "starter", workspaceType: "local" };
  await storeCloudEntry(config, cloudEntry(cloud.origin), workspace.id);
});

type Dependencies = NonNullable<AgentContextDiagnosticsInput["dependencies"]>;

/**
 * `dependencies` is set after `overrides` are spread, so it has to come as the first argument;
 * inside `overrides` it would be lost. By default no Orvik origin is linked, and each registration
 * counts as connected.
 */
const run = (dependencies: Dependencies = {}, overrides: Partial<AgentContextDiagnosticsInput> = {}) =>
  runAgentContextDiagnostics({
    ...{ config, workspace, request, inspectRegistration: () => "connected", ...overrides },
    dependencies: { readLinkedOrvikOrigin: async () => null, ...dependencies },
  });

/** Returns the checks that don't pass, without the one that never passes. */
function faults({ checks }: AgentContextDiagnosticsReport): Record<string, string> {
  const found = checks.filter(
    ({ status, id }) => /failed|warning/.test(status) && id !== "engine-plugin-tools",
  );
  // Keyed by check id, so an empty object means that nothing failed or warned, apart from the
  // check left out above.
  return Object.fromEntries(found.map(({ id, code }) => [id, code]));
}

describe("an engine that runs with", () => {
  const rule = (action: string, pattern = "*") => {
    return { ...tidewell, permission: [{ permission: "tidewell-cloud_search_*", pattern, action }] };
  };
  // An agent that is hidden, a subagent, missing or not the default also leaves its tool policy
  // unjudged, so those rows expect this code beside their own.
  const unusable = "effective_connect_tool_policy_unavailable";
  // Holds the marker headings but is not the configured prompt, so its row expects a digest
  // mismatch and not the missing markers of an absent agent.
  const markers = "velmora-legal\n## Legal source of truth\n## Artifacts";
  const elsewhere = "https://h.example/tidewell-extensions-preview.js";

  // A row holds its name, the engine's agents, changes to the engine's config, the expected faults
  // and the reported search permission, which is `unspecified` when left out.
  it.each<[string, unknown, object, Record<string, string>, string?]>([
    ["what it was given", [tidewell], {}, {}],
    ["a rule for one resource", [rule("deny", "tenant-a")], {}, {}],
    ["a rule to ask first", [rule("ask")], {}, {}, "approval-required"],
    [
      "a tool denied",
      [rule("deny")],
      {},
      { "agent-connect-tool-permissions": "required_connect_tools_denied_by_effective_policy" },
      "denied",
    ],
    [
      "a hidden agent",
      [{ ...tidewell, hidden: true }],
      {},
      { "agent-resolution": "effective_tidewell_agent_hidden", "agent-connect-tool-permissions": unusable },
    ],
    [
      "a subagent",
      [{ ...tidewell, mode: "subagent" }],
      {},
      {
        "agent-resolution": "effective_tidewell_agent_not_primary",
        "agent-connect-tool-permissions": unusable,
      },
    ],
    [
      "another default agent",
      [tidewell],
      { default_agent: "build" },
      { "agent-resolution": "effective_default_agent_mismatch", "agent-connect-tool-permissions": unusable },
    ],
    [
      "no agent of ours",
      [{ name: "build" }],
      {},
      {
        "agent-resolution": "effective_tidewell_agent_missing",
        "agent-prompt-markers": "effective_prompt_markers_missing",
        "agent-connect-tool-permissions": unusable,
        "engine-agent": "effective_tidewell_agent_missing",
      },
    ],
    [
      "another prompt",
      [{ ...tidewell, prompt: markers }],
      {},
      { "agent-prompt-markers": "effective_prompt_digest_mismatch" },
    ],
    [
      "a foreign plugin of the same name",
      [tidewell],
      { plugin: [elsewhere] },
      { "plugin-registration": "connect_steering_plugin_missing" },
    ],
  ])("%s", async (_name, agents, overrides, expected, permission) => {
    const inspectEffectiveEngine = async () => ({ config: { ...engineConfig, ...overrides }, agents });
    const report = await run({ inspectEffectiveEngine });
    expect(faults(report)).toEqual(expected);
    const { connectToolPermissions } = report.agent.configuredTidewellAgent;
    expect(connectToolPermissions.searchCapabilities).toBe(permission ?? "unspecified");
    // The same four calls in each row: a fault on the engine's side neither stops nor shortens the
    // work with the cloud.
    expect(cloud.calls).toHaveLength(4);
  });
});

it("takes an engine that talks nonsense for reachable, and shows nothing of it", async () => {
  const inspectEffectiveEngine = async () => ({ config: { private: "word" }, agents: "secret" });
  const report = await run({ inspectEffectiveEngine });
  expect(faults(report)).toMatchObject({ "engine-config": "engine_diagnostics_response_invalid" });
  // Even a malformed answer proves that something answered, so reachability is judged apart from
  // the content.
  expect(report.checks.find(({ id }) => id === "engine-mcp-sync")?.details.engineReachableNow).toBe(true);
  // The quotes belong to the pattern: it looks for whole JSON strings, so a report key such as
  // `secretBearingUrlsIncluded` doesn't match.
  expect(JSON.stringify(report)).not.toMatch(/"private"|"word"|"secret"/);
});

it("sends no credential once the caller has left", async () => {
  const leaving = new AbortController();
  // Aborts in the middle of the run, when the check at its start has already passed. Only a later
  // look at the signal can stop it before the cloud is called.
  const inspectEffectiveEngine = async () => {
    leaving.abort(new Error("left"));
    return { config: engineConfig, agents: [tidewell] };
  };
  await expect(run({ inspectEffectiveEngine, signal: leaving.signal })).rejects.toThrow("left");
  const other = new AbortController();
  const readLinkedOrvikOrigin = async () => {
    other.abort(new Error("left later"));
    return null;
  };
  await expect(run({ readLinkedOrvikOrigin, signal: other.signal })).rejects.toThrow("left later");
  expect(cloud.calls).toEqual([]);
});

it("does not wait for a password store that asks a person", async () => {
  const envelope = { schemaVersion: 1, algorithm: "aes-256-gcm", iv: "a", tag: "a", data: "a" };
  await writeFile(vaultPath(config), JSON.stringify(envelope));
  // This promise never settles, so a run that simply awaited the key would hang until the test
  // times out.
  config.localManagedMcpVaultKey = () => new Promise(() => {});
  const { checks } = await run();
  // Index 1 is the runtime check, by the fixed order in which the report lists its checks.
  expect(checks[1]?.details.managedMcpVaultStatus).toBe("secure-storage-unavailable");
});

it("uses nothing of this computer for a workspace of another server", async () => {
  const untouched = vi.fn();
  // Keeps the workspace id, so the cloud entry stored for it is still there. The run must leave it
  // alone because of the type, not for lack of an entry.
  const remote: WorkspaceInfo = { ...workspace, workspaceType: "remote", remoteType: "tidewell" };
  const dependencies = { inspectEffectiveEngine: untouched, readLinkedOrvikOrigin: untouched };
  const report = await run(dependencies, { workspace: remote });
  expect(report).toMatchObject({ mcps: [], safety: { engineApiReadPerformed: false } });
  expect(faults(report)).toMatchObject({
    "workspace-runtime": "remote_workspace_runtime_not_inspected",
    "connect-steering-scope": "connect_state_unavailable",
    "cloud-tool-catalog": "remote_workspace_unavailable",
  });
  expect(untouched).not.toHaveBeenCalled();
  expect(cloud.calls).toEqual([]);
});

it("tells an address that nobody vouches for from one that another link contradicts", async () => {
  await storeCloudEntry(config, cloudEntry("https://cloud.example"), workspace.id);
  // Both calls look at the same check and differ only in the linked origin. In neither case may
  // the report repeat that origin.
  const catalog = async (linked: string | null) => {
    const report = await run({ readLinkedOrvikOrigin: async () => linked });
    expect(JSON.stringify(report)).not.toContain("linked.example");
    return report.checks.find(({ id }) => id === "cloud-tool-catalog");
  };
  expect((await catalog(null))?.action).toContain("Link this installation");
  expect((await catalog("https://linked.example"))?.message).toContain("configuration mismatch");
});
