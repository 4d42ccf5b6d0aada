// Finds out whether permission rules hide the cloud's tools from the agent. A rule that makes the engine ask doesn't
// hide a tool.
import type { AgentEvidence as ReportedAgent } from "@tidewell/types";
import type { McpLayerInventory } from "../../mcp/entries/layer-inventory.ts";
import { prefixedCloudToolId } from "../../organisation/cloud/contracts.ts";
import type { PermissionAction } from "../../platform/model/permissions.ts";
import { REQUIRED_CLOUD_TOOL_IDS } from "../probe/contracts.ts";
import { isPrimaryAgent, TIDEWELL_AGENT_NAME } from "./agent.ts";
import { type EffectiveEngineSnapshot, effectiveToolDecision } from "./agent-context-engine-inspection.ts";

export interface EffectiveToolPolicy {
  status: "available" | "denied" | "unavailable";
  decisions: ReadonlyMap<string, PermissionAction | undefined>;
  deniedToolIds: string[];
  unavailableReasons: string[];
}

export interface ToolPolicyEvidence {
  /** Based on the configuration files alone, which can prove that a tool is denied, but never that it is visible. */
  status: EffectiveToolPolicy["status"];
  deniedToolIds: string[];
  unavailableReasons: string[];
  /** The rules as the engine applies them. */
  effective: EffectiveToolPolicy;
  reported: ToolPermissions;
}

type ToolPermissions = ReportedAgent["configuredTidewellAgent"]["connectToolPermissions"];
type ToolPermission = ToolPermissions["searchCapabilities"];

const [SEARCH, EXECUTE] = REQUIRED_CLOUD_TOOL_IDS;

/** The tools by the engine's names for them. */
export const REQUIRED_CLOUD_AGENT_TOOL_IDS = [
  prefixedCloudToolId(SEARCH),
  prefixedCloudToolId(EXECUTE),
] as const;

const PERMISSIONS: Record<PermissionAction, ToolPermission> = {
  allow: "allowed",
  ask: "approval-required",
  deny: "denied",
};

export function inspectToolPolicy(
  snapshot: EffectiveEngineSnapshot | null,
  files: McpLayerInventory["toolPolicy"],
): ToolPolicyEvidence {
  const effective = assessEffectiveToolPolicy(snapshot);
  const policy = snapshot ? effective : staticPolicy(effective, files);
  const [search, execute] = REQUIRED_CLOUD_AGENT_TOOL_IDS;
  return {
    ...policy,
    effective,
    reported: {
      searchCapabilities: reportedToolPermission(policy, search),
      executeCapability: reportedToolPermission(policy, execute),
      deniedRelevantToolCount: policy.status === "unavailable" ? null : policy.deniedToolIds.length,
    },
  };
}

export function assessEffectiveToolPolicy(snapshot: EffectiveEngineSnapshot | null): EffectiveToolPolicy {
  if (!snapshot) return unavailable("effective_engine_snapshot_unavailable");
  const agent = snapshot.agents.find(({ name }) => name === TIDEWELL_AGENT_NAME);
  if (!agent) return unavailable("effective_tidewell_agent_missing");
  if (snapshot.defaultAgent !== TIDEWELL_AGENT_NAME || agent.hidden || !isPrimaryAgent(agent)) {
    return unavailable("effective_tidewell_agent_unusable_as_default");
  }
  const decisions = new Map(
    REQUIRED_CLOUD_AGENT_TOOL_IDS.map((id) => [id, effectiveToolDecision(agent.permission, id)]),
  );
  const deniedToolIds = REQUIRED_CLOUD_AGENT_TOOL_IDS.filter((id) => decisions.get(id) === "deny");
  const status = deniedToolIds.length > 0 ? "denied" : "available";
  return { status, decisions, deniedToolIds, unavailableReasons: [] };
}

function reportedToolPermission(
  { decisions, deniedToolIds }: EffectiveToolPolicy,
  toolId: string,
): ToolPermission {
  if (deniedToolIds.includes(toolId)) return "denied";
  const decision = decisions.get(toolId);
  return decision ? PERMISSIONS[decision] : "unspecified";
}

function staticPolicy(
  effective: EffectiveToolPolicy,
  { status, deniedToolIds }: McpLayerInventory["toolPolicy"],
): EffectiveToolPolicy {
  const reasons = status === "unavailable" ? ["passive_static_policy_unavailable"] : [];
  return {
    ...effective,
    status: deniedToolIds.length > 0 ? "denied" : "unavailable",
    deniedToolIds,
    unavailableReasons: [...effective.unavailableReasons, ...reasons],
  };
}

function unavailable(reason: string): EffectiveToolPolicy {
  return { status: "unavailable", decisions: new Map(), deniedToolIds: [], unavailableReasons: [reason] };
}
