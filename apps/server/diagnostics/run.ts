// One run of the diagnostics: why the agent of a workspace can or cannot use the organisation's cloud. A run only
// reads, and reports broken things as evidence. It fails only for a bad request, or when nobody waits for it any more.
import { randomUUID } from "node:crypto";
import {
  AGENT_CONTEXT_DIAGNOSTICS_SCHEMA_VERSION,
  type AgentContextDiagnosticCheck,
  type AgentContextDiagnosticsReport,
  type AgentContextDiagnosticsRequest,
  type AgentEvidence,
  type McpEvidence,
} from "@tidewell/types";
import type { WorkspaceInfo } from "../platform/model/types.ts";
import { agentResolutionCheck, promptCheck } from "./checks/agent.ts";
import { cloudCatalogCheck } from "./checks/cloud-catalog.ts";
import { cloudDifferentialCheck } from "./checks/cloud-differential.ts";
import { cloudEndpointTransportCheck } from "./checks/cloud-transport.ts";
import { connectSteeringCheck } from "./checks/connect.ts";
import { engineAgentCheck, engineConfigCheck } from "./checks/engine.ts";
import { mcpInventoryCheck, mcpStatusCheck, mcpSyncCheck } from "./checks/mcp.ts";
import { organizationCheck } from "./checks/organization.ts";
import { pluginRegistrationCheck, pluginToolsCheck } from "./checks/plugins.ts";
import { runtimeHealthCheck } from "./checks/runtime.ts";
import { includesErrorSummaries, reportSafetyCheck, requestSafetyCheck } from "./checks/safety.ts";
import { toolPermissionsCheck } from "./checks/tool-permissions.ts";
import { elapsed } from "./evidence/clock.ts";
import { type DiagnosticsEvidence, type EvidenceSources, gatherEvidence } from "./evidence/gather.ts";
import { mcpEvidence } from "./evidence/mcp-inventory.ts";
import { createDiagnosticTextGate, type DiagnosticTextGate } from "./text-safety.ts";

/**
 * The sources that a caller may replace. Picked from `EvidenceSources`, so their types can't drift
 * from what the gathering takes.
 */
type SourceOverrides = Pick<
  EvidenceSources,
  "inspectEffectiveEngine" | "readLinkedOrvikOrigin" | "fetchImpl"
>;

export interface AgentContextDiagnosticsInput
  extends Pick<EvidenceSources, "config" | "workspace" | "inspectRegistration"> {
  /** The request, still unchecked. */
  request: unknown;
  dependencies?: SourceOverrides & {
    signal?: AbortSignal;
    now?: () => number;
    uuid?: () => string;
  };
}

/**
 * Splits the input by destructuring: `signal`, `now` and `uuid` steer the run itself, while what
 * remains of the input and of the dependencies becomes `sources` and `overrides` for the
 * gathering.
 */
