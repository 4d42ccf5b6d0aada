// The two documents of an agent-context diagnostics run: a client's request and the report. Server and clients check
// both with these schemas. Unknown fields and unsafe texts are refused.
import * as z from "zod";
import {
  isAgentContextDiagnosticTextSafe,
  isCloudMcpPathSafe,
  isDiagnosticOriginSafe,
  MAX_DIAGNOSTIC_TEXT_LENGTH,
} from "./agent-context-diagnostic-text.ts";
import { connectionRules, probeRules, type Refusal, reportRules } from "./agent-context-diagnostics-rules.ts";

export const AGENT_CONTEXT_DIAGNOSTICS_SCHEMA_VERSION = 2;

/** The checks in their order in a report. */
export const AGENT_CONTEXT_DIAGNOSTIC_CHECK_IDS = [
  "request-safety",
  "workspace-runtime",
  "connect-steering-scope",
  "agent-resolution",
  "agent-prompt-markers",
  "agent-connect-tool-permissions",
  "plugin-registration",
  "mcp-inventory",
  "engine-config",
  "engine-agent",
  "engine-plugin-tools",
  "engine-mcp-sync",
  "engine-mcp-status",
  "cloud-tool-catalog",
  "cloud-endpoint-differential",
  "cloud-endpoint-transport",
  "organization-connections",
  "report-safety",
] as const;

/** Greatest length of an origin, and of a cloud MCP path, in a report. */
export const MAX_DIAGNOSTIC_ENDPOINT_LENGTH = 240;

const count = z.int().min(0);

const checkId = z.enum(AGENT_CONTEXT_DIAGNOSTIC_CHECK_IDS);

const transportCause = z.enum([
  "tls_incomplete_chain",
  "tls_untrusted_ca",
  "tls_hostname_mismatch",
  "tls_expired",
  "tls_error",
  "dns_error",
  "connection_refused",
  "connection_reset",
  "timeout",
  "http_error",
  "auth_error",
  "unknown",
]);

const registrationStatus = z.enum([
  "connected",
  "disabled",
  "failed",
  "needs-auth",
  "needs-client-registration",
  "not-recorded",
]);

const toolPermission = z.enum(["allowed", "approval-required", "denied", "unspecified"]);

const origin = z
  .string()
  .max(MAX_DIAGNOSTIC_ENDPOINT_LENGTH)
  .refine(isDiagnosticOriginSafe, "diagnostic origins must exclude path, query, hash, and credentials");

const cloudMcpPath = z
  .string()
  .max(MAX_DIAGNOSTIC_ENDPOINT_LENGTH)
  .refine(isCloudMcpPathSafe, "cloud MCP paths must end in /mcp/agent and exclude query or hash");

const toolId = z
  .string()
  .max(160)
  .regex(/^[A-Za-z][\w.:-]*$/);

const toolIds = z
  .array(toolId)
  .max(100)
  .superRefine((ids, context) =>
    refuse(
      context,
      repeated(ids, "tool IDs must be unique", (index) => [index]),
    ),
  );

const connectionsProbe = z
  .strictObject({
    status: z.enum(["observed", "unavailable", "skipped"]),
    code: z.enum(["signed_out", "list_failed", "not_attempted", "remote_workspace_privacy"]).nullable(),
    totalCount: count.max(1_000_000),
    truncated: z.boolean(),
  })
  .superRefine((probe, context) => refuse(context, probeRules(probe)));

const promptEvidence = z.strictObject({
  length: count,
  sha256: z
    .string()
    .regex(/^[0-9a-f]{64}$/)
    .nullable(),
  markers: z.strictObject({
    searchCapabilities: z.boolean(),
    executeCapability: z.boolean(),
    artifacts: z.boolean(),
  }),
});

const connectEvidence = z.strictObject({
  stateStatus: z.enum(["available", "missing", "invalid", "unreadable"]),
  connectEnabled: z.boolean(),
  expectedBranch: z.enum(["cloud-active", "cloud-disconnected", "extensions-only"]),
  globalCloudMcpPresent: z.boolean(),
  selectedWorkspaceCloudMcpPresent: z.boolean(),
  crossWorkspaceSteeringDrift: z.boolean(),
});

