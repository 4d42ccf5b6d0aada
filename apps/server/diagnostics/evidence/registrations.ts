// The engine's answers when it was given the MCP entries that this server manages.

import { isRecord } from "@tidewell/base/values.ts";
import type { RegistrationFailureDetail, TransportCause } from "@tidewell/types";
import type { EngineMcpRegistrationInspection } from "../../engine/sync/mcp/mcp-evidence.ts";
import { type RuntimeOpencodeConfig, runtimeMcpMap } from "../../platform/store/engine-config-merge.ts";
import { STALE_ENGINE_EVIDENCE_MS } from "../probe/failure-classification.ts";
import type { DiagnosticTextGate } from "../text-safety.ts";
import { mcpLabel } from "./mcp-inventory.ts";

type Inspection = EngineMcpRegistrationInspection;

/** Returns what is recorded for exactly this entry, or only the status if nothing else is known. */
export type RegistrationInspector = (name: string, mcpConfig: unknown) => Inspection | Inspection["status"];

export interface Registration {
  name: string;
  isEnabled: boolean;
  inspection: Inspection;
}

export interface RegistrationEvidence {
  all: Registration[];
  connectedCount: number;
  /** Number of enabled entries without any record. */
  missingCount: number;
  failedCount: number;
  /** The failures, but no more than a report lists. */
  failures: RegistrationFailureDetail[];
  /** True if every failure is old, although the engine answers now. */
  isStale: boolean;
}

const MAX_REPORTED_FAILURES = 100;

/** Causes by texts in an error message. The first line with a matching text counts. */
const TRANSPORT_CAUSES: [TransportCause, string[]][] = [
  ["tls_incomplete_chain", ["unable to verify the first certificate", "unable_to_verify_leaf_signature"]],
  [
    "tls_untrusted_ca",
    [
      "unable to get local issuer",
      "self signed certificate",
      "self_signed_cert",
      "depth_zero",
      "unknown ca",
      "certificate verify failed",
      "unable_to_get_issuer",
    ],
  ],
  ["tls_hostname_mismatch", ["altname", "hostname/ip does not match"]],
  ["tls_expired", ["certificate has expired", "cert_has_expired"]],
  ["tls_error", ["certificate", "tls", "ssl"]],
  ["dns_error", ["enotfound", "eai_again", "getaddrinfo"]],
  ["connection_refused", ["econnrefused", "connectionrefused", "connection refused"]],
  [
    "connection_reset",
    [
      "econnreset",
      "epipe",
      "socket hang up",
      "connectionreset",
      "connection reset",
      "connectionclosed",
      "connection closed",
    ],
  ],
  ["timeout", ["etimedout", "timed out", "timeout"]],
  ["auth_error", ["401", "403", "unauthorized", "forbidden"]],
  ["http_error", ["http"]],
];

const HTTP_STATUS = /(?:^|\s)(?:status\s*)?[1-5]\d\d\b/i;

export function inspectRegistrations(
  runtime: RuntimeOpencodeConfig,
  inspectRegistration: RegistrationInspector,
): Registration[] {
  return Object.entries(runtimeMcpMap(runtime)).map(([name, config]) => ({
    name,
    isEnabled: !isRecord(config) || config.enabled !== false,
    inspection: normalizeRegistrationInspection(inspectRegistration(name, config)),
  }));
}

export function summarizeRegistrations(
  all: Registration[],
  engineReachableNow: boolean,
  gate: DiagnosticTextGate,
): RegistrationEvidence {
  const enabled = all.filter(({ isEnabled }) => isEnabled);
  const disabled = all.filter(({ isEnabled }) => !isEnabled);
  const failed = [...unexpected(enabled, "connected"), ...unexpected(disabled, "disabled")];
  return {
    all,
    connectedCount: withStatus(enabled, "connected").length,
    missingCount: withStatus(enabled, "not-recorded").length,
    failedCount: failed.length,
    failures: failed.slice(0, MAX_REPORTED_FAILURES).map(({ name, inspection }) => {
      const errorSummary = gate.errorSummary(inspection.errorSummary);
      return {
        ...inspection,
        name: mcpLabel(name, gate),
        errorSummary,
        transportCause: classifyEngineMcpTransportCause(errorSummary),
        engineReachableNow,
      };
    }),
    isStale:
      engineReachableNow &&
      failed.length > 0 &&
      failed.every(({ inspection }) => (inspection.recordAgeMs ?? 0) > STALE_ENGINE_EVIDENCE_MS),
  };
}

export function withStatus(
  registrations: readonly Registration[],
  status: Inspection["status"],
): Registration[] {
  return registrations.filter(({ inspection }) => inspection.status === status);
}

export function classifyEngineMcpTransportCause(errorSummary: string | null): TransportCause | null {
  if (errorSummary === null) return null;
  const text = errorSummary.toLowerCase();
  const known = TRANSPORT_CAUSES.find(([, signs]) => signs.some((sign) => text.includes(sign)));
  return known?.[0] ?? (HTTP_STATUS.test(errorSummary) ? "http_error" : "unknown");
}

function normalizeRegistrationInspection(answer: ReturnType<RegistrationInspector>): Inspection {
  if (typeof answer === "string") {
    return { status: answer, source: null, recordAgeMs: null, errorSummary: null };
  }
  const { recordAgeMs } = answer;
  const hasAge = recordAgeMs !== null && Number.isFinite(recordAgeMs);
  return { ...answer, recordAgeMs: hasAge ? Math.max(0, Math.round(recordAgeMs)) : null };
}

function unexpected(
  registrations: readonly Registration[],
  expected: "connected" | "disabled",
): Registration[] {
  return registrations.filter(
    ({ inspection: { status } }) => status !== expected && status !== "not-recorded",
  );
}
