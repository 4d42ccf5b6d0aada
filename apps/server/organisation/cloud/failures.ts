// Makes failure records, and derives the failure from an engine's answers.

import { errorMessage } from "@tidewell/base/errors.ts";
import { isRecord } from "@tidewell/base/values.ts";
import type { EngineMcpSyncFailure } from "../../engine/sync/mcp/mcp-state.ts";
import type { McpToolDeny } from "../../mcp/entries/tool-denies.ts";
import {
  sanitizeDiagnosticString,
  sanitizeDiagnosticValue,
} from "../../platform/redaction/diagnostic-text.ts";
import type {
  CloudMcpFailure,
  CloudMcpFailureInput,
  CloudMcpFailureStage,
  CloudMcpPhase,
} from "./contracts.ts";
import { CLOUD_MCP_FAILURES } from "./failure-catalogue.ts";

export interface DiagnosticIds {
  requestId?: string;
  referenceId?: string;
}

/** The status of the entry `tidewell-cloud` in the engine's map of MCP servers. */
export interface CloudEntryStatus {
  status: string;
  error?: string;
}

export function failure(input: CloudMcpFailureInput): CloudMcpFailure {
  const { code, stage, retryable, recommendedAction, message, aliases = [], details } = input;
  return {
    code,
    stage,
    retryable,
    recommendedAction,
    message,
    ...(aliases.length > 0 && { aliases: aliases.map(sanitizeDiagnosticString) }),
    ...extractDiagnosticIds(details),
    ...(details !== undefined && { details: sanitizeDiagnosticValue(details) }),
  };
}

/** Finds the ids by which support can look up a request, anywhere in the value. */
export function extractDiagnosticIds(value: unknown): DiagnosticIds {
  const found: DiagnosticIds = {};
  collectIds(value, found);
  return found;
}

/** Makes the failure for a call that the engine answered without data. */
export function opencodeRequestFailure(
  stage: CloudMcpFailureStage,
  path: string,
  response: { status: number } | undefined,
  error: unknown,
): CloudMcpFailure {
  const status = response?.status;
  const hasServerFault = status !== undefined && status >= 500;
  const details = { path, status, error };
  if (stage === "engine_delivery") {
    const { mcpStatusUnreachable, mcpStatusRefused } = CLOUD_MCP_FAILURES;
    return failure({ ...(hasServerFault ? mcpStatusUnreachable : mcpStatusRefused), details });
  }
  if (stage === "tool_registration" && (status === 404 || status === 405)) {
    return failure({ ...CLOUD_MCP_FAILURES.toolIdsUnsupported, details });
  }
  const { providersUnavailable, toolIdsUnavailable } = CLOUD_MCP_FAILURES;
  return failure({
    ...(stage === "provider_projection" ? providersUnavailable : toolIdsUnavailable),
    stage,
    ...(hasServerFault && { retryable: true, recommendedAction: "Retry after OpenCode is healthy" }),
    details,
  });
}

/** Makes the failure for a call to the engine that failed or took too long. */
export function thrownOpencodeFailure(
  stage: CloudMcpFailureStage,
  path: string,
  error: unknown,
): CloudMcpFailure {
  return failure({
    ...CLOUD_MCP_FAILURES.engineUnreachable,
    stage,
    details: { path, error: errorMessage(error) },
  });
}

/** Makes the failure for an entry that the engine has not accepted. */
export function registrationFailure(failures: readonly EngineMcpSyncFailure[]): CloudMcpFailure {
  const { registrationFailed, registrationHeldBack } = CLOUD_MCP_FAILURES;
  const isHeldBack = failures.every(({ deferredForActivity }) => deferredForActivity);
  const retryable = failures.some(({ status }) => status === undefined || status >= 500);
  return failure({
    ...(isHeldBack ? registrationHeldBack : registrationFailed),
    retryable,
    details: { failures },
  });
}

