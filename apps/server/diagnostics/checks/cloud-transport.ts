// Judges what blocks the way to the cloud's endpoint below HTTP: a name, a port, a TLS version, a certificate.
import type { AgentContextDiagnosticCheck } from "@tidewell/types";
import {
  type CloudEndpointTransportResult,
  isCloudEndpointCertificateVerificationFailure,
} from "../probe/agent-context-transport-probe.ts";
import { EXTRA_CA_VARIABLE } from "../probe/cloud-catalog.ts";
import { diagnosticCheck, NO_ACTION, type Verdict } from "./check.ts";

/** Words in an issuer's name that point to a device on the way, which opens connections to inspect them. */
const INSPECTION = /corporate|interception|proxy|mitm/i;

/**
 * Chosen by the caller's flag alone, whatever the handshake result says.
 */
const NOT_REQUIRED: Verdict = {
  status: "skipped",
  evidenceKind: "derived",
  owner: "tidewell-server",
  code: "transport_probe_not_required",
  message:
    "The managed TideWell Cloud MCP registration is connected; the differential check compares runtime and engine reachability, so a separate TLS-layer probe was not needed.",
  action: NO_ACTION,
};

/**
 * Used whenever no handshake was made. verdict() changes the evidence kind to unavailable when the
 * endpoint itself is missing or invalid.
 */
const NOT_APPLICABLE: Verdict = {
  status: "skipped",
  evidenceKind: "derived",
  owner: "tidewell-server",
  code: "transport_probe_not_applicable",
  message:
    "A credential-free TLS-layer probe was not applicable to this workspace or endpoint configuration; the differential check reports runtime probe eligibility.",
  action: "Review the managed TideWell Cloud MCP configuration if transport evidence is needed.",
};

const VERIFIED: Verdict = {
  status: "passed",
  evidenceKind: "observed",
  owner: "tidewell-server",
  code: "endpoint_tls_handshake_verified",
  message:
    "The TideWell Cloud endpoint completed a credential-free TLS handshake; use the differential check for authentication, MCP protocol, and engine-registration attribution.",
  action: "Review the cloud-endpoint-differential verdict and catalog evidence for the next failure layer.",
};

/**
 * Only the parts that differ between failures. verdict() adds the status, evidence kind and owner,
 * which are the same for all of them.
 */
type Failure = Pick<Verdict, "code" | "message" | "action">;

/**
 * Needs a contrast between two probes: TLS 1.3 timed out and TLS 1.2 completed. A timeout of 1.3
 * alone would not show that the version matters.
 */
const VERSION_FAULT: Failure = {
  code: "endpoint_tls_version_handshake_fault",
  message:
    "The credential-free transport probe reproduced a TLS version fault: TLS 1.3 timed out while TLS 1.2 completed, which points to an egress proxy or firewall stalling TLS 1.3 handshakes rather than an outside integration, credential, or allowlist issue.",
  action:
    "Fix or bypass the egress device that stalls TLS 1.3 ClientHello traffic for TideWell Cloud hosts, or temporarily force TLS 1.2 where your policy permits it, then rerun diagnostics.",
};

/**
 * Needs three timeouts: the ordinary handshake, the 1.3 probe and the 1.2 probe.
 */
const ALL_TIMED_OUT: Failure = {
  code: "endpoint_tls_handshake_timeout_tls12_comparison_failed",
  message:
    "The credential-free TLS handshake timed out before any HTTP response, and the explicit TLS 1.3 probe also timed out; the runtime TLS 1.2 comparison timed out too, so this still points to an egress TLS ClientHello stall but this runtime could not prove the TLS 1.2 workaround.",
  action:
    "Verify the egress proxy and firewall pass TLS ClientHello traffic to TideWell Cloud hosts, then compare with a known Node.js or OpenSSL TLS 1.2-only probe and confirm every TideWell runtime honors any temporary TLS-version pinning policy.",
};

