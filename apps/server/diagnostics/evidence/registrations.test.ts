import { expect, it } from "vitest";
import { mcpSyncCheck } from "../checks/mcp.ts";
import { createDiagnosticTextGate } from "../text-safety.ts";
import {
  classifyEngineMcpTransportCause,
  inspectRegistrations,
  type RegistrationInspector,
  summarizeRegistrations,
} from "./registrations.ts";

type Answer = ReturnType<RegistrationInspector>;

/** Runs the check on these answers, given by entry. A name that begins with "off" stands for a disabled entry. */
function check(answers: Record<string, Answer>, isReachable = true) {
  const names = Object.keys(answers);
  const mcp = Object.fromEntries(names.map((name) => [name, { enabled: !name.startsWith("off") }]));
  const registrations = inspectRegistrations({ mcp }, (name) => answers[name] ?? "not-recorded");
  const summary = summarizeRegistrations(registrations, isReachable, createDiagnosticTextGate());
  const engine = { isConfigured: true, wasRead: true, isReachable, durationMs: 0 };
  return mcpSyncCheck(summary, { ...engine, status: "unavailable", snapshot: null });
}

const failed = (recordAgeMs: number, errorSummary: string | null = null): Answer => {
  return { status: "failed", source: "transport_failure", recordAgeMs, errorSummary };
};

it("judges by what the engine recorded, and by how old that is", () => {
  const cases: [Record<string, Answer>, string, boolean?][] = [
    [{}, "skipped no_managed_mcp_registration"],
    [
      { a: "connected", off: "disabled", off2: "not-recorded" },
      "passed managed_mcp_registration_states_healthy",
    ],
    [{ a: "connected", b: "not-recorded" }, "warning mcp_registration_not_recorded"],
    [{ a: "needs-auth", b: "not-recorded" }, "failed mcp_registration_not_connected"],
    [{ a: "connected", off: "connected" }, "failed mcp_registration_not_connected"],
    [{ a: failed(60_001), b: "connected" }, "warning mcp_registration_stale_failure"],
    [{ a: failed(60_001), b: failed(60_000) }, "failed mcp_registration_not_connected"],
    [{ a: failed(60_001) }, "failed mcp_registration_not_connected", false],
  ];
  for (const [answers, expected, isReachable] of cases) {
    const { status, code } = check(answers, isReachable);
    expect([answers, `${status} ${code}`]).toEqual([answers, expected]);
  }
});

it("lists a hundred failures, counts all, and keeps their causes without addresses", () => {
  const message = "https://h.example/mcp?key=1 unable to verify the first certificate";
  const answers = Object.fromEntries(
    Array.from({ length: 150 }, (_, index) => [`a${index}`, failed(1, message)]),
  );
  const { details } = check(answers);
  expect(details.failedCount).toBe(150);
  expect(details.failedRegistrations).toHaveLength(100);
  expect(details.failedRegistrations).toContainEqual({
    ...{
      name: "a99",
      status: "failed",
      source: "transport_failure",
      recordAgeMs: 1,
      engineReachableNow: true,
    },
    errorSummary: "[url] unable to verify the first certificate",
    transportCause: "tls_incomplete_chain",
  });
});

it.each([
  ["UNABLE_TO_VERIFY_LEAF_SIGNATURE", "tls_incomplete_chain"],
  ["unable to get local issuer certificate", "tls_untrusted_ca"],
  ["Hostname/IP does not match certificate altname", "tls_hostname_mismatch"],
  ["CERT_HAS_EXPIRED", "tls_expired"],
  ["TLS handshake failed", "tls_error"],
  ["getaddrinfo ENOTFOUND host", "dns_error"],
  ["ConnectionRefused", "connection_refused"],
  ["socket hang up", "connection_reset"],
  ["request timed out", "timeout"],
  ["HTTP 403 forbidden", "auth_error"],
  ["HTTP status 502", "http_error"],
  ["answered with Status 502", "http_error"],
  ["code 5021", "unknown"],
  [null, null],
])("takes %j for %s", (summary, cause) => {
  expect(classifyEngineMcpTransportCause(summary)).toBe(cause);
});