export async function runAgentContextDiagnostics({
  request: body,
  dependencies: { signal, now = Date.now, uuid = randomUUID, ...overrides } = {},
  ...sources
}: AgentContextDiagnosticsInput): Promise<AgentContextDiagnosticsReport> {
  // One gate serves the whole run. It remembers the texts it has judged, so labels made for the
  // checks are not judged again when the report is parsed.
  const gate = createDiagnosticTextGate();
  // Parsing comes before any reading: a bad request throws here and touches neither the engine nor
  // the cloud. A caller who has already left gets the signal's own reason thrown on the next line.
  const request = gate.schemas.request.parse(body);
  signal?.throwIfAborted();

  const clock = { now, signal };
  const startedMs = now();
  // Drawn once, as the gathering and the report have to carry the same id.
  const runId = uuid();
  // `overrides` are spread last, so an injected source wins over one of the same name. All reading
  // happens in this call; what follows only turns its result into the report.
  const evidence = await gatherEvidence({ ...sources, ...overrides }, { id: runId, clock, gate });
  const checks = buildChecks(request, sources.workspace, evidence, gate);
  // The first in list order, not the gravest. If both the agent's resolution and its tool
  // permissions fail, the report names the resolution, which stands earlier in `buildChecks`.
  const firstFailed = checks.find(({ status }) => status === "failed");
  // Matters only when nothing failed: one failed check and three warnings make `failed`, one
  // warning alone makes `warning`. Any other status counts as passed in the overall result.
  const warns = checks.some(({ status }) => status === "warning");
  // The finished report has to pass its own schema, or the run throws instead of returning it.
  // Text from outside therefore goes through `gate.label` first, with a fixed name where no label
  // is left.
  return gate.schemas.report.parse({
    schemaVersion: AGENT_CONTEXT_DIAGNOSTICS_SCHEMA_VERSION,
    runId,
    startedAt: new Date(startedMs).toISOString(),
    completedAt: new Date(now()).toISOString(),
    durationMs: elapsed(clock, startedMs),
    overall: firstFailed ? "failed" : warns ? "warning" : "passed",
    firstFailedCheck: firstFailed?.id ?? null,
    workspace: workspaceSection(sources.workspace, evidence, gate),
    checks,
    agent: agentSection(evidence, gate),
    mcps: mcpSection(evidence, gate),
    connect: connectSection(evidence),
    observedCloudToolIds: evidence.catalog.toolIds,
    organizationConnectionsProbe: request.organizationConnectionsProbe,
    organizationConnections: request.organizationConnections.map((connection) => ({
      ...connection,
      id: gate.label(connection.id, 160) ?? "unknown-connection",
      name: gate.label(connection.name, 160) ?? "Unnamed connection",
    })),
    safety: safetySection(evidence),
  });
}

/** Builds the checks in the order of the contract. */
function buildChecks(
  request: AgentContextDiagnosticsRequest,
  workspace: WorkspaceInfo,
  evidence: DiagnosticsEvidence,
  gate: DiagnosticTextGate,
): AgentContextDiagnosticCheck[] {
  const { engine, runtime, agent, plugins, connect, mcps, policy, registrations } = evidence;
  const { catalog, transport, isTransportProven } = evidence;
  // The order is part of the result: it decides `firstFailedCheck`, and readers may pick a check
  // by its position. Nothing is awaited here, so a check that needs a new fact has to get it from
  // `gatherEvidence`.
  return [
    requestSafetyCheck(request),
    runtimeHealthCheck(workspace, engine.isConfigured, runtime, gate),
    connectSteeringCheck(connect),
    agentResolutionCheck(agent, engine, runtime),
    promptCheck(agent, engine),
    toolPermissionsCheck(policy, mcps.layers, engine),
    pluginRegistrationCheck(plugins, engine, evidence.hasLostPlugin),
    mcpInventoryCheck(mcps, engine, gate),
    engineConfigCheck(engine),
    engineAgentCheck(engine),
    pluginToolsCheck(plugins, engine),
    mcpSyncCheck(registrations, engine),
    mcpStatusCheck(engine),
    cloudCatalogCheck(catalog),
    cloudDifferentialCheck(catalog, engine.isReachable),
    cloudEndpointTransportCheck(transport, isTransportProven),
    organizationCheck(request),
    reportSafetyCheck(engine, registrations, transport),
  ];
}

function workspaceSection(
  { id, name, workspaceType, remoteType }: WorkspaceInfo,
  { engine }: DiagnosticsEvidence,
  gate: DiagnosticTextGate,
): AgentContextDiagnosticsReport["workspace"] {
  // A label is null when no visible text is left, as with an empty name or one of zero-width
  // characters. The fallbacks keep both fields filled.
  return {
    id: gate.label(id, 160) ?? "unknown-workspace",
    name: gate.label(name, 240) ?? "Unnamed workspace",
    type: workspaceType,
    remoteType: remoteType ?? null,
    engineConfigured: engine.isConfigured,
  };
}

