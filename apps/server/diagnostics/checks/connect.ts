// Checks whether the agent is told about the cloud in the way that the workspace's own configuration allows.
import type { AgentContextDiagnosticCheck } from "@tidewell/types";
import type { ConnectSteering } from "../evidence/connect.ts";
import { diagnosticCheck, NO_ACTION, type Verdict } from "./check.ts";

/**
 * Takes precedence over the other two verdicts, as nothing can be concluded about drift without
 * the state.
 */
const UNAVAILABLE: Verdict = {
  status: "warning",
  evidenceKind: "unavailable",
  owner: "tidewell-server",
  code: "connect_state_unavailable",
  message: "The passive Connect steering state could not be inspected.",
  action: "Verify the TideWell server runtime state and rerun diagnostics.",
};

const DRIFTED: Verdict = {
  status: "warning",
  evidenceKind: "derived",
  owner: "tidewell-server",
  code: "cross_workspace_steering_drift",
  message:
    "Global Connect steering sees TideWell Cloud, but the selected workspace does not contain that managed MCP.",
  action: "Reconnect or sync TideWell Cloud for the selected workspace.",
};

/**
 * Has no code, because the code depends on the branch and is added in verdict().
 */
const CONSISTENT: Omit<Verdict, "code"> = {
  status: "passed",
  evidenceKind: "derived",
  owner: "tidewell-client",
  message: "The expected Connect steering branch is internally consistent for the selected workspace.",
  action: NO_ACTION,
};

/**
 * Reports the raw flags beside every verdict. The snapshot is read even when the state is
 * unavailable, so the evidence must hold a snapshot object in that case too.
 */
export function connectSteeringCheck(steering: ConnectSteering): AgentContextDiagnosticCheck {
  const { branch, status, snapshot, isCloudSelected } = steering;
  return diagnosticCheck("connect-steering-scope", verdict(steering), {
    expectedBranch: branch,
    connectStateStatus: status,
    connectEnabled: snapshot.connectEnabled,
    globalCloudMcpPresent: snapshot.cloudMcpPresent,
    selectedWorkspaceCloudMcpPresent: isCloudSelected,
  });
}

function verdict({ isAvailable, hasDrifted, branch }: ConnectSteering): Verdict {
  // Asked first, so that hasDrifted is consulted only when the state could be inspected.
  if (!isAvailable) return UNAVAILABLE;
  // The branch becomes the end of the code, so each branch can be told apart in the report
  // although status and message stay the same.
  return hasDrifted ? DRIFTED : { ...CONSISTENT, code: `connect_branch_${branch}` };
}
