import { randomUUID } from "node:crypto";
import { expect, it } from "vitest";
import {
  AGENT_CONTEXT_DIAGNOSTIC_CHECK_IDS,
  type AgentContextDiagnosticsReport,
  type AgentContextDiagnosticsRequest,
  agentContextDiagnosticCheckSchema,
  agentContextDiagnosticsReportSchema,
  agentContextDiagnosticsRequestSchema,
  type McpEvidence,
} from "./agent-context-diagnostics.ts";

type Connection = AgentContextDiagnosticsRequest["organizationConnections"][number];

const connection = (fields: Partial<Connection> = {}): Connection => ({
  ...{ id: "shared.connection", name: "Customer docs", credentialMode: "shared", missingFeatureCount: 0 },
  ...{ connected: true, connectedForMe: false, needsReconnect: false },
  ...fields,
});

function request(
  organizationConnections: Connection[],
  probe: Partial<AgentContextDiagnosticsRequest["organizationConnectionsProbe"]> = {},
): AgentContextDiagnosticsRequest {
  const totalCount = organizationConnections.length;
  return {
    organizationConnectionsProbe: { status: "observed", code: null, totalCount, truncated: false, ...probe },
    organizationConnections,
  };
}

/** Returns each violation with its path and message. */
function refusals(
  schema: typeof agentContextDiagnosticsRequestSchema | typeof agentContextDiagnosticsReportSchema,
  document: unknown,
): string[] {
  const { error } = schema.safeParse(document);
  return (error?.issues ?? []).map(({ path, message }) => `${path.join(".")}: ${message}`);
}

it("takes a request whose probe and rows agree", () => {
  const two = [connection(), connection({ id: "member.connection", credentialMode: "per_member" })];
  const unobserved = { code: null, totalCount: 0 };
  const cases: [AgentContextDiagnosticsRequest, string[]][] = [
    [request(two), []],
    [request(two, { totalCount: 5, truncated: true }), []],
    [request([], { status: "skipped", code: "signed_out" }), []],
    [
      request(two, { totalCount: 5 }),
      ["organizationConnectionsProbe.truncated: truncated must describe whether observed rows were omitted"],
    ],
    [
      request(two, { totalCount: 1 }),
      [
        "organizationConnectionsProbe.totalCount: observed totalCount cannot be smaller than the reported rows",
      ],
    ],
    [
      request(two, { status: "unavailable", code: "list_failed", totalCount: 0 }),
      ["organizationConnections: organization connection rows require an observed organization probe"],
    ],
    [
      request([], { ...unobserved, status: "unavailable" }),
      ["organizationConnectionsProbe.code: unavailable probes require list_failed"],
    ],
    [
      request([], { ...unobserved, status: "skipped" }),
      ["organizationConnectionsProbe.code: skipped probes require a skipped code"],
    ],
    [
      request([], { status: "skipped", code: "signed_out", truncated: true }),
      ["organizationConnectionsProbe.totalCount: unobserved probes cannot report connection counts"],
    ],
    [
      request([], { code: "signed_out" }),
      ["organizationConnectionsProbe.code: observed probes cannot have an error code"],
    ],
    [
      request([connection(), connection()]),
      ["organizationConnections.1.id: organization connection IDs must be unique"],
    ],
  ];
  for (const [document, expected] of cases) {
    expect(refusals(agentContextDiagnosticsRequestSchema, document)).toEqual(expected);
  }
});

it("refuses requests with unknown fields, or with credentials as names", () => {
  const refused = [
    { ...request([]), more: 1 },
    ...["a\u202eb", "Be\u200barer x", "/etc/passwd", " ", ""].map((name) => request([connection({ name })])),
    ...["tw_mcp_at_a", "eyJ.a.b", "a b", ""].map((id) => request([connection({ id })])),
  ];
  const accepted = refused.filter(
    (document) => agentContextDiagnosticsRequestSchema.safeParse(document).success,
  );
  expect(accepted).toEqual([]);
});

const cloudEntry: McpEvidence = {
  ...{ name: "tidewell-cloud", source: "config.remote", type: "remote", enabled: true },
  ...{ disabledByTools: false, origin: "https://h.test", path: "/deployment/mcp/agent", hasHeaders: true },
  ...{ oauthMode: "disabled", syncStatus: "failed", liveEngineStatus: "unavailable" },
};

