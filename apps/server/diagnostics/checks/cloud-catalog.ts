// Judges what this server's own handshake with the cloud's endpoint found, and who can mend it.
import type { AgentContextDiagnosticCheck } from "@tidewell/types";
import {
  type CloudCatalogProbeResult,
  type CloudProbeCode,
  REQUIRED_CLOUD_TOOL_IDS,
} from "../probe/contracts.ts";
import { diagnosticCheck, NO_ACTION, type Verdict } from "./check.ts";

/**
 * Serves as the source for the partial texts further down that replace parts of a failure. Code
 * and evidence kind are left out because those replacements must not touch them.
 */
type Finding = Omit<Verdict, "code" | "evidenceKind">;

/**
 * A verdict whose status is "failed" unless given. Without a kind of evidence, the kind follows from whether a request
 * was sent.
 */
type Failure = Pick<Verdict, "owner" | "message" | "action"> & Partial<Verdict>;

/**
 * Searched for as a substring of the probe's step texts, with case and wording significant. If the
 * steps stopped containing it, a recovered handshake would be reported as a plain pass.
 */
const RECOVERED_STEP = "recovered after transient 401";

/**
 * Successful handshakes use complete verdicts like this one, as nothing about them is filled in
 * later. Failures leave their code, and often their status and evidence kind, to `failureVerdict`.
 */
const EXACT: Verdict = {
  status: "passed",
  evidenceKind: "observed",
  owner: "tidewell-server",
  code: "cloud_catalog_exact_match",
  message: "The canonical TideWell Cloud catalog exposes exactly the two required capability tools.",
  action: NO_ACTION,
};

/**
 * Chosen only when the catalog itself is exact, so it warns about the path to the endpoint and not
 * about the tools. A recovered handshake with a wrong catalog gives `MISMATCH` instead.
 */
const RECOVERED: Verdict = {
  status: "warning",
  evidenceKind: "observed",
  owner: "network-admin",
  code: "cloud_catalog_recovered_after_transient_401",
  message:
    "The TideWell runtime saw a transient HTTP 401 during the independent Cloud MCP initialize request and recovered on retry; this points to a proxy or auth-gateway blip, not a revoked TideWell Cloud credential.",
  action:
    "Treat the first 401 as transient unless it repeats or carries a Orvik revoked-session envelope; inspect proxy and auth-gateway logs for one-off challenges.",
};

/**
 * Covers extra tools as well as absent ones, since the contract is an exact set. The probe can
 * also report absent tools itself with the code `required_tools_missing`, which goes through
 * `FAILURES`.
 */
const MISMATCH: Verdict = {
  status: "failed",
  evidenceKind: "observed",
  owner: "tidewell-support",
  code: "cloud_catalog_mismatch",
  message: "The TideWell Cloud catalog does not match the required two-tool contract.",
  action: "Review the TideWell Cloud deployment and restore the canonical capability catalog.",
};

/**
 * Shared by the codes for a missing and for a duplicate credential, because reconnecting mends
 * both. The report still tells them apart, as `failureVerdict` adds the probe's own code.
 */
const AMBIGUOUS_CREDENTIAL: Failure = {
  owner: "tidewell-client",
  message: "The managed TideWell Cloud entry does not contain one unambiguous authentication value.",
  action:
    "Reconnect TideWell Cloud so the client can replace the managed credential, then rerun diagnostics.",
};

/**
 * The general answer for timeouts and for network or HTTP errors without a more specific code. It
 * sets neither status nor evidence kind, so the status is "failed" and the kind depends on whether
 * the probe was performed.
 */
const NETWORK_PATH: Failure = {
  owner: "network-admin",
  message:
    "The independent runtime endpoint probe could not be completed through the configured network path.",
  action:
    "Verify server egress, DNS, TLS, proxy policy, and the configured TideWell Cloud service, then rerun diagnostics.",
};

/**
 * Stands for every way in which a response can break the protocol, from its size and encoding to
 * its session header and paging. All of them have the same owner and remedy, and only the code
 * says which rule was broken.
 */