/**
 * The remaining timeouts: the ordinary handshake timed out, but the two version probes neither
 * show the contrast of a version fault nor both time out. An example is a 1.2 probe that timed out
 * while 1.3 succeeded.
 */
const TIMED_OUT: Failure = {
  code: "endpoint_tls_handshake_timeout",
  message:
    "The credential-free TLS handshake timed out before any HTTP response; this points to a TLS handshake or egress proxy fault consistent with a TLS 1.3 ClientHello stall, not an application credential or outside integration problem.",
  action:
    "Verify that the egress proxy and firewall pass TLS 1.3 ClientHello traffic to TideWell Cloud hosts; compare with a TLS 1.2-only probe or temporarily force TLS 1.2 where policy permits, then rerun diagnostics.",
};

/**
 * Rests on the issuer's name only, hence the cautious "appears" in the message.
 */
const INSPECTED: Failure = {
  code: "endpoint_tls_interception_detected",
  message:
    "The TideWell Cloud endpoint appears to be TLS-inspected or re-signed by a corporate proxy; the runtime does not trust that inspecting issuer.",
  action: `Install the corporate inspection root for the TideWell runtime with ${EXTRA_CA_VARIABLE}, or bypass TLS inspection for TideWell Cloud hosts, then rerun diagnostics.`,
};

/**
 * The message names the error code outright, which holds because certificateFailure returns this
 * entry for that code alone.
 */
const INCOMPLETE_CHAIN: Failure = {
  code: "endpoint_tls_incomplete_chain",
  message:
    "The TideWell Cloud endpoint served a leaf-only TLS chain and verification failed with UNABLE_TO_VERIFY_LEAF_SIGNATURE; the missing intermediate/fullchain must be repaired before blaming credentials or application logic.",
  action: `Serve the complete certificate chain from the endpoint or let the TideWell runtime add the AIA intermediate to ${EXTRA_CA_VARIABLE}, then rerun diagnostics.`,
};

/**
 * The default for certificate errors without an entry in FAULTS, and through typeof also the shape
 * that those entries must have.
 */
const UNKNOWN_AUTHORITY = {
  reason: "the OS or corporate CA chain is not visible to this runtime",
  action: `Provide the corporate CA chain to TideWell with ${EXTRA_CA_VARIABLE} or fix the server to present its full certificate chain; the served-chain evidence below shows what the endpoint sent.`,
};

/** Faults of a certificate that no further trusted authority would mend. */
const FAULTS: Record<string, typeof UNKNOWN_AUTHORITY> = {
  CERT_HAS_EXPIRED: {
    reason: "its certificate has expired, or this computer's clock is wrong",
    action:
      "Check the date and time of this computer. If they are right, renew the certificate of the endpoint or of the proxy in front of it, then rerun diagnostics.",
  },
  CERT_NOT_YET_VALID: {
    reason: "its certificate is not valid yet, or this computer's clock is wrong",
    action: "Check the date and time of this computer, then rerun diagnostics.",
  },
  ERR_TLS_CERT_ALTNAME_INVALID: {
    reason: "its certificate is for another host name",
    action:
      "Check the configured address, and whether DNS or a proxy leads it to another server; else issue a certificate that names this host, then rerun diagnostics.",
  },
};

/**
 * The last resort of failure(): the handshake failed, but neither by a timeout nor by a
 * certificate that was refused, for instance with ECONNREFUSED.
 */
const UNREACHABLE: Failure = {
  code: "endpoint_unreachable",
  message: "The TideWell Cloud endpoint could not be reached with a credential-free TCP/TLS handshake.",
  action:
    "Verify DNS, firewall, VPN, proxy, and endpoint availability from this machine, then rerun diagnostics.",
};

/**
 * Turns the probe result into one check. The details are attached to every verdict, also when the
 * probe was not required.
 */