/** Makes the report of a run that has sent nothing to the outside. */
function report(): AgentContextDiagnosticsReport {
  const isEngineCheck = (id: string) => id === "engine-config" || id === "engine-agent";
  return {
    schemaVersion: 2,
    runId: randomUUID(),
    startedAt: "2026-01-02T03:04:05.678Z",
    completedAt: "2026-01-02T03:04:06Z",
    ...{ durationMs: 322, overall: "warning", firstFailedCheck: null },
    workspace: { id: "w", name: "W", type: "remote", remoteType: "tidewell", engineConfigured: false },
    checks: AGENT_CONTEXT_DIAGNOSTIC_CHECK_IDS.map((id) => ({
      id,
      status: isEngineCheck(id) ? "warning" : "passed",
      evidenceKind: isEngineCheck(id) ? "unavailable" : "derived",
      ...{ owner: "tidewell-server", code: "code", message: "Found.", action: "None.", durationMs: 0 },
      details: {},
    })),
    agent: {
      evidenceSource: "configured-intent",
      defaultAgent: null,
      configuredTidewellAgent: {
        ...{ state: "missing", mode: null },
        prompt: {
          length: 0,
          sha256: null,
          markers: { searchCapabilities: false, executeCapability: false, artifacts: false },
        },
        connectToolPermissions: {
          searchCapabilities: "unspecified",
          executeCapability: "unspecified",
          deniedRelevantToolCount: null,
        },
      },
      pluginLabels: [],
    },
    mcps: [],
    connect: {
      ...{ stateStatus: "missing", connectEnabled: false, expectedBranch: "extensions-only" },
      ...{ globalCloudMcpPresent: false, selectedWorkspaceCloudMcpPresent: false },
      crossWorkspaceSteeringDrift: false,
    },
    observedCloudToolIds: [],
    ...request([], { status: "skipped", code: "remote_workspace_privacy" }),
    safety: {
      diagnosticsWorkspaceRuntimeConfigurationReadOnly: true,
      ...{ cloudCatalogToolsListPerformed: false, credentialFreeTransportProbePerformed: false },
      ...{ cloudSessionCleanupRequested: false, directNonCloudMcpFetchPerformed: false },
      ...{ directMcpToolCallPerformed: false, directProviderOperationPerformed: false },
      ...{ directConfigurationMutationPerformed: false, directEphemeralCredentialMintPerformed: false },
      ...{ engineApiReadPerformed: false, engineBootstrapMayHaveRun: false },
      ...{ engineBootstrapSideEffectsInspected: false, authSessionActivityMayBeRecorded: true },
      ...{ tokenValuesIncluded: false, authorizationHeaderValuesIncluded: false },
      ...{ credentialValuesIncluded: false, rawPromptsIncluded: false, providerResponsesIncluded: false },
      ...{ stackTracesIncluded: false, rawEngineErrorsIncluded: false, secretBearingUrlsIncluded: false },
      ...{ sanitizedEngineErrorSummariesIncluded: false, inputStrictlyValidated: true },
    },
  };
}

const UNAVAILABLE = "engine config and agent checks require unavailable warnings when no engine API read ran";

it("refuses reports that claim what they do not show", () => {
  const cases: [(document: AgentContextDiagnosticsReport) => void, string[]][] = [
    [() => {}, []],
    [
      ({ checks }) => checks.splice(1, 2, ...checks.slice(1, 3).reverse()),
      [
        "checks.1.id: checks must use canonical diagnostic order",
        "checks.2.id: checks must use canonical diagnostic order",
      ],
    ],
    [
      ({ checks }) => Object.assign(checks[3] ?? {}, { status: "failed" }),
      [
        "overall: overall must match the highest-severity check",
        "firstFailedCheck: firstFailedCheck must identify the first failed check",
      ],
    ],
    [
      ({ checks }) => Object.assign(checks[8] ?? {}, { evidenceKind: "derived" }),
      [`checks.8: ${UNAVAILABLE}`],
    ],
    [
      ({ agent }) => Object.assign(agent, { evidenceSource: "effective-engine" }),
      [
        "agent.evidenceSource: effective engine evidence requires an engine API read",
        "checks: effective engine evidence requires an observed engine configuration",
        "checks: effective engine evidence requires an observed agent response",
      ],
    ],
    [
      ({ safety }) => Object.assign(safety, { engineApiReadPerformed: true }),
      [
        "safety.engineBootstrapMayHaveRun: engine bootstrap possibility must track whether an engine API read was attempted",
      ],
    ],
    [
      ({ mcps }) => mcps.push({ ...cloudEntry, source: "engine.config" }),
      ["mcps: engine configuration MCP sources require effective engine evidence"],
    ],
    [
      ({ observedCloudToolIds }) => observedCloudToolIds.push("search_capabilities"),
      ["observedCloudToolIds: observed cloud tools require a completed cloud tools/list request"],
    ],
    [
      ({ safety }) => Object.assign(safety, { cloudCatalogToolsListPerformed: true }),
      ["mcps: cloud handshake evidence requires the retained runtime TideWell Cloud entry"],
    ],
    [
      ({ safety, mcps, observedCloudToolIds }) => {
        Object.assign(safety, { cloudCatalogToolsListPerformed: true });
        mcps.push(cloudEntry);
        observedCloudToolIds.push("search_capabilities", "execute_capability", "search_capabilities");
      },
      ["observedCloudToolIds.2: tool IDs must be unique"],
    ],
  ];
  for (const [change, expected] of cases) {
    const document = report();
    change(document);
    expect(refusals(agentContextDiagnosticsReportSchema, document)).toEqual(expected);
  }
});

it("bounds the details of a check", () => {
  const accepts = (details: object) =>
    agentContextDiagnosticCheckSchema.safeParse({ ...report().checks[0], details }).success;
  const keys = (count: number) =>
    Object.fromEntries(Array.from({ length: count }, (_, index) => [`k${index}`, 0]));
  expect([keys(30), { a: "https://h.test" }, { a: ["b"], c: null, d: 0.5 }, { a: [] }].map(accepts)).toEqual([
    ...[true, true, true, true],
  ]);
  expect(
    [
      ...[keys(31), { a: "https://h.test/x" }, { a: [1] }, { a: { b: 1 } }, { a: Number.POSITIVE_INFINITY }],
      ...[{ "to\u202eken": 1 }, { a: ["token=x"] }, { a: [{ name: "b" }] }],
    ].map(accepts),
  ).toEqual(Array.from({ length: 8 }, () => false));
});
