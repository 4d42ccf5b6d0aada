// Checks whether a permission rule hides the cloud's tools from the agent.
import type { AgentContextDiagnosticCheck } from "@tidewell/types";
import type { McpLayerInventory } from "../../mcp/entries/layer-inventory.ts";
import type { EngineEvidence } from "../evidence/engine.ts";
import type { ToolPolicyEvidence } from "../evidence/tool-policy.ts";
import { diagnosticCheck, RERUN_WITH_HEALTHY_ENGINE, type Verdict } from "./check.ts";

/**
 * Shared by both denials, since the remedy is the same whether the rule was found in files or in
 * the engine's policy.
 */
const ALLOW_TOOLS =
  "Allow the denied tidewell-cloud capability tool IDs in top-level or TideWell agent permission policy, then rerun diagnostics.";

/**
 * Takes the place of `VERDICTS.denied` when there is no snapshot: the denial then follows from
 * files, so its evidence is "derived" and not "observed".
 */
const DENIED_BY_FILES: Verdict = {
  status: "failed",
  evidenceKind: "derived",
  owner: "member",
  code: "required_connect_tools_denied_by_static_policy",
  message:
    "A passively inspected static OpenCode policy denies one or more required TideWell Cloud capability tools.",
  action: ALLOW_TOOLS,
};

/**
 * The `Record` type demands an entry for each status, so a new status in `ToolPolicyEvidence` does
 * not compile until it has a verdict.
 */
const VERDICTS: Record<ToolPolicyEvidence["status"], Verdict> = {
  denied: {
    status: "failed",
    evidenceKind: "observed",
    owner: "member",
    code: "required_connect_tools_denied_by_effective_policy",
    message:
      "The effective OpenCode agent policy hides one or more required TideWell Cloud capability tools.",
    action: ALLOW_TOOLS,
  },
  unavailable: {
    status: "warning",
    evidenceKind: "unavailable",
    owner: "opencode-engine",
    code: "effective_connect_tool_policy_unavailable",
    message:
      "Required TideWell Cloud tool visibility could not be verified from the effective selected-engine agent.",
    action: RERUN_WITH_HEALTHY_ENGINE,
  },
  available: {
    status: "passed",
    evidenceKind: "observed",
    owner: "tidewell-server",
    code: "required_connect_tool_ids_not_denied_by_effective_policy",
    message:
      "The effective OpenCode agent policy does not deny either required TideWell Cloud candidate tool ID; the live engine tool registry was not read.",
    action:
      "No policy change is required; confirm catalog and registration evidence because this policy check alone does not prove live tool presence.",
  },
};

export function toolPermissionsCheck(
  { status, reported, unavailableReasons, effective }: ToolPolicyEvidence,
  { toolPolicy }: McpLayerInventory,
  { snapshot }: EngineEvidence,
): AgentContextDiagnosticCheck {
  // Only a denial needs this distinction. An "unavailable" status without a snapshot still takes
  // its verdict from the table.
  const isDeniedByFiles = status === "denied" && !snapshot;
  // `reported` is spread first, so the keys named after it win if both hold the same one. The
  // overall `status` selects the verdict, whereas the details give `effective.status`, which is a
  // separate value. The two flags derived from it are always opposites: "unavailable" gives
  // `effectivePolicySnapshotApplied` false and `effectiveEnginePolicyNotObserved` true.
  return diagnosticCheck(
    "agent-connect-tool-permissions",
    isDeniedByFiles ? DENIED_BY_FILES : VERDICTS[status],
    {
      ...reported,
      staticPolicyScope: toolPolicy.scope,
      staticPolicyLayerStatus: toolPolicy.status,
      effectivePolicyStatus: effective.status,
      effectivePolicySnapshotApplied: effective.status !== "unavailable",
      policyUnavailableReasons: unavailableReasons,
      effectiveEnginePolicyNotObserved: effective.status === "unavailable",
    },
  );
}
