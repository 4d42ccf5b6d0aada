// The first and the last check: the request was sound, and the report holds no secret.
import type { AgentContextDiagnosticCheck, AgentContextDiagnosticsRequest } from "@tidewell/types";
import type { EngineEvidence } from "../evidence/engine.ts";
import type { RegistrationEvidence } from "../evidence/registrations.ts";
import type { CloudEndpointTransportResult } from "../probe/agent-context-transport-probe.ts";
import { diagnosticCheck, NO_ACTION } from "./check.ts";

/**
 * The verdict is constant and nothing is tested here, so the caller must have validated the
 * request before it builds this check.
 */
export function requestSafetyCheck({
  organizationConnectionsProbe: { status, totalCount, truncated },
  organizationConnections,
}: AgentContextDiagnosticsRequest): AgentContextDiagnosticCheck {
  // The total comes from the probe and the count from the list itself, so a truncated request
  // shows both figures side by side.
  return diagnosticCheck(
    "request-safety",
    {
      status: "passed",
      evidenceKind: "observed",
      owner: "tidewell-server",
      code: "strict_request_validated",
      message:
        "The request matched the strict diagnostics schema and contained only safe organization summaries.",
      action: NO_ACTION,
    },
    {
      organizationProbeStatus: status,
      organizationConnectionTotalCount: totalCount,
      organizationConnectionCount: organizationConnections.length,
      organizationConnectionsTruncated: truncated,
    },
  );
}

/**
 * The status is fixed as well. What varies is the action and three details: whether the transport
 * probe ran, whether error summaries are included and whether the engine was read.
 */
export function reportSafetyCheck(
  engine: EngineEvidence,
  { failures }: RegistrationEvidence,
  transport: CloudEndpointTransportResult,
): AgentContextDiagnosticCheck {
  // Reading the engine can itself start it, so `engine.wasRead` sets both the caution in the
  // action and `engineBootstrapMayHaveRun`; the check still passes. The details with a literal
  // false are statements about the whole report. Whoever adds such content to another check has to
  // change them here, as nothing computes them.
  return diagnosticCheck(
    "report-safety",
    {
      status: "passed",
      evidenceKind: "derived",
      owner: "tidewell-server",
      code: "sanitized_allowlist_report",
      message:
        "The report contains only allowlisted evidence, bounded sanitized engine error summaries, and credential-free transport metadata; diagnostics did not directly request mutations, provider operations, or capability calls.",
      action: engine.wasRead
        ? "Be aware that reading a cold engine may initialize configured bootstrap or plugin hooks whose side effects this report does not inspect."
        : NO_ACTION,
    },
    {
      rawPromptIncluded: false,
      authorizationHeaderValueIncluded: false,
      providerResponseIncluded: false,
      stackTraceIncluded: false,
      fullUrlIncluded: false,
      credentialFreeTransportProbePerformed: transport.performed,
      sanitizedEngineErrorSummariesIncluded: includesErrorSummaries(failures),
      engineBootstrapMayHaveRun: engine.wasRead,
      engineBootstrapSideEffectsInspected: false,
    },
  );
}

export function includesErrorSummaries(failures: RegistrationEvidence["failures"]): boolean {
  // Only null counts as "no summary", and an empty list of failures gives false.
  return failures.some(({ errorSummary }) => errorSummary !== null);
}
