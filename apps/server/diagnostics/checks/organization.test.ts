/*
 * Feeds organizationCheck with connection lists and probe states and compares the verdict, the
 * owner and the number of connections each side must act on. The first test runs every list twice,
 * once complete and once marked as truncated. The second covers probes that observed nothing,
 * where the list is empty and the verdict comes from the probe's status and code.
 */
import type { OrganizationConnectionSummary } from "@tidewell/types";
import { expect, it } from "vitest";
import { organizationCheck } from "./organization.ts";

/**
 * A connection that needs nothing from anyone; each case spoils a single field.
 */
const ready = { connected: true, connectedForMe: true, needsReconnect: false, missingFeatureCount: 0 };

function row(
  credentialMode: "shared" | "per_member",
  state: Partial<OrganizationConnectionSummary> = {},
): OrganizationConnectionSummary {
  // The state is spread last so that it overrides the ready defaults.
  return { id: "c", name: "Mail", credentialMode, ...ready, ...state };
}

it("names who has to act on which connections", () => {
  // Each pair of numbers is member actions, then admin actions. For a shared connection
  // connectedForMe must not count, and for a per-member one connected must not, so the second list
  // is still ready. The last list counts connections, not features: two missing features on one
  // connection give 1.
  const cases: [OrganizationConnectionSummary[], string, string, [number, number]][] = [
    [[], "organization_connections_ready", "tidewell-client", [0, 0]],
    [
      [row("shared", { connectedForMe: false }), row("per_member", { connected: false })],
      "organization_connections_ready",
      "tidewell-client",
      [0, 0],
    ],
    [[row("per_member", { connectedForMe: false })], "organization_member_action_required", "member", [1, 0]],
    [
      [row("shared", { needsReconnect: true })],
      "organization_admin_action_required",
      "organization-admin",
      [0, 1],
    ],
    [
      [row("per_member", { missingFeatureCount: 2 }), row("shared", { connected: false })],
      "organization_member_and_admin_action_required",
      "member-and-organization-admin",
      [1, 1],
    ],
  ];
  for (const [
    organizationConnections,
    code,
    owner,
    [memberActionCount, organizationAdminActionCount],
  ] of cases) {
    const probe = { status: "observed", code: null, totalCount: organizationConnections.length } as const;
    const request = { organizationConnectionsProbe: { ...probe, truncated: false }, organizationConnections };
    // The expected status follows from the code's ending, as only the ready verdict passes.
    expect(organizationCheck(request)).toMatchObject({
      ...{ status: code.endsWith("ready") ? "passed" : "warning", code, owner },
      details: { memberActionCount, organizationAdminActionCount },
    });
    // The total exceeds the rows in the list, so connectionCount must come from the probe, while
    // memberActionCount still counts the listed rows.
    const cut = { ...probe, totalCount: 250, truncated: true };
    // Truncation has to win over every verdict above, even over ready, because unlisted
    // connections could still need action.
    expect(organizationCheck({ ...request, organizationConnectionsProbe: cut })).toMatchObject({
      ...{ status: "warning", code: "organization_connections_truncated", owner: "tidewell-client" },
      details: { connectionCount: 250, memberActionCount },
    });
  }
});

it.each([
  ["unavailable", "list_failed", "warning", "organization_connections_unavailable", "tidewell-client"],
  ["skipped", "remote_workspace_privacy", "skipped", "remote_workspace_privacy", "tidewell-client"],
  ["skipped", "not_attempted", "skipped", "not_attempted", "member"],
] as const)("passes on that nothing was observed: %s, %s", (status, reason, verdict, code, owner) => {
  // A failed listing gets a code of its own, while the two skipped reasons are handed on unchanged
  // as the check's code. Only not_attempted leaves the next step to the member.
  const probe = { status, code: reason, totalCount: 0, truncated: false };
  const check = organizationCheck({ organizationConnectionsProbe: probe, organizationConnections: [] });
  expect(check).toMatchObject({ status: verdict, code, owner });
});
