// The input and the outcome of a probe of the organisation's cloud endpoint. The outcome holds no unchecked text of the
// other side.

import type { Transport } from "@tidewell/base/transports.ts";
import type { EngineMcpRegistrationInspection } from "../../engine/sync/mcp/mcp-evidence.ts";
import { TIDEWELL_CLOUD_DIRECT_TOOL_NAMES } from "../../organisation/cloud/contracts.ts";
import type { DiagnosticTextGate } from "../text-safety.ts";

export const REQUIRED_CLOUD_TOOL_IDS = TIDEWELL_CLOUD_DIRECT_TOOL_NAMES;

export interface CloudCatalogProbeInput {
  workspaceType: "local" | "remote";
  /** False if the workspace's own row of runtime configuration could not be read. */
  runtimeConfigAvailable: boolean;
  /** The stored entry `tidewell-cloud`. */
  config: unknown;
  /** Origin of the control plane that this installation was linked to. */
  linkedOrvikOrigin: string | null;
  /** Id of the run. The request for the catalog carries it. */
  requestId: string;
  /** The engine's record of the entry, copied into the outcome unchanged. */
  engineRegistration: Pick<EngineMcpRegistrationInspection, "status" | "source" | "recordAgeMs">;
  /** The run's gate, which judges the one text that the endpoint may choose. */
  textGate: DiagnosticTextGate;
  signal?: AbortSignal;
  fetchImpl?: Transport;
  env?: NodeJS.ProcessEnv;
  now?: () => number;
  /** A limit, which counts only if it is shorter than the probe's own. */
  timeoutMs?: number;
}

/** Reasons why nothing was sent. */
export type CloudProbeRefusalCode =
  | "remote_workspace_unavailable"
  | "runtime_config_unavailable"
  | "cloud_mcp_missing"
  | "cloud_mcp_not_remote"
  | "cloud_mcp_disabled"
  | "invalid_endpoint"
  | "untrusted_endpoint"
  | "duplicate_authorization"
  | "credential_missing"
  | "probe_busy"
  | "timeout";

export type CloudProbeFailureCode =
  | "timeout"
  | "unauthorized"
  | "forbidden"
  | "mcp_route_not_found"
  | "rate_limited"
  | "gateway_unavailable"
  | "redirect_rejected"
  | "http_error"
  | "dns_error"
  | "connection_refused"
  | "connection_reset"
  | "proxy_error"
  | "tls_error"
  | "network_error"
  | "response_too_large"
  | "invalid_content_type"
  | "invalid_utf8"
  | "invalid_json"
  | "invalid_jsonrpc_envelope"
  | "jsonrpc_error"
  | "request_id_mismatch"
  | "unsupported_protocol_version"
  | "invalid_session_header"
  | "pagination_unsupported"
  | "invalid_catalog"
  | "required_tools_missing";

export type CloudProbeCode = CloudProbeRefusalCode | CloudProbeFailureCode | "catalog_observed";

/** The stages of an exchange, in their order. */
export type ExchangeStage =
  | "initialize_request"
  | "initialize_http"
  | "initialize_protocol"
  | "initialized_notification"
  | "tools_list_request"
  | "tools_list_http"
  | "tools_list_protocol"
  | "catalog_validation"
  | "complete";

export type NetworkStage = "dns" | "connect" | "proxy" | "tls";

export type CloudProbeNetworkCode =
  | "ENOTFOUND"
  | "EAI_AGAIN"
  | "ECONNREFUSED"
  | "ECONNRESET"
  | "ETIMEDOUT"
  | "UND_ERR_CONNECT_TIMEOUT"
  | "PROXY_ERROR"
  | "CERT_HAS_EXPIRED"
  | "SELF_SIGNED_CERT_IN_CHAIN"
  | "DEPTH_ZERO_SELF_SIGNED_CERT"
  | "UNABLE_TO_VERIFY_LEAF_SIGNATURE"
  | "ERR_TLS_CERT_ALTNAME_INVALID"
  | "UNKNOWN_NETWORK_ERROR";

/** The rule that admits the endpoint's origin. */
export type CloudTrustSource =
  "loopback" | "builtin-cloud" | "linked-orvik-origin" | "administrator-env" | "untrusted" | "not-evaluated";

/** The findings of an exchange with the endpoint. If nothing was sent, the fields are the same. */
export interface CatalogExchangeOutcome {
  status: "observed" | "failed" | "not-performed";
  stage: ExchangeStage | NetworkStage | "eligibility";
  code: CloudProbeCode;
  networkCode: CloudProbeNetworkCode | null;
  retryable: boolean;
  httpStatus: number | null;
  toolsListPerformed: boolean;
  sessionEstablished: boolean;
  cleanupAttempted: boolean;
  cleanupSucceeded: boolean | null;
  toolIds: string[];
  totalToolCount: number | null;
  requiredToolsPresent: boolean | null;
  /** Id by which the cloud's operators can find the request. */
  referenceId: string | null;
  steps: string[];
}

/** Makes the fields of an outcome that no answer has filled yet. */
export function nothingFound() {
  return {
    networkCode: null,
    httpStatus: null,
    toolsListPerformed: false,
    sessionEstablished: false,
    cleanupAttempted: false,
    cleanupSucceeded: null,
    toolIds: [],
    totalToolCount: null,
    requiredToolsPresent: null,
    referenceId: null,
    steps: [],
  } satisfies Partial<CatalogExchangeOutcome>;
}

export interface CloudCatalogProbeResult extends CatalogExchangeOutcome {
  performed: boolean;
  durationMs: number;
  runtimeFamily: string;
  transport: string;
  proxyConfigured: boolean;
  extraCaConfigured: boolean;
  trustSource: CloudTrustSource;
  linkedOrvikOriginPresent: boolean;
  engineRegistrationStatus: EngineMcpRegistrationInspection["status"];
  engineEvidenceSource: EngineMcpRegistrationInspection["source"];
  engineEvidenceAgeMs: number | null;
}