const PROTOCOL: Failure = {
  owner: "tidewell-support",
  message:
    "TideWell Cloud returned a response that does not satisfy the bounded MCP handshake protocol contract.",
  action: "Review the TideWell Cloud deployment and restore a conformant MCP handshake response.",
};

/**
 * The key type demands an entry for each probe code except the successful one, so a new code fails
 * to compile until someone decides who can mend it. Entries that state "unavailable" are those
 * where the probe was held back before any request. `rate_limited` softens only the status and
 * lets its evidence kind follow from the probe.
 */
const FAILURES: Record<Exclude<CloudProbeCode, "catalog_observed">, Failure> = {
  runtime_config_unavailable: {
    status: "warning",
    evidenceKind: "unavailable",
    owner: "tidewell-server",
    message:
      "The passive runtime configuration snapshot is unavailable, so the runtime endpoint probe was not started.",
    action: "Start or repair the selected workspace runtime, then rerun diagnostics.",
  },
  remote_workspace_unavailable: {
    status: "warning",
    evidenceKind: "unavailable",
    owner: "tidewell-server",
    message: "A local runtime credential was not inspected or used for this remote workspace shell.",
    action: "Run diagnostics on the TideWell server that owns the workspace.",
  },
  cloud_mcp_missing: {
    owner: "tidewell-client",
    message: "The selected client workspace has no synced TideWell Cloud MCP entry.",
    action: "Reconnect TideWell Cloud from Settings > Connect and rerun diagnostics.",
  },
  cloud_mcp_disabled: {
    owner: "tidewell-client",
    message: "The selected workspace TideWell Cloud MCP entry is disabled.",
    action: "Enable or reconnect TideWell Cloud from Settings > Connect, then rerun diagnostics.",
  },
  cloud_mcp_not_remote: {
    owner: "tidewell-server",
    message: "The managed TideWell Cloud entry is not configured as a remote MCP.",
    action: "Reconnect TideWell Cloud to restore its managed remote configuration.",
  },
  invalid_endpoint: {
    owner: "tidewell-server",
    message:
      "The managed TideWell Cloud endpoint is not credential-safe or does not end at the required /mcp/agent route.",
    action: "Reconnect TideWell Cloud to restore its managed endpoint, then rerun diagnostics.",
  },
  untrusted_endpoint: {
    status: "warning",
    evidenceKind: "unavailable",
    owner: "tidewell-server",
    message:
      "The runtime endpoint probe was not performed because the configured origin is not in the diagnostics trust list; no request was sent, so this is a trust-configuration state, not a network, TLS, or MCP failure.",
    action:
      "Link this installation to your organization's on-premises Orvik, or have an administrator set TIDEWELL_AGENT_DIAGNOSTICS_TRUSTED_ORIGINS on the TideWell desktop/server process to the exact endpoint origin, then rerun diagnostics.",
  },
  credential_missing: AMBIGUOUS_CREDENTIAL,
  duplicate_authorization: AMBIGUOUS_CREDENTIAL,
  timeout: NETWORK_PATH,
  network_error: NETWORK_PATH,
  http_error: NETWORK_PATH,
  proxy_error: {
    owner: "network-admin",
    message: "The configured proxy could not complete the independent runtime endpoint probe.",
    action: "Verify proxy reachability, authentication, and bypass policy, then rerun diagnostics.",
  },
  redirect_rejected: {
    owner: "network-admin",
    message:
      "The independent runtime endpoint probe received an HTTP redirect during the MCP handshake and intentionally did not follow it; a proxy, captive portal, SSO challenge, or route rewrite is blocking the terminal /mcp/agent endpoint.",
    action:
      "Fix the proxy or route so the configured Cloud MCP endpoint answers directly at /mcp/agent without a redirect, then rerun diagnostics.",
  },
  dns_error: {
    owner: "network-admin",
    message: "The independent runtime endpoint probe could not resolve the configured service hostname.",
    action: "Verify DNS resolution from the TideWell server, then rerun diagnostics.",
  },
  connection_refused: {
    owner: "network-admin",
    message: "The configured TideWell Cloud service refused the independent runtime probe connection.",
    action: "Verify the service listener, firewall, and egress route, then rerun diagnostics.",
  },
  connection_reset: {
    owner: "network-admin",
    message: "The independent runtime probe connection was reset before a response completed.",
    action: "Verify the service, proxy, and network path, then rerun diagnostics.",
  },
  tls_error: {
    owner: "network-admin",
    message:
      "The independent runtime endpoint probe failed TLS certificate validation or negotiation on the TideWell runtime trust store.",
    action:
      "Verify the server trust store, enterprise certificates, TLS inspection, and service certificate, then rerun diagnostics.",
  },
  unauthorized: {
    owner: "tidewell-client",
    message: "TideWell Cloud rejected the configured credential during the independent runtime probe.",
    action:
      "Reconnect TideWell Cloud so the client can replace the managed credential, then rerun diagnostics.",
  },
  forbidden: {
    owner: "organization-admin",
    message:
      "TideWell Cloud rejected the probe for membership, scope, or policy reasons rather than credential validity.",
    action:
      "Verify organization membership, workspace scope, and Cloud policy for this credential, then rerun diagnostics.",
  },
  mcp_route_not_found: {
    owner: "tidewell-support",
    message:
      "The configured service answered, but the MCP agent route was not found; the deployment version or route configuration is implicated.",
    action:
      "Verify the TideWell Cloud or on-prem Orvik deployment version exposes the /mcp/agent route, then rerun diagnostics.",
  },
  rate_limited: {
    status: "warning",
    owner: "tidewell-support",
    message: "TideWell Cloud rate-limited the independent runtime probe.",
    action: "Wait before rerunning diagnostics; contact TideWell support if rate limiting persists.",
  },
  gateway_unavailable: {
    owner: "network-admin",
    message:
      "A gateway or upstream in front of the TideWell Cloud service reported it unavailable during the independent runtime probe.",
    action: "Check service status and gateway health, wait briefly, then rerun diagnostics.",
  },
  probe_busy: {
    status: "warning",
    evidenceKind: "unavailable",
    owner: "tidewell-server",
    message: "The server's bounded diagnostics probe capacity was busy, so no new egress was started.",
    action: "Wait briefly and rerun diagnostics.",
  },
  response_too_large: PROTOCOL,
  invalid_content_type: PROTOCOL,
  invalid_utf8: PROTOCOL,
  invalid_json: PROTOCOL,
  invalid_jsonrpc_envelope: PROTOCOL,
  request_id_mismatch: PROTOCOL,
  jsonrpc_error: PROTOCOL,
  unsupported_protocol_version: PROTOCOL,
  invalid_session_header: PROTOCOL,
  pagination_unsupported: PROTOCOL,
  invalid_catalog: PROTOCOL,
  required_tools_missing: {
    owner: "tidewell-support",
    message:
      "The TideWell Cloud catalog handshake succeeded, but the catalog does not contain both required capability tools.",
    action: "Review the TideWell Cloud deployment and restore the canonical capability catalog.",
  },
};

