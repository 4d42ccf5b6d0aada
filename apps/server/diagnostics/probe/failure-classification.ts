// The fixed codes for failed probes. Equal failures get the same code, and no text of an error is passed on.
import { errorCode } from "@tidewell/base/errors.ts";
import { causesOf, findCause } from "../../platform/http/network-failure.ts";
import type {
  CloudCatalogProbeResult,
  CloudProbeCode,
  CloudProbeFailureCode,
  CloudProbeNetworkCode,
  ExchangeStage,
  NetworkStage,
} from "./contracts.ts";

/** A fault in the endpoint's answer. All other errors that end an exchange come from the transport. */
export class ProbeFailure extends Error {
  readonly code: CloudProbeFailureCode;
  /** Number of tools in a catalog that lacks a required one. */
  readonly totalToolCount: number | null;

  constructor(code: CloudProbeFailureCode, totalToolCount: number | null = null) {
    super(code);
    this.code = code;
    this.totalToolCount = totalToolCount;
  }
}

export interface NetworkFailure {
  code: CloudProbeFailureCode;
  networkCode: CloudProbeNetworkCode;
  /** Absent if the failure doesn't tell at which stage it happened. */
  stage?: NetworkStage;
}

export type CloudVerdict =
  | "runtime_probe_not_performed"
  | "engine_evidence_stale_or_unavailable"
  | "runtime_and_engine_connected"
  | "runtime_connected_engine_failed"
  | "runtime_failed_engine_connected"
  | "runtime_and_engine_failed";

/**
 * Age at which a recorded failure proves nothing any more, if the engine answers now and could have recorded a new one.
 */
export const STALE_ENGINE_EVIDENCE_MS = 60_000;

const HTTP_FAILURES = new Map<number, CloudProbeFailureCode>([
  [401, "unauthorized"],
  [403, "forbidden"],
  [404, "mcp_route_not_found"],
  [429, "rate_limited"],
  [502, "gateway_unavailable"],
  [503, "gateway_unavailable"],
  [504, "gateway_unavailable"],
]);

const RESET: NetworkFailure = { code: "connection_reset", networkCode: "ECONNRESET", stage: "connect" };

const PROXY: NetworkFailure = { code: "proxy_error", networkCode: "PROXY_ERROR", stage: "proxy" };

const NETWORK_FAILURES = new Map<string, NetworkFailure>([
  ["ENOTFOUND", { code: "dns_error", networkCode: "ENOTFOUND", stage: "dns" }],
  ["EAI_AGAIN", { code: "dns_error", networkCode: "EAI_AGAIN", stage: "dns" }],
  ["ECONNREFUSED", { code: "connection_refused", networkCode: "ECONNREFUSED", stage: "connect" }],
  ["ECONNRESET", RESET],
  ["EPIPE", RESET],
  // The HTTP client's name for a connection that the other side has closed.
  ["UND_ERR_SOCKET", RESET],
  ["ETIMEDOUT", { code: "timeout", networkCode: "ETIMEDOUT", stage: "connect" }],
  ["UND_ERR_CONNECT_TIMEOUT", { code: "timeout", networkCode: "UND_ERR_CONNECT_TIMEOUT", stage: "connect" }],
  // The HTTP client's names for a proxy that refuses the connection, and for one that can't be reached.
  ["UND_ERR_ABORTED", PROXY],
  ["UND_ERR_PRX_TLS", PROXY],
  ["UND_ERR_PRX_CONN", PROXY],
  ["CERT_HAS_EXPIRED", tlsFailure("CERT_HAS_EXPIRED")],
  ["SELF_SIGNED_CERT_IN_CHAIN", tlsFailure("SELF_SIGNED_CERT_IN_CHAIN")],
  ["DEPTH_ZERO_SELF_SIGNED_CERT", tlsFailure("DEPTH_ZERO_SELF_SIGNED_CERT")],
  ["UNABLE_TO_VERIFY_LEAF_SIGNATURE", tlsFailure("UNABLE_TO_VERIFY_LEAF_SIGNATURE")],
  ["ERR_TLS_CERT_ALTNAME_INVALID", tlsFailure("ERR_TLS_CERT_ALTNAME_INVALID")],
]);

const TRANSIENT = new Set<CloudProbeCode | CloudProbeNetworkCode | null>([
  "EAI_AGAIN",
  "ETIMEDOUT",
  "UND_ERR_CONNECT_TIMEOUT",
  "ECONNRESET",
  "timeout",
  "connection_reset",
  "rate_limited",
  "gateway_unavailable",
  "probe_busy",
]);

export function httpFailureCode(status: number): CloudProbeFailureCode {
  if (status >= 300 && status < 400) return "redirect_rejected";
  return HTTP_FAILURES.get(status) ?? "http_error";
}

/** Classifies a failure by the codes of its causes, and reads nothing else of it. */
export function classifyNetworkError(failure: unknown): NetworkFailure {
  const known = findCause(failure, NETWORK_FAILURES);
  if (known) return known;
  const name = causesOf(failure).map(errorCode).find(Boolean)?.toUpperCase() ?? "";
  if (name.includes("PROXY")) return PROXY;
  const isAboutTls = /^ERR_(TLS|SSL)_|CERT/.test(name);
  return { code: isAboutTls ? "tls_error" : "network_error", networkCode: "UNKNOWN_NETWORK_ERROR" };
}

/** Whether trying again may help. */
export function retryableFor(code: CloudProbeCode, networkCode: CloudProbeNetworkCode | null): boolean {
  return TRANSIENT.has(code) || TRANSIENT.has(networkCode);
}

export function stepPhaseFor(stage: ExchangeStage): string {
  return /^(initialize|tools_list)_/.exec(stage)?.[1] ?? stage;
}

/** Compares what this server has seen of the endpoint with what the engine has recorded about it. */
export function differentialCloudVerdict(
  probe: Pick<
    CloudCatalogProbeResult,
    "performed" | "status" | "engineRegistrationStatus" | "engineEvidenceAgeMs"
  >,
  engineReachableNow: boolean,
): CloudVerdict {
  const { performed, status, engineRegistrationStatus, engineEvidenceAgeMs } = probe;
  const isObserved = status === "observed";
  const isConnected = engineRegistrationStatus === "connected";
  const isOld = engineReachableNow && (engineEvidenceAgeMs ?? 0) > STALE_ENGINE_EVIDENCE_MS;
  if (!performed) return "runtime_probe_not_performed";
  if (engineRegistrationStatus === "not-recorded" || (!isConnected && isOld)) {
    return "engine_evidence_stale_or_unavailable";
  }
  if (isConnected) return isObserved ? "runtime_and_engine_connected" : "runtime_failed_engine_connected";
  return isObserved ? "runtime_connected_engine_failed" : "runtime_and_engine_failed";
}

function tlsFailure(networkCode: CloudProbeNetworkCode): NetworkFailure {
  return { code: "tls_error", networkCode, stage: "tls" };
}