/** Makes the failure for an entry that is not connected. */
export function statusFailure(entry: CloudEntryStatus | undefined): CloudMcpFailure {
  switch (entry?.status) {
    case undefined:
      return failure(CLOUD_MCP_FAILURES.statusMissing);
    case "disabled":
      return failure(CLOUD_MCP_FAILURES.statusDisabled);
    case "needs_auth":
      return failure(CLOUD_MCP_FAILURES.statusNeedsAuth);
    case "needs_client_registration":
      return failure({
        ...CLOUD_MCP_FAILURES.statusNeedsClientRegistration,
        details: { error: entry?.error },
      });
    case "failed":
      return inferFailedStatus(entry?.error);
    default:
      return failure(CLOUD_MCP_FAILURES.statusNotConnected);
  }
}

/**
 * Whether the engine's error lacks the reason. After a refusal, the engine keeps only the status; the endpoint itself
 * must be asked for the reason.
 */
export function lacksReason(entry: CloudEntryStatus | undefined): boolean {
  return entry?.status === "failed" && /status code \(40[13]\)/.test(entry.error ?? "");
}

/** Returns the failure for the endpoint's own answer with status 403, by the code in it. */
export function reasonOfDenial(payload: unknown): CloudMcpFailureInput {
  const code = isRecord(payload) && typeof payload.error === "string" ? payload.error : "";
  const named = DENIALS.find((name) => name === failureNamedIn(code));
  return CLOUD_MCP_FAILURES[named ?? "probeForbidden"];
}

const DENIALS = ["sessionRevoked", "membershipRequired", "scopeMissing"] as const;

/** Derives the failure from the words of the engine's error. */
export function inferFailedStatus(error: string | undefined): CloudMcpFailure {
  return failure({
    ...CLOUD_MCP_FAILURES[failureNamedIn(error ?? "") ?? "connectionFailed"],
    details: { error },
  });
}

function failureNamedIn(error: string): keyof typeof CLOUD_MCP_FAILURES | undefined {
  const text = error.toLowerCase();
  const includesAny = (words: readonly string[]) => words.some((word) => text.includes(word));
  const isAboutTls = includesAny(TLS_WORDS);
  const rule = FAILED_STATUS_RULES.find(
    ({ words, isAboutToken }) => !(isAboutToken && isAboutTls) && includesAny(words),
  );
  return rule?.failure;
}

export function firstFailureFromDenies(denies: readonly McpToolDeny[]): CloudMcpFailure | null {
  return denies.length > 0 ? failure({ ...CLOUD_MCP_FAILURES.toolsDenied, details: { denies } }) : null;
}

export function phaseFromFailure(
  firstFailure: Pick<CloudMcpFailure, "code" | "stage"> | null,
): CloudMcpPhase {
  if (!firstFailure) return "ready";
  const { code, stage } = firstFailure;
  if (code === "cloud_mcp_missing" && stage === "engine_delivery") return "engine_missing";
  return PHASES.get(code) ?? "engine_failed";
}

/** Words about TLS. An "expired" certificate, or one without an "authority", says nothing about the member's token. */
const TLS_WORDS = ["certificat", "cert_", "tls", "ssl", "self signed", "self-signed"];

/**
 * Rules to recognise a failure; the first that matches decides. The words are the endpoint's own codes and common texts
 * about them.
 */
const FAILED_STATUS_RULES: readonly {
  failure: keyof typeof CLOUD_MCP_FAILURES;
  words: readonly string[];
  isAboutToken?: true;
}[] = [
  { failure: "tokenExpired", words: ["expired"], isAboutToken: true },
  {
    failure: "tokenMissing",
    words: ["missing_mcp_token", "missing mcp token", "provide a bearer token"],
    isAboutToken: true,
  },
  { failure: "tokenInvalid", words: ["invalid_token", "unauthorized", "401", "auth"], isAboutToken: true },
  { failure: "sessionRevoked", words: ["invalid_grant", "session", "revoked"], isAboutToken: true },
  { failure: "membershipRequired", words: ["member"] },
  { failure: "scopeMissing", words: ["scope"] },
  { failure: "resourceForbidden", words: ["forbidden", "403", "policy"] },
  { failure: "resourceNotFound", words: ["not found", "404", "resource"] },
  { failure: "clientRegistrationRequired", words: ["client registration"] },
];

