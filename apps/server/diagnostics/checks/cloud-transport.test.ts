/*
 * Drives cloudEndpointTransportCheck with made-up handshake results and compares the status, code,
 * advice or evidence kind it returns. Each case spreads a few changed fields over one base result,
 * in which the verified handshake failed but both version-specific handshakes worked. No network
 * is used, so the tests pin down only the order and conditions of the decisions.
 */
import { expect, it } from "vitest";
import type { CloudEndpointTransportResult } from "../probe/agent-context-transport-probe.ts";
import { cloudEndpointTransportCheck } from "./cloud-transport.ts";

/**
 * The base has no verifyErrorCode, so each failing case must supply the one it is about. The small
 * spreads only group fields on fewer lines.
 */
const result: CloudEndpointTransportResult = {
  ...{ endpointOrigin: "https://h.example", endpointProtocol: "https:", skipReason: null, performed: true },
  ...{ verifiedHandshake: "failed", verifyErrorCode: null, tls13Handshake: "ok", tls13ErrorCode: null },
  ...{ tls12Handshake: "ok", tls12ErrorCode: null, tls12Protocol: "TLSv1.2", dnsResolved: true },
  ...{ tcpConnected: true, servedChainLength: null, servedChain: [], systemCaCertificateCount: null },
  ...{ bundledCaCertificateCount: 1, extraCaCertsSet: false, extraCaCertsFileReadable: null },
  extraCaCertsCertCount: null,
};

/**
 * The const assertion keeps "failed" a literal type; without it the value would widen to string
 * and no longer fit the result type when spread.
 */
const timedOut13 = { tls13Handshake: "failed", tls13ErrorCode: "ETIMEDOUT" } as const;
const timedOut12 = { tls12Handshake: "failed", tls12ErrorCode: "ETIMEDOUT" } as const;
const timedOut = { verifyErrorCode: "ETIMEDOUT" };
/**
 * Leaf-only needs both the code and the length 1; a case below raises the length to 2 to show that
 * the verdict then changes.
 */
const leafOnly = { verifyErrorCode: "UNABLE_TO_VERIFY_LEAF_SIGNATURE", servedChainLength: 1 };
/**
 * Builds a chain of one certificate in which only the issuer's name varies, as that is the field
 * the inspection pattern reads.
 */
const issued = (issuerCN: string) => [{ subjectCN: null, issuerCN, selfIssued: false, notAfter: null }];
const skipped = { verifiedHandshake: "not-performed", performed: false } as const;

it.each([
  ["CERT_HAS_EXPIRED", "renew the certificate"],
  ["ERR_TLS_CERT_ALTNAME_INVALID", "Check the configured address"],
  ["SELF_SIGNED_CERT_IN_CHAIN", "NODE_EXTRA_CA_CERTS"],
])("gives the advice that fits %s", (verifyErrorCode, advice) => {
  // A served chain of length 1 must not by itself lead to the incomplete-chain verdict; these
  // three codes still have to end as untrusted.
  const found = cloudEndpointTransportCheck({ ...result, verifyErrorCode, servedChainLength: 1 }, false);
  expect(found).toMatchObject({ code: "endpoint_tls_untrusted", action: expect.stringContaining(advice) });
});

it("finds the layer at which the way ends", () => {
  // The timeout rows differ only in which versions timed out: 1.3 alone is a version fault, both
  // together fail the comparison, and 1.2 alone stays a plain timeout.
  const cases: [Partial<CloudEndpointTransportResult>, string, string][] = [
    [{ verifiedHandshake: "ok" }, "passed", "endpoint_tls_handshake_verified"],
    [{ ...timedOut, ...timedOut13 }, "failed", "endpoint_tls_version_handshake_fault"],
    [
      { ...timedOut, ...timedOut13, ...timedOut12 },
      "failed",
      "endpoint_tls_handshake_timeout_tls12_comparison_failed",
    ],
    [{ ...timedOut, ...timedOut12 }, "failed", "endpoint_tls_handshake_timeout"],
    [{ ...leafOnly, servedChain: issued("ACME Proxy CA") }, "failed", "endpoint_tls_interception_detected"],
    [{ ...leafOnly, servedChain: issued("ACME") }, "failed", "endpoint_tls_incomplete_chain"],
    [{ ...leafOnly, servedChainLength: 2 }, "failed", "endpoint_tls_untrusted"],
    [{ verifyErrorCode: "ECONNREFUSED" }, "failed", "endpoint_unreachable"],
    [{ ...skipped, skipReason: "http_loopback_no_tls" }, "skipped", "transport_probe_not_applicable"],
  ];
  for (const [found, status, code] of cases) {
    expect(cloudEndpointTransportCheck({ ...result, ...found }, false)).toMatchObject({ status, code });
  }
  const missing = { ...result, ...skipped, skipReason: "missing_endpoint" } as const;
  expect(cloudEndpointTransportCheck(missing, false).evidenceKind).toBe("unavailable");
  // The same result with the flag set shows that notRequired overrides whatever the probe found.
  expect(cloudEndpointTransportCheck(missing, true).code).toBe("transport_probe_not_required");
});