function agentSection(
  { engine: { snapshot }, agent, plugins, policy }: DiagnosticsEvidence,
  gate: DiagnosticTextGate,
): AgentEvidence {
  const { configured, effective, defaultAgent, prompt } = agent;
  // Only the configuration can tell that an agent is disabled, so this counts just without an
  // engine snapshot. It outranks `isPresent`: a configured agent with `disable: true` is reported
  // as `configured-disabled`, not as `present`.
  const isDisabled = !snapshot && configured?.disable === true;
  // A snapshot outweighs the configuration: an agent that is configured but absent from the
  // running engine is `missing`.
  const isPresent = (snapshot ? effective : configured) !== null;
  return {
    evidenceSource: snapshot ? "effective-engine" : "configured-intent",
    defaultAgent: gate.label(defaultAgent, 160),
    configuredTidewellAgent: {
      state: isDisabled ? "configured-disabled" : isPresent ? "present" : "missing",
      mode: effective ? effective.mode : agentMode(configured?.mode),
      prompt,
      connectToolPermissions: policy.reported,
    },
    pluginLabels: plugins.labels,
  };
}

/**
 * The configured mode can be any value. Only the three exact words pass; a missing mode or
 * `"Primary"` becomes null.
 */
function agentMode(mode: unknown): AgentEvidence["configuredTidewellAgent"]["mode"] {
  return mode === "subagent" || mode === "primary" || mode === "all" ? mode : null;
}

function mcpSection({ mcps, registrations }: DiagnosticsEvidence, gate: DiagnosticTextGate): McpEvidence[] {
  // Keyed by name; if a name occurs twice, the later registration counts.
  const statuses = new Map(registrations.all.map(({ name, inspection }) => [name, inspection.status]));
  return mcps.reported.map((item) => {
    // Only entries from `config.remote` are looked up. An entry of the same name from another
    // source would otherwise show a status that isn't its own; it gets `not-applicable`, as does a
    // remote entry without a registration.
    const status = item.source === "config.remote" ? statuses.get(item.name) : undefined;
    return mcpEvidence(item, status ?? "not-applicable", gate);
  });
}

function connectSection({ connect }: DiagnosticsEvidence): AgentContextDiagnosticsReport["connect"] {
  const { snapshot, branch, isCloudSelected, hasDrifted } = connect;
  return {
    stateStatus: snapshot.status,
    connectEnabled: snapshot.connectEnabled,
    expectedBranch: branch,
    globalCloudMcpPresent: snapshot.cloudMcpPresent,
    selectedWorkspaceCloudMcpPresent: isCloudSelected,
    crossWorkspaceSteeringDrift: hasDrifted,
  };
}

function safetySection({
  engine,
  registrations,
  catalog,
  transport,
}: DiagnosticsEvidence): AgentContextDiagnosticsReport["safety"] {
  // The literals are statements about how a run works, and nothing here measures them. Whoever
  // lets a run do more, such as call a tool or change the configuration, has to change the
  // matching one by hand. The other fields follow the evidence of this run.
  return {
    diagnosticsWorkspaceRuntimeConfigurationReadOnly: true,
    cloudCatalogToolsListPerformed: catalog.toolsListPerformed,
    credentialFreeTransportProbePerformed: transport.performed,
    cloudSessionCleanupRequested: catalog.cleanupAttempted,
    directNonCloudMcpFetchPerformed: false,
    directMcpToolCallPerformed: false,
    directProviderOperationPerformed: false,
    directConfigurationMutationPerformed: false,
    directEphemeralCredentialMintPerformed: false,
    engineApiReadPerformed: engine.wasRead,
    engineBootstrapMayHaveRun: engine.wasRead,
    engineBootstrapSideEffectsInspected: false,
    authSessionActivityMayBeRecorded: true,
    tokenValuesIncluded: false,
    authorizationHeaderValuesIncluded: false,
    credentialValuesIncluded: false,
    rawPromptsIncluded: false,
    providerResponsesIncluded: false,
    stackTracesIncluded: false,
    rawEngineErrorsIncluded: false,
    sanitizedEngineErrorSummariesIncluded: includesErrorSummaries(registrations.failures),
    secretBearingUrlsIncluded: false,
    inputStrictlyValidated: true,
  };
}
