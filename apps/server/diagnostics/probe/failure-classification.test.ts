/*
 * Checks the two judgements that are made without sending anything: which fixed code a transport
 * error gets, and what a probe's result means beside the engine's record. Both tests are tables
 * whose rows sit at the edges of the rules, so a changed comparison or order of checks fails a row
 * by name.
 */
import { expect, it } from "vitest";
import type { CloudCatalogProbeResult } from "./contracts.ts";
import { classifyNetworkError, differentialCloudVerdict, retryableFor } from "./failure-classification.ts";

// `ERR_PROXY_CERTIFICATE` contains both PROXY and CERT, and the proxy must win.
// `UNABLE_TO_GET_ISSUER_CERT_LOCALLY` is not in the table of known codes, so it is recognised by
// CERT alone and gets no stage.
it.each([
  ["enotfound", "dns_error", "ENOTFOUND", "dns", false],
  ["EAI_AGAIN", "dns_error", "EAI_AGAIN", "dns", true],
  ["ECONNREFUSED", "connection_refused", "ECONNREFUSED", "connect", false],
  ["EPIPE", "connection_reset", "ECONNRESET", "connect", true],
  ["UND_ERR_CONNECT_TIMEOUT", "timeout", "UND_ERR_CONNECT_TIMEOUT", "connect", true],
  ["ERR_PROXY_CERTIFICATE", "proxy_error", "PROXY_ERROR", "proxy", false],
  ["UND_ERR_ABORTED", "proxy_error", "PROXY_ERROR", "proxy", false],
  ["CERT_HAS_EXPIRED", "tls_error", "CERT_HAS_EXPIRED", "tls", false],
  ["UNABLE_TO_GET_ISSUER_CERT_LOCALLY", "tls_error", "UNKNOWN_NETWORK_ERROR", undefined, false],
  ["SOMETHING_NEW", "network_error", "UNKNOWN_NETWORK_ERROR", undefined, false],
  [undefined, "network_error", "UNKNOWN_NETWORK_ERROR", undefined, false],
])("tells a transport that failed with %s", (causeCode, code, networkCode, stage, isRetryable) => {
  // The code sits on the cause, as with a failed `fetch`. The message holds a credential, and the
  // exact comparison below would reveal any added text.
  const cause = Object.assign(new Error("Bearer secret"), { code: causeCode });
  const failure = classifyNetworkError(new TypeError("fetch failed", { cause }));
  expect(failure).toEqual({ code, networkCode, ...(stage && { stage }) });
  expect(retryableFor(failure.code, failure.networkCode)).toBe(isRetryable);
});

type Status = CloudCatalogProbeResult["status"];
type Registration = CloudCatalogProbeResult["engineRegistrationStatus"];

// A failure recorded 60,000 ms ago still counts, one of 60,001 ms doesn't. Age is ignored if the
// engine says `connected` or can't be reached now, hence the two rows with 120,000. An unknown age
// counts as fresh.
it.each<[Status, Registration, number | null, boolean, string]>([
  ["not-performed", "connected", 0, true, "runtime_probe_not_performed"],
  ["observed", "not-recorded", null, true, "engine_evidence_stale_or_unavailable"],
  ["observed", "connected", 120_000, true, "runtime_and_engine_connected"],
  ["observed", "failed", 60_000, true, "runtime_connected_engine_failed"],
  ["observed", "failed", 60_001, true, "engine_evidence_stale_or_unavailable"],
  ["observed", "needs-auth", 120_000, false, "runtime_connected_engine_failed"],
  ["failed", "connected", 0, true, "runtime_failed_engine_connected"],
  ["failed", "failed", null, true, "runtime_and_engine_failed"],
])(
  "sets a probe that %s beside an engine that says %s, %s ms ago",
  (status, registration, age, up, verdict) => {
    const probe = {
      status,
      performed: status !== "not-performed",
      engineRegistrationStatus: registration,
      engineEvidenceAgeMs: age,
    };
    expect(differentialCloudVerdict(probe, up)).toBe(verdict);
  },
);
