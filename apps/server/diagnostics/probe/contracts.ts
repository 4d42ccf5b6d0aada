// What one probe of the organisation's cloud endpoint is given, and what it tells. No field of the outcome holds a
// text of the other side that was not checked first.

import type { Transport } from "@tidewell/base/transports.ts";
import type { EngineMcpRegistrationInspection } from "../../engine/sync/mcp/mcp-evidence.ts";
import type { DiagnosticTextGate } from "../text-safety.ts";

export const REQUIRED_CLOUD_TOOL_IDS = ["search_capabilities", "execute_capability"] as const;

export interface CloudCatalogProbeInput {
  workspaceType: "local" | "remote";
  /** Whether the workspace's own row of runtime configuration could be read. */
  runtimeConfigAvailable: boolean;
  /** The entry `tidewell-cloud` as stored. */
  config: unknown;
  /** The control plane that this installation was linked to. */
  linkedOrvikOrigin: string | null;
  /** Goes out as the id of the request for the catalog. */
  requestId: string;
  /** Only copied into the outcome. */
  engineRegistration: Pick<EngineMcpRegistrationInspection, "status" | "source" | "recordAgeMs">;
  /** The run's own, for the one text that the endpoint may choose. */
  textGate: DiagnosticTextGate;
  signal?: AbortSignal;
  fetchImpl?: Transport;
  env?: NodeJS.ProcessEnv;
  now?: () => number;
  /** May only shorten the probe's own limit. */
  timeoutMs?: number;
}

/** Why nothing was sent. */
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

/** In the order in which an exchange passes through them. */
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

/** Which rule admits the endpoint's origin. */
export type CloudTrustSource =
  "loopback" | "builtin-cloud" | "linked-orvik-origin" | "administrator-env" | "untrusted" | "not-evaluated";

/** What an exchange with the endpoint found; a probe that sent nothing has the same fields. */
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
  /** By which the cloud's people find the request again. */
  referenceId: string | null;
  steps: string[];
}

/** The fields of an outcome while no answer has filled them. */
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