/** Promises about a run. Those with a fixed value hold for every run. */
const safety = z.strictObject({
  diagnosticsWorkspaceRuntimeConfigurationReadOnly: z.literal(true),
  cloudCatalogToolsListPerformed: z.boolean(),
  credentialFreeTransportProbePerformed: z.boolean(),
  cloudSessionCleanupRequested: z.boolean(),
  directNonCloudMcpFetchPerformed: z.literal(false),
  directMcpToolCallPerformed: z.literal(false),
  directProviderOperationPerformed: z.literal(false),
  directConfigurationMutationPerformed: z.literal(false),
  directEphemeralCredentialMintPerformed: z.literal(false),
  engineApiReadPerformed: z.boolean(),
  engineBootstrapMayHaveRun: z.boolean(),
  engineBootstrapSideEffectsInspected: z.literal(false),
  authSessionActivityMayBeRecorded: z.literal(true),
  tokenValuesIncluded: z.literal(false),
  authorizationHeaderValuesIncluded: z.literal(false),
  credentialValuesIncluded: z.literal(false),
  rawPromptsIncluded: z.literal(false),
  providerResponsesIncluded: z.literal(false),
  stackTracesIncluded: z.literal(false),
  rawEngineErrorsIncluded: z.literal(false),
  sanitizedEngineErrorSummariesIncluded: z.boolean(),
  secretBearingUrlsIncluded: z.literal(false),
  inputStrictlyValidated: z.literal(true),
});

/**
 * Makes the schemas. Judging a text takes time, so a caller that has judged the same texts before should pass a
 * predicate that remembers.
 */
export function createAgentContextDiagnosticsSchemas(isTextSafe: (text: string) => boolean) {
  const text = (max = MAX_DIAGNOSTIC_TEXT_LENGTH, isAccepted = isTextSafe) =>
    z
      .string()
      .max(max)
      .refine(isAccepted, "diagnostic text cannot contain controls, credentials, URLs, or absolute paths");
  const label = (max: number) => text(max).min(1);

  const registrationFailure = z.strictObject({
    name: label(160),
    status: registrationStatus,
    source: z.enum(["transport_failure", "engine_status"]).nullable(),
    recordAgeMs: count.nullable(),
    errorSummary: text(400).nullable(),
    transportCause: transportCause.nullable(),
    engineReachableNow: z.boolean(),
  });

  const servedChainEntry = z.strictObject({
    subjectCN: text(120).nullable(),
    issuerCN: text(120).nullable(),
    selfIssued: z.boolean(),
    notAfter: text(120).nullable(),
  });

  const check = z.strictObject({
    id: checkId,
    status: z.enum(["passed", "warning", "failed", "skipped"]),
    evidenceKind: z.enum(["observed", "client-observed", "expected", "derived", "unavailable"]),
    owner: z.enum([
      "tidewell-client",
      "tidewell-server",
      "opencode-engine",
      "network-admin",
      "organization-admin",
      "member",
      "member-and-organization-admin",
      "tidewell-support",
    ]),
    code: label(120),
    message: label(500),
    action: label(500),
    details: z
      .record(
        label(80),
        z.union([
          text(MAX_DIAGNOSTIC_TEXT_LENGTH, (value) => isTextSafe(value) || origin.safeParse(value).success),
          z.number(),
          z.boolean(),
          z.null(),
          z.array(text()).max(100),
          z.array(registrationFailure).max(100),
          z.array(servedChainEntry).max(5),
        ]),
      )
      .refine((details) => Object.keys(details).length <= 30, "details may contain at most 30 keys"),
    durationMs: count,
  });

  const agentEvidence = z.strictObject({
    evidenceSource: z.enum(["effective-engine", "configured-intent"]),
    defaultAgent: text(160).nullable(),
    configuredTidewellAgent: z.strictObject({
      state: z.enum(["present", "missing", "configured-disabled"]),
      mode: z.enum(["subagent", "primary", "all"]).nullable(),
      prompt: promptEvidence,
      connectToolPermissions: z.strictObject({
        searchCapabilities: toolPermission,
        executeCapability: toolPermission,
        deniedRelevantToolCount: count.nullable(),
      }),
    }),
    pluginLabels: z.array(label(160)).max(100),
  });

  const mcpEvidence = z.strictObject({
    name: label(160),
    source: z.enum(["engine.config", "config.project", "config.global", "config.remote"]),
    type: z.enum(["local", "remote", "unknown"]),
    enabled: z.boolean(),
    disabledByTools: z.boolean(),
    origin: origin.nullable(),
    path: cloudMcpPath.nullable(),
    hasHeaders: z.boolean(),
    oauthMode: z.enum(["auto", "configured", "disabled", "none", "unknown"]),
    syncStatus: z.enum([...registrationStatus.options, "not-applicable"]),
    liveEngineStatus: z.literal("unavailable"),
  });

  const connectionSummary = z.strictObject({
    id: z
      .string()
      .max(160)
      .regex(/^[\w.:-]+$/)
      .refine(isTextSafe, "connection IDs cannot contain credentials or token-shaped values"),
    name: z
      .string()
      .min(1)
      .max(160)
      .refine((name) => name.trim() !== "", "connection names cannot be blank")
      .refine(isTextSafe, "connection names cannot contain controls, credentials, URLs, or absolute paths"),
    credentialMode: z.enum(["shared", "per_member"]),
    connected: z.boolean(),
    connectedForMe: z.boolean(),
    needsReconnect: z.boolean(),
    missingFeatureCount: count.max(100),
  });

  const observedConnections = {
    organizationConnectionsProbe: connectionsProbe,
    organizationConnections: z.array(connectionSummary).max(200),
  };

  const request = z.strictObject(observedConnections).superRefine((document, context) => {
    const ids = document.organizationConnections.map(({ id }) => id);
    refuse(context, [
      ...connectionRules(document),
      ...repeated(ids, "organization connection IDs must be unique", (index) => [
        "organizationConnections",
        index,
        "id",
      ]),
    ]);
  });

  const report = z
    .strictObject({
      schemaVersion: z.literal(AGENT_CONTEXT_DIAGNOSTICS_SCHEMA_VERSION),
      runId: z.uuid(),
      startedAt: z.iso.datetime(),
      completedAt: z.iso.datetime(),
      durationMs: count,
      overall: z.enum(["passed", "warning", "failed"]),
      firstFailedCheck: checkId.nullable(),
      workspace: z.strictObject({
        id: label(160),
        name: label(240),
        type: z.enum(["local", "remote"]),
        remoteType: z.enum(["opencode", "tidewell"]).nullable(),
        engineConfigured: z.boolean(),
      }),
      checks: z.array(check).length(AGENT_CONTEXT_DIAGNOSTIC_CHECK_IDS.length),
      agent: agentEvidence,
      mcps: z.array(mcpEvidence).max(200),
      connect: connectEvidence,
      observedCloudToolIds: toolIds,
      ...observedConnections,
      safety,
    })
    .superRefine((document, context) =>
      refuse(context, reportRules(document, AGENT_CONTEXT_DIAGNOSTIC_CHECK_IDS)),
    );

  return {
    request,
    report,
    check,
    agentEvidence,
    mcpEvidence,
    connectionSummary,
    registrationFailure,
    servedChainEntry,
  };
}

