import { describe, expect, it } from "vitest";
import { CLOUD_MCP_FAILURES } from "./failure-catalogue.ts";
import {
  extractDiagnosticIds,
  failure,
  firstFailureFromDenies,
  inferFailedStatus,
  opencodeRequestFailure,
  phaseFromFailure,
  statusFailure,
  thrownOpencodeFailure,
} from "./failures.ts";

describe("the catalogue", () => {
  it("tells people in every case what happened and what to do", () => {
    for (const [name, row] of Object.entries(CLOUD_MCP_FAILURES)) {
      const { code, message, recommendedAction, ...others } = row;
      const words = "aliases" in others ? [code, ...others.aliases] : [code];
      for (const word of words) expect(word, name).toMatch(/^[a-z]+(_[a-z]+)+$/);
      expect(message, name).toMatch(/^[A-Zt].*\.$/);
      expect(recommendedAction, name).toMatch(/^[A-Z]/);
    }
  });

  it("has a phase for every code but those that stand for a failing engine", () => {
    const codes = Object.values(CLOUD_MCP_FAILURES).filter(
      (row) => phaseFromFailure(row) === "engine_failed",
    );
    expect(codes.map(({ code }) => code)).toEqual(["opencode_tool_ids_unavailable", "probe_unreachable"]);
  });
});

it("keeps credentials out of the record, but the ids by which support finds the request", () => {
  const record = failure({
    ...CLOUD_MCP_FAILURES.tokenInvalid,
    details: {
      headers: { authorization: "Bearer secret-1" },
      response: { request_id: "req-1", text: "request id: req-2, reference-id=ref.9; Bearer secret-2" },
    },
  });
  expect(record).toMatchObject({ requestId: "req-1", referenceId: "ref.9" });
  expect(JSON.stringify(record)).not.toContain("secret");
  expect(failure({ ...CLOUD_MCP_FAILURES.tokenInvalid, aliases: [] })).not.toHaveProperty("aliases");
  expect(extractDiagnosticIds('{"request_id":"abc"}')).toEqual({});
});

describe("what the engine says of a failed connection", () => {
  it.each([
    ["403 mcp_session_revoked This sign-in was revoked.", "mcp_session_revoked", "engine_needs_auth"],
    ["The bearer token expired", "invalid_mcp_token", "engine_needs_auth"],
    ["missing_mcp_token: Provide a bearer token with MCP scope.", "missing_mcp_token", "engine_needs_auth"],
    ["membership_required", "mcp_membership_revoked", "engine_needs_auth"],
    ["insufficient_scope", "insufficient_mcp_scope", "engine_needs_auth"],
    ["Refused by the organisation's policy.", "wrong_mcp_resource", "engine_needs_auth"],
    ["fetch failed: certificate has expired", "opencode_mcp_sync_failed", "registration_failed"],
    ["unknown certificate authority", "opencode_mcp_sync_failed", "registration_failed"],
    [undefined, "opencode_mcp_sync_failed", "registration_failed"],
  ])("%s", (error, code, phase) => {
    const found = inferFailedStatus(error);
    expect([found.code, phaseFromFailure(found)]).toEqual([code, phase]);
  });

  it.each([
    [undefined, "engine_missing"],
    ["disabled", "engine_disabled"],
    ["needs_auth", "engine_needs_auth"],
    ["needs_client_registration", "registration_failed"],
    ["failed", "registration_failed"],
    ["starting", "registration_failed"],
  ])("status %s", (status, phase) => {
    expect(phaseFromFailure(statusFailure(status === undefined ? undefined : { status }))).toBe(phase);
  });
});

describe("a call to the engine that gave nothing", () => {
  it.each([
    ["engine_delivery", 502, "opencode_engine_unreachable", true],
    ["engine_delivery", 400, "opencode_mcp_sync_failed", false],
    ["tool_registration", 404, "opencode_tool_ids_unsupported", false],
    ["tool_registration", 503, "opencode_tool_ids_unavailable", true],
    ["provider_projection", 404, "provider_tool_projection_missing", false],
  ] as const)("%s, status %i", (stage, status, code, retryable) => {
    const found = opencodeRequestFailure(stage, "/x", { status }, "no");
    expect(found).toMatchObject({ stage, code, retryable, details: { path: "/x", status, error: "no" } });
  });

  it("is unreachable when it failed, at the stage of the call", () => {
    const found = thrownOpencodeFailure("provider_projection", "/provider", new Error("refused"));
    expect(found).toMatchObject({ stage: "provider_projection", details: { error: "refused" } });
    expect(phaseFromFailure(found)).toBe("engine_unreachable");
  });
});

it("names every rule that takes the tools away", () => {
  const deny = { source: "config.global", style: "tools", pattern: "*", matched: "x" } as const;
  expect(firstFailureFromDenies([])).toBeNull();
  expect(firstFailureFromDenies([deny])).toMatchObject({
    code: "cloud_tools_denied",
    details: { denies: [deny] },
  });
  expect(phaseFromFailure(null)).toBe("ready");
  expect(phaseFromFailure(CLOUD_MCP_FAILURES.nothingStored)).toBe("missing_desired");
});
