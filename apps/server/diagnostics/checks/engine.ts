// Checks whether the engine has told what it runs with.
import type { AgentContextDiagnosticCheck } from "@tidewell/types";
import { TIDEWELL_AGENT_NAME } from "../evidence/agent.ts";
import type { EngineEvidence, UnobservedEngineStatus } from "../evidence/engine.ts";
import { diagnosticCheck, NO_ACTION, RERUN_WITH_HEALTHY_ENGINE } from "./check.ts";

/**
 * The keys are check ids. They limit engineReadUnavailableCheck to these two checks and supply the
 * words that set their messages apart.
 */
const SUBJECTS = {
  "engine-config": "effective configuration",
  "engine-agent": "effective agent list",
};

/**
 * Translates the engine's status into a public code. The Record type makes the compiler ask for a
 * code as soon as another unobserved status is added.
 */
const UNAVAILABLE_CODES: Record<UnobservedEngineStatus, string> = {
  "not-configured": "engine_endpoint_not_configured",
  "not-supplied": "engine_diagnostics_reader_unavailable",
  invalid: "engine_diagnostics_response_invalid",
  unavailable: "engine_diagnostics_request_failed",
};

/**
 * Reports counts and flags from the engine's configuration, never the plugin or MCP entries
 * themselves.
 */
export function engineConfigCheck(engine: EngineEvidence): AgentContextDiagnosticCheck {
  // This guard also narrows the type: past it the snapshot is known to exist, and the helper gets
  // the variant that carries a status of failure.
  if (!engine.snapshot) return engineReadUnavailableCheck("engine-config", engine);
  const { snapshot, durationMs } = engine;
  return diagnosticCheck(
    "engine-config",
    {
      status: "passed",
      evidenceKind: "observed",
      owner: "opencode-engine",
      code: "effective_engine_config_observed",
      message: "The selected engine returned its effective merged configuration.",
      action: NO_ACTION,
    },
    {
      engineApiReadPerformed: true,
      defaultAgentPresent: snapshot.defaultAgent !== null,
      effectivePluginCount: snapshot.pluginSpecs.length,
      effectiveMcpCount: snapshot.mcps.length,
      rawConfigurationIncluded: false,
    },
    durationMs,
  );
}

export function engineAgentCheck(engine: EngineEvidence): AgentContextDiagnosticCheck {
  if (!engine.snapshot) return engineReadUnavailableCheck("engine-agent", engine);
  const { snapshot, durationMs } = engine;
  // Looks for the exact name. A missing agent is a finding and yields failed, unlike a missing
  // snapshot, which yields only a warning because nothing was seen.
  const agent = snapshot.agents.find(({ name }) => name === TIDEWELL_AGENT_NAME);
  // Without an agent, the hidden flag and the rule count become null instead of false and 0, so
  // that "no agent" can't be mistaken for "an agent without rules". The agent's prompt and rules
  // are not copied.
  return diagnosticCheck(
    "engine-agent",
    agent
      ? {
          status: "passed",
          evidenceKind: "observed",
          owner: "opencode-engine",
          code: "effective_tidewell_agent_observed",
          message: "The selected engine resolved the TideWell agent.",
          action: NO_ACTION,
        }
      : {
          status: "failed",
          evidenceKind: "observed",
          owner: "tidewell-server",
          code: "effective_tidewell_agent_missing",
          message: "The selected engine did not resolve an TideWell agent.",
          action: "Restore the TideWell runtime agent injection and restart the selected workspace engine.",
        },
    {
      engineApiReadPerformed: true,
      effectiveAgentCount: snapshot.agents.length,
      tidewellAgentPresent: agent !== undefined,
      tidewellAgentHidden: agent?.hidden ?? null,
      permissionRuleCount: agent?.permission.length ?? null,
      rawPromptIncluded: false,
    },
    durationMs,
  );
}

/**
 * Shared by both checks, so that the same engine failure gets the same code in each. wasRead comes
 * from the evidence, since a read may or may not have been made before the snapshot was found
 * lacking.
 */
function engineReadUnavailableCheck(
  id: keyof typeof SUBJECTS,
  { status, wasRead, durationMs }: Extract<EngineEvidence, { snapshot: null }>,
): AgentContextDiagnosticCheck {
  // Just one status gets its own advice: an engine that is not configured must first be set up,
  // while the other three call for a rerun against a healthy engine.
  return diagnosticCheck(
    id,
    {
      status: "warning",
      evidenceKind: "unavailable",
      owner: "opencode-engine",
      code: UNAVAILABLE_CODES[status],
      message: `The selected engine's ${SUBJECTS[id]} could not be safely observed.`,
      action:
        status === "not-configured"
          ? "Configure or start the selected workspace engine, then rerun diagnostics."
          : RERUN_WITH_HEALTHY_ENGINE,
    },
    { engineApiReadPerformed: wasRead, engineInspectionStatus: status },
    durationMs,
  );
}