/** Phases by the failure's code, or by an alias that is used instead. */
const PHASES = new Map<string, CloudMcpPhase>([
  ["cloud_mcp_missing", "missing_desired"],
  ["cloud_desired_missing", "missing_desired"],
  ["cloud_endpoint_invalid", "missing_desired"],
  ["cloud_token_org_mismatch", "missing_desired"],
  ["workspace_directory_ambiguous", "workspace_ambiguous"],
  ["workspace_remote", "workspace_ambiguous"],
  ["opencode_unconfigured", "engine_unconfigured"],
  ["opencode_engine_unreachable", "engine_unreachable"],
  ["opencode_unreachable", "engine_unreachable"],
  ["cloud_status_missing", "engine_missing"],
  ["cloud_mcp_disabled", "engine_disabled"],
  ["cloud_disabled", "engine_disabled"],
  ["cloud_mcp_needs_auth", "engine_needs_auth"],
  ["invalid_mcp_token", "engine_needs_auth"],
  ["missing_mcp_token", "engine_needs_auth"],
  ["mcp_session_revoked", "engine_needs_auth"],
  ["mcp_membership_revoked", "engine_needs_auth"],
  ["insufficient_mcp_scope", "engine_needs_auth"],
  ["wrong_mcp_resource", "engine_needs_auth"],
  ["tidewell_cloud_auth_required", "engine_needs_auth"],
  ["tidewell_cloud_auth_invalid", "engine_needs_auth"],
  ["tidewell_cloud_token_expired", "engine_needs_auth"],
  ["tidewell_cloud_client_registration_required", "engine_needs_client_registration"],
  ["opencode_mcp_sync_failed", "registration_failed"],
  ["cloud_registration_failed", "registration_failed"],
  ["cloud_tools_denied", "denied_by_tools"],
  ["opencode_tool_ids_unsupported", "tool_ids_unsupported"],
  ["cloud_tools_missing", "cloud_tools_missing"],
  ["provider_tool_projection_missing", "provider_projection_missing"],
  ["provider_projection_missing", "provider_projection_missing"],
  ["provider_projection_unavailable", "provider_projection_missing"],
  ["extensions_plugin_missing", "extensions_plugin_missing"],
]);

const REQUEST_ID = /(?:x-request-id|request[_ -]?id)[=: ]+([a-z0-9._:-]+)/i;
const REFERENCE_ID = /reference[_ -]?id[=: ]+([a-z0-9._:-]+)/i;
/** Limits the search, as anybody may have written the details. No real answer is nested so deep. */
const MAX_DEPTH = 200;

/** Collects the ids in the value's own order. The first one of each kind counts. */
function collectIds(value: unknown, found: DiagnosticIds, depth = 0): void {
  if (depth > MAX_DEPTH) return;
  if (typeof value === "string") {
    keepFirst(found, "requestId", REQUEST_ID.exec(value)?.[1]);
    keepFirst(found, "referenceId", REFERENCE_ID.exec(value)?.[1]);
  } else if (Array.isArray(value)) {
    for (const item of value) collectIds(item, found, depth + 1);
  } else if (isRecord(value)) {
    for (const [key, item] of Object.entries(value)) {
      const name = key.toLowerCase().replace(/[-_]/g, "");
      if (name === "requestid" || name === "xrequestid") keepFirst(found, "requestId", item);
      if (name === "referenceid") keepFirst(found, "referenceId", item);
      collectIds(item, found, depth + 1);
    }
  }
}

function keepFirst(found: DiagnosticIds, name: keyof DiagnosticIds, id: unknown): void {
  if (typeof id === "string" && id !== "") found[name] ??= sanitizeDiagnosticString(id);
}