export function cloudEndpointTransportCheck(
  result: CloudEndpointTransportResult,
  notRequired: boolean,
): AgentContextDiagnosticCheck {
  // Takes performed out so that it appears only under the name handshakePerformed. Everything else
  // in the result is passed on by the spread, so a field added to the probe's result type shows up
  // in the report without a change here.
  const { performed, ...details } = result;
  return diagnosticCheck("cloud-endpoint-transport", notRequired ? NOT_REQUIRED : verdict(result), {
    ...details,
    handshakePerformed: performed,
  });
}

/**
 * Splits the result by the verified handshake: ok, failed, or not made at all. The version probes
 * are looked at only after a failure, so a verified handshake passes even if one of them failed.
 */
function verdict(result: CloudEndpointTransportResult): Verdict {
  const { verifiedHandshake, skipReason } = result;
  if (verifiedHandshake === "ok") return VERIFIED;
  if (verifiedHandshake === "failed") {
    return { ...failure(result), status: "failed", evidenceKind: "observed", owner: "network-admin" };
  }
  // Only these two reasons mean that there was no usable address. Any other, such as
  // http_loopback_no_tls, means an endpoint is known but has no TLS layer to probe, and the
  // evidence kind stays derived.
  const hasEndpoint = skipReason !== "invalid_endpoint" && skipReason !== "missing_endpoint";
  return hasEndpoint ? NOT_APPLICABLE : { ...NOT_APPLICABLE, evidenceKind: "unavailable" };
}

function failure(result: CloudEndpointTransportResult): Failure {
  const { verifyErrorCode, tls13ErrorCode, tls12Handshake, tls12ErrorCode } = result;
  // Must stay ahead of the general timeout test. With verifyErrorCode ETIMEDOUT, 1.3 timed out and
  // 1.2 ok, the next branch would answer with the plain timeout and lose the finding that only 1.3
  // stalls.
  if (tls13ErrorCode === "ETIMEDOUT" && tls12Handshake === "ok") return VERSION_FAULT;
  if (verifyErrorCode === "ETIMEDOUT") {
    return tls13ErrorCode === "ETIMEDOUT" && tls12ErrorCode === "ETIMEDOUT" ? ALL_TIMED_OUT : TIMED_OUT;
  }
  // Timeouts are settled by now, so what is left is either a certificate that was refused or an
  // endpoint that could not be reached.
  return isCloudEndpointCertificateVerificationFailure(result) ? certificateFailure(result) : UNREACHABLE;
}

/**
 * Goes from the most specific cause to the least: an inspecting issuer, a missing intermediate, a
 * known fault of the certificate, then an unknown authority.
 */
function certificateFailure(result: CloudEndpointTransportResult): Failure {
  const { verifyErrorCode, servedChain, servedChainLength } = result;
  // Tested before the chain length, because an inspecting proxy may also send just one
  // certificate. With issuer "ACME Proxy CA" and length 1 the answer is interception; with issuer
  // "ACME" the same chain counts as incomplete. The optional access keeps an empty chain from
  // throwing.
  if (INSPECTION.test(servedChain[0]?.issuerCN ?? "")) return INSPECTED;
  // Both conditions count: the same error with two served certificates moves on to the untrusted
  // verdict, because the server did send more than its leaf.
  if (verifyErrorCode === "UNABLE_TO_VERIFY_LEAF_SIGNATURE" && servedChainLength === 1)
    return INCOMPLETE_CHAIN;
  // Without an error code the phrase stands in for it in the message. It matches no key in FAULTS,
  // so such a result gets the advice for an unknown authority.
  const cause = verifyErrorCode ?? "a certificate verification error";
  // CERT_HAS_EXPIRED finds its own reason and advice here; SELF_SIGNED_CERT_IN_CHAIN has no entry
  // and gets the advice to add the corporate CA chain.
  const { reason, action } = FAULTS[cause] ?? UNKNOWN_AUTHORITY;
  const message = `The TideWell Cloud endpoint TLS handshake failed with ${cause}; ${reason}.`;
  return { code: "endpoint_tls_untrusted", message, action };
}