/** Doesn't name the linked origin, which a report must not show. */
const OTHER_ORIGIN_LINKED: Pick<Finding, "message" | "action"> = {
  message:
    "The runtime endpoint probe was not performed because the organization's linked control-plane origin differs from the configured TideWell Cloud MCP origin. No request was sent, so this is a configuration mismatch, not a network, TLS, or MCP failure.",
  action:
    "Reconcile the organization's linked control-plane origin with the configured TideWell Cloud MCP origin, or have an administrator add the exact endpoint origin to TIDEWELL_AGENT_DIAGNOSTICS_TRUSTED_ORIGINS, then rerun diagnostics.",
};

/**
 * Replaces the owner too, because a deny on the way out is for the network's administrator to
 * lift, whichever party the failure code would have named. Status, evidence kind and code stay
 * those of the original failure.
 */
const BLOCKED_BY_POLICY: Pick<Finding, "owner" | "message" | "action"> = {
  owner: "network-admin",
  message:
    "The independent runtime endpoint probe received HTTP 451, which indicates an egress proxy, firewall, or allowlist deny rather than an TideWell Cloud catalog shape problem.",
  action:
    "Add the configured TideWell Cloud MCP host and its documented redirect targets to the corporate allowlist, then rerun diagnostics.",
};
/**
 * Compared with the HTTP status and not with a probe code, so it applies to any failure that
 * carries this status.
 */
