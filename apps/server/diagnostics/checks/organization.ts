// Judges what the client has reported about the organisation's connections, and who has to act.
import type {
  AgentContextDiagnosticCheck,
  AgentContextDiagnosticsRequest,
  OrganizationConnectionSummary,
} from "@tidewell/types";
import { diagnosticCheck, NO_ACTION, type Verdict } from "./check.ts";

/**
 * The part of a verdict that stays the same for an outcome; `check` adds the status and the
 * evidence kind, so no constant below holds either.
 */
type Finding = Omit<Verdict, "status" | "evidenceKind">;

const UNAVAILABLE: Finding = {
  owner: "tidewell-client",
  code: "organization_connections_unavailable",
  message: "The client could not observe organization connection readiness.",
  action: "Verify the Orvik session and organization access, then rerun diagnostics.",
};

const KEPT_PRIVATE: Finding = {
  owner: "tidewell-client",
  code: "remote_workspace_privacy",
  message:
    "Local Orvik organization topology was intentionally omitted from the remote TideWell diagnostics request.",
  action:
    "No action is required; run diagnostics against a local workspace to include local Orvik organization readiness.",
};

/**
 * Has no code because `organizationCheck` takes it from the probe, so the report keeps the
 * client's own reason for skipping.
 */
const NOT_OBSERVED: Omit<Finding, "code"> = {
  owner: "member",
  message: "Organization connection readiness was not observed for this run.",
  action: "Sign in to Orvik and select an organization to include organization readiness.",
};

/**
 * Replaces the findings about who has to act whenever the list was cut, because the omitted
 * connections could change that answer. So the check warns even if each reported connection is
 * ready.
 */
const TRUNCATED: Finding = {
  owner: "tidewell-client",
  code: "organization_connections_truncated",
  message:
    "The client reported the first 200 organization connections; additional connections were omitted from this bounded report.",
  action: "Review organization connection readiness in Orvik for the complete inventory.",
};

const BOTH_ACT: Finding = {
  owner: "member-and-organization-admin",
  code: "organization_member_and_admin_action_required",
  message:
    "Per-member connections need your sign-in or reconnection, and shared connections need organization administrator attention.",
  action:
    "Connect or reconnect your per-member accounts in Settings > Connect, and ask an organization administrator to repair the listed shared connections in Orvik.",
};

const MEMBER_ACTS: Finding = {
  owner: "member",
  code: "organization_member_action_required",
  message: "One or more per-member organization connections need your sign-in or reconnection.",
  action: "Connect or reconnect your account for the listed per-member connections in Settings > Connect.",
};

const ADMIN_ACTS: Finding = {
  owner: "organization-admin",
  code: "organization_admin_action_required",
  message: "One or more shared organization connections need organization administrator setup or repair.",
  action:
    "Ask an organization administrator to repair the listed shared connections in Orvik, then rerun diagnostics.",
};

/**
 * `observedCheck` compares with this object by identity to choose "passed". A spread copy with the
 * same texts would be reported as a warning.
 */
const READY: Finding = {
  owner: "tidewell-client",
  code: "organization_connections_ready",
  message: "The client-observed organization connections are ready.",
  action: NO_ACTION,
};

/**
 * Only an "observed" probe leads to the connections being counted. "skipped" keeps that status in
 * the report, and any other status becomes a warning with `UNAVAILABLE`, whatever its code. The
 * zeros in the details then mean that nothing was counted, not that the organisation has no
 * connections.
 */
export function organizationCheck(request: AgentContextDiagnosticsRequest): AgentContextDiagnosticCheck {
  const { status, code } = request.organizationConnectionsProbe;
  if (status === "observed") return observedCheck(request);
  const isSkipped = status === "skipped";
  // The privacy code has a finding of its own. Any other code passes through unchanged, and a null
  // or absent one becomes "not_attempted".
  const skipped =
    code === "remote_workspace_privacy" ? KEPT_PRIVATE : { ...NOT_OBSERVED, code: code ?? "not_attempted" };
  return check(isSkipped ? skipped : UNAVAILABLE, isSkipped ? "skipped" : "warning", {
    connectionCount: 0,
    reportedConnectionCount: 0,
    truncated: false,
    notReadyCount: 0,
  });
}

function observedCheck({
  organizationConnectionsProbe: { totalCount, truncated },
  organizationConnections: connections,
}: AgentContextDiagnosticsRequest): AgentContextDiagnosticCheck {
  const notReady = connections.filter(needsAttention);
  const members = notReady.filter(({ credentialMode }) => credentialMode === "per_member").length;
  // Each connection that is not per-member falls to the administrator, so both counts add up to
  // `notReadyCount`. With five connections, three of them not ready and two of those per-member,
  // `members` is 2 and `admins` is 1, which selects `BOTH_ACT`.
  const admins = notReady.length - members;
  const finding = truncated ? TRUNCATED : whoActs(members > 0, admins > 0);
  // `connectionCount` is the total that the client claims, while `reportedConnectionCount` is the
  // length of the list it sent; the other counts cover that list alone.
  return check(finding, finding === READY ? "passed" : "warning", {
    connectionCount: totalCount,
    reportedConnectionCount: connections.length,
    truncated,
    notReadyCount: notReady.length,
    memberActionCount: members,
    organizationAdminActionCount: admins,
  });
}

function needsAttention(connection: OrganizationConnectionSummary): boolean {
  const { credentialMode, connected, connectedForMe, needsReconnect, missingFeatureCount } = connection;
  // A pending reconnection or a missing feature outweighs a working connection: a shared one with
  // `connected` true and `missingFeatureCount` 1 still needs attention. Outside shared mode only
  // `connectedForMe` counts, so somebody else's sign-in does not make a per-member connection
  // ready.
  return (
    needsReconnect || missingFeatureCount > 0 || !(credentialMode === "shared" ? connected : connectedForMe)
  );
}

function whoActs(member: boolean, admin: boolean): Finding {
  if (member) return admin ? BOTH_ACT : MEMBER_ACTS;
  return admin ? ADMIN_ACTS : READY;
}

function check(
  finding: Finding,
  status: Verdict["status"],
  details: AgentContextDiagnosticCheck["details"],
): AgentContextDiagnosticCheck {
  // The evidence kind is the same for skipped and unavailable probes, as the client is the source
  // in those cases too.
  const verdict: Verdict = { ...finding, status, evidenceKind: "client-observed" };
  return diagnosticCheck("organization-connections", verdict, details);
}
