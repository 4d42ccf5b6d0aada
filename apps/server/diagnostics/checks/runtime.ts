// Checks whether the workspace has an engine, and whether the configuration that this server keeps for it can be read.
import type { AgentContextDiagnosticCheck } from "@tidewell/types";
import type { WorkspaceInfo } from "../../platform/model/types.ts";
import type { RuntimeEvidence } from "../evidence/runtime-rows.ts";
import type { DiagnosticTextGate } from "../text-safety.ts";
import { diagnosticCheck, NO_ACTION, type Verdict } from "./check.ts";

const START_RUNTIME = "Start or configure the selected workspace runtime, then rerun diagnostics.";
const ASK_OWNING_SERVER = "Run diagnostics on the TideWell server that owns the workspace.";

/**
 * Serves two statuses, "unreadable" and "invalid-row"; `runtimeInspectionStatus` in the details
 * tells them apart.
 */
const UNREADABLE: Verdict = {
  status: "failed",
  evidenceKind: "unavailable",
  owner: "tidewell-server",
  code: "runtime_config_unreadable",
  message: "The selected workspace runtime configuration could not be safely decoded.",
  action: "Repair the TideWell runtime state before relying on injected configuration.",
};

/**
 * Lacks an action because the remedy depends on where the workspace lives; `verdict` fills it in.
 */
const NO_ENGINE: Omit<Verdict, "action"> = {
  status: "failed",
  evidenceKind: "derived",
  owner: "member",
  code: "workspace_engine_unconfigured",
  message: "The selected workspace does not have an OpenCode runtime endpoint configured.",
};

const REMOTE: Verdict = {
  status: "warning",
  evidenceKind: "derived",
  owner: "tidewell-server",
  code: "remote_workspace_runtime_not_inspected",
  message: "A local runtime row was not inspected for the remote workspace shell.",
  action: ASK_OWNING_SERVER,
};

/**
 * The fallback for a status that no earlier branch of `verdict` has claimed, and therefore only a
 * warning.
 */
const NOT_INITIALIZED: Verdict = {
  status: "warning",
  evidenceKind: "derived",
  owner: "tidewell-server",
  code: "runtime_config_not_initialized",
  message: "The runtime configuration database or selected workspace row has not been initialized.",
  action: START_RUNTIME,
};

const CONFIGURED: Verdict = {
  status: "passed",
  evidenceKind: "derived",
  owner: "tidewell-server",
  code: "workspace_runtime_configured",
  message: "The selected workspace runtime configuration is available and the engine endpoint is configured.",
  action: NO_ACTION,
};

export function runtimeHealthCheck(
  { workspaceType, remoteType }: WorkspaceInfo,
  engineConfigured: boolean,
  { status, vault, durationMs }: RuntimeEvidence,
  gate: DiagnosticTextGate,
): AgentContextDiagnosticCheck {
  // The vault appears only in the details and never changes the verdict, so a recovered vault can
  // stand beside "passed". Without vault evidence its status reads "not-inspected" and the other
  // two values have nothing to show. The quarantine location is the one value here that goes
  // through the gate.
  return diagnosticCheck(
    "workspace-runtime",
    verdict(status, engineConfigured),
    {
      workspaceType,
      remoteType: remoteType ?? null,
      runtimeInspectionStatus: status,
      managedMcpVaultStatus: vault?.status ?? "not-inspected",
      managedMcpVaultRecoveredAt: vault?.recovery?.at ?? null,
      managedMcpVaultQuarantinedTo: gate.label(vault?.recovery?.quarantinedTo, 500),
    },
    durationMs,
  );
}

/**
 * The order of the tests sets the priority. An unreadable configuration comes first, even if no
 * engine is configured. A missing engine comes before the remote case: "remote-workspace" without
 * an engine fails and points to the owning server, while the same status with an engine only warns
 * through `REMOTE`. "available" passes only once both hurdles are cleared.
 */
function verdict(status: RuntimeEvidence["status"], engineConfigured: boolean): Verdict {
  if (status === "unreadable" || status === "invalid-row") return UNREADABLE;
  const isRemote = status === "remote-workspace";
  if (!engineConfigured) return { ...NO_ENGINE, action: isRemote ? ASK_OWNING_SERVER : START_RUNTIME };
  if (isRemote) return REMOTE;
  return status === "available" ? CONFIGURED : NOT_INITIALIZED;
}