const BLOCKED_BY_POLICY_STATUS = 451;

/**
 * Turns one probe result into a report entry. The code alone decides between the two verdict
 * functions, while the details are the same set of fields on both paths, so a failed probe still
 * shows how far it got. The probe's own duration is passed on, where `diagnosticCheck` would
 * otherwise put 0.
 */
export function cloudCatalogCheck(probe: CloudCatalogProbeResult): AgentContextDiagnosticCheck {
  // The code is handed to `failureVerdict` as a separate argument because the comparison narrows
  // `probe.code` but not the type of `probe`. That narrowing is what lets it index `FAILURES`
  // without a fallback.
  return diagnosticCheck(
    "cloud-tool-catalog",
    probe.code === "catalog_observed" ? catalogVerdict(probe) : failureVerdict(probe, probe.code),
    {
      expectedToolIds: [...REQUIRED_CLOUD_TOOL_IDS],
      observedToolIds: probe.toolIds,
      handshakePerformed: probe.performed,
      requestPerformed: probe.toolsListPerformed,
      httpStatus: probe.httpStatus,
      stage: probe.stage,
      networkCode: probe.networkCode,
      retryable: probe.retryable,
      runtimeFamily: probe.runtimeFamily,
      transport: probe.transport,
      sessionEstablished: probe.sessionEstablished,
      sessionCleanupAttempted: probe.cleanupAttempted,
      sessionCleanupSucceeded: probe.cleanupSucceeded,
      totalToolCount: probe.totalToolCount,
      requiredToolsPresent: probe.requiredToolsPresent,
      referenceId: probe.referenceId,
      proxyConfigured: probe.proxyConfigured,
      extraCaConfigured: probe.extraCaConfigured,
      trustSource: probe.trustSource,
      linkedOrvikOriginPresent: probe.linkedOrvikOriginPresent,
      probeSteps: probe.steps,
    },
    probe.durationMs,
  );
}

/**
 * Judges a completed handshake in two steps: first whether the catalog is right, then whether
 * getting it went smoothly. A wrong catalog hides a recovered 401, since it is the graver result.
 */
function catalogVerdict({ toolIds, steps }: CloudCatalogProbeResult): Verdict {
  // Both conditions are needed, and order doesn't matter. With required tools A and B, the list B,
  // A is exact; A, B, C fails on length; A, A has the right length but fails because B is absent.
  const isExact =
    toolIds.length === REQUIRED_CLOUD_TOOL_IDS.length &&
    REQUIRED_CLOUD_TOOL_IDS.every((id) => toolIds.includes(id));
  if (!isExact) return MISMATCH;
  // One matching step among all of them is enough to lower the pass to a warning.
  return steps.some((step) => step.includes(RECOVERED_STEP)) ? RECOVERED : EXACT;
}

/**
 * Builds the verdict in layers, from general defaults to the entry for the code and then to two
 * special cases that know more than the code does. An example is `http_error` with status 451
 * after a performed probe: it stays "failed" and "observed" under its own code, but takes its
 * message and action from `BLOCKED_BY_POLICY`.
 */
function failureVerdict(probe: CloudCatalogProbeResult, code: keyof typeof FAILURES): Verdict {
  // Later spreads overwrite earlier ones, so the order is the precedence. The defaults must come
  // first or they would undo the warnings in `FAILURES`, and the replacements must follow the
  // entry whose text they change. A condition that is false spreads nothing. For
  // `untrusted_endpoint` with a linked origin, the warning, the "unavailable" evidence and the
  // owner survive, and only message and action change.
  return {
    status: "failed",
    evidenceKind: probe.performed ? "observed" : "derived",
    ...FAILURES[code],
    ...(code === "untrusted_endpoint" && probe.linkedOrvikOriginPresent && OTHER_ORIGIN_LINKED),
    ...(probe.httpStatus === BLOCKED_BY_POLICY_STATUS && BLOCKED_BY_POLICY),
    code,
  };
}