/** Returns a refusal for each id that is repeated. */
function repeated(
  ids: readonly string[],
  message: string,
  pathOf: (index: number) => Refusal["path"],
): Refusal[] {
  return ids.flatMap((id, index) => (ids.indexOf(id) < index ? [{ path: pathOf(index), message }] : []));
}

function refuse(context: z.RefinementCtx<unknown>, refusals: readonly Refusal[]): void {
  for (const { path, message } of refusals) context.addIssue({ code: "custom", path: [...path], message });
}

const schemas = createAgentContextDiagnosticsSchemas(isAgentContextDiagnosticTextSafe);

export const agentContextDiagnosticsRequestSchema = schemas.request;
export const agentContextDiagnosticsReportSchema = schemas.report;
export const agentContextDiagnosticCheckSchema = schemas.check;
export const agentContextAgentEvidenceSchema = schemas.agentEvidence;
export const agentContextMcpEvidenceSchema = schemas.mcpEvidence;
export const agentContextOrganizationConnectionSummarySchema = schemas.connectionSummary;

type Schemas = typeof schemas;

export type AgentContextDiagnosticsRequest = z.infer<Schemas["request"]>;
export type AgentContextDiagnosticsReport = z.infer<Schemas["report"]>;
export type AgentContextDiagnosticCheck = z.infer<Schemas["check"]>;
export type AgentContextDiagnosticCheckId = z.infer<typeof checkId>;
export type AgentEvidence = z.infer<Schemas["agentEvidence"]>;
export type PromptEvidence = z.infer<typeof promptEvidence>;
export type McpEvidence = z.infer<Schemas["mcpEvidence"]>;
export type ConnectEvidence = z.infer<typeof connectEvidence>;
export type OrganizationConnectionsProbe = z.infer<typeof connectionsProbe>;
export type OrganizationConnectionSummary = z.infer<Schemas["connectionSummary"]>;
export type RegistrationFailureDetail = z.infer<Schemas["registrationFailure"]>;
export type ServedChainEntry = z.infer<Schemas["servedChainEntry"]>;
export type TransportCause = z.infer<typeof transportCause>;
