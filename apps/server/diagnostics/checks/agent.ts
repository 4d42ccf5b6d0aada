// Checks whether the engine's default agent is the product's own, with the prompt that this server gave it.
import type { AgentContextDiagnosticCheck } from "@tidewell/types";
import { type AgentEvidence, isPrimaryAgent, TIDEWELL_AGENT_NAME } from "../evidence/agent.ts";
import type { EngineEvidence } from "../evidence/engine.ts";
import type { RuntimeEvidence } from "../evidence/runtime-rows.ts";
import { diagnosticCheck, NO_ACTION, RERUN_WITH_HEALTHY_ENGINE, type Verdict } from "./check.ts";

/**
 * Holds only what differs between the outcomes of a live inspection. `effectiveVerdict` adds the
 * status, evidence kind, owner and action, which depend on nothing but pass or fail.
 */
type Finding = Pick<Verdict, "code" | "message">;

/**
 * The one finding that passes. It is recognised by object identity, not by its code, so
 * `effectiveFinding` must return this very constant; a copy with the same text would be reported
 * as failed.
 */
const SELECTED: Finding = {
  code: "effective_tidewell_agent_selected",
  message: "The effective engine default selects the resolved TideWell agent.",
};
const MISSING: Finding = {
  code: "effective_tidewell_agent_missing",
  message: "The effective engine configuration does not contain the TideWell agent.",
};
const NOT_DEFAULT: Finding = {
  code: "effective_default_agent_mismatch",
  message: "The effective engine default does not select the TideWell agent.",
};
/**
 * Reached only once the default already names the agent, so it tells of a correct selection that
 * can't take effect.
 */
const HIDDEN: Finding = {
  code: "effective_tidewell_agent_hidden",
  message: "The effective TideWell agent is hidden and cannot be used as the default agent.",
};
const NOT_PRIMARY: Finding = {
  code: "effective_tidewell_agent_not_primary",
  message: "The effective TideWell agent is subagent-only and cannot be used as the default agent.",
};

/**
 * The two configured findings bring their own owner because it differs between them, whereas every
 * live finding belongs to the engine.
 */
const OVERRIDDEN: Finding & Pick<Verdict, "owner"> = {
  owner: "member",
  code: "configured_agent_has_override_layers",
  message:
    "The configured TideWell agent intent has project override layers and could not be confirmed live.",
};
const INTENT_ONLY: Finding & Pick<Verdict, "owner"> = {
  owner: "opencode-engine",
  code: "runtime_agent_intent_only",
  message: "Only the configured TideWell agent intent was available; effective resolution was not observed.",
};

/** Findings about the prompt: "effective" if the engine itself has told its prompt, else "configured". */
const PROMPT_FINDINGS = {
  canonical: {
    effective: {
      code: "effective_prompt_matches_canonical",
      message:
        "The effective TideWell base prompt exactly matches the canonical configured injection and contains every required marker.",
    },
    configured: {
      code: "configured_prompt_matches_canonical",
      message:
        "The configured TideWell base prompt intent matches its canonical generated injection and contains every required marker.",
    },
  },
  incomplete: {
    effective: {
      code: "effective_prompt_markers_missing",
      message: "The effective TideWell base prompt is missing one or more required markers.",
    },
    configured: {
      code: "configured_prompt_markers_missing",
      message: "The configured TideWell base prompt intent is missing one or more required markers.",
    },
  },
  changed: {
    effective: {
      code: "effective_prompt_digest_mismatch",
      message:
        "The effective TideWell base prompt contains the markers but does not match the canonical configured injection.",
    },
    configured: {
      code: "configured_prompt_digest_mismatch",
      message:
        "The configured TideWell base prompt markers are present, but its digest does not match the canonical generated injection.",
    },
  },
};

/**
 * Prefers what the engine reported over what was configured: with a snapshot the verdict can pass
 * or fail, without one it is a warning at best and at worst. The details carry both sides, so a
 * reader can compare them whichever verdict was chosen.
 */
export function agentResolutionCheck(
  agent: AgentEvidence,
  { snapshot }: EngineEvidence,
  { status }: RuntimeEvidence,
): AgentContextDiagnosticCheck {
  const { configured, effective, defaultAgent, project } = agent;
  // Worked out even without a snapshot, when the verdict ignores it. The details guard it with
  // `snapshot &&`, so an agent can't be called usable on evidence that the engine never gave.
  const finding = effectiveFinding(agent);
  const verdict = snapshot ? effectiveVerdict(finding) : configuredVerdict(agent, status);
  return diagnosticCheck("agent-resolution", verdict, {
    configuredAgentPresent: configured !== null,
    effectiveAgentPresent: snapshot && effective !== null,
    effectiveDefaultAgentIsTidewell: snapshot && defaultAgent === TIDEWELL_AGENT_NAME,
    effectiveAgentHidden: effective?.hidden ?? null,
    effectiveAgentMode: effective?.mode ?? null,
    effectiveAgentUsableAsDefault: snapshot && finding === SELECTED,
    projectLayersAvailable: project.available,
    projectDefaultAgentOverride: project.defaultAgentOverride,
    projectAgentConfigOverride: project.agentConfigOverride,
    projectAgentFileOverride: project.agentFileOverride,
    runtimeInspectionStatus: status,
  });
}

/**
 * Picks one of six texts by two independent questions: the state of the prompt, and whether the
 * engine or only the configuration supplied it. Unlike the agent check, this one can pass or fail
 * without a snapshot; only the evidence kind and owner change then.
 */
export function promptCheck(
  { prompt: { markers, length }, isPromptCanonical }: AgentEvidence,
  { snapshot }: EngineEvidence,
): AgentContextDiagnosticCheck {
  const isComplete = Object.values(markers).every(Boolean);
  // Missing markers outrank the comparison with the canonical prompt. With one marker false the
  // result is "incomplete" whatever `isPromptCanonical` says; "changed" therefore implies that
  // every marker is present.
  const result = !isComplete ? "incomplete" : isPromptCanonical ? "canonical" : "changed";
  const passes = result === "canonical";
  return diagnosticCheck(
    "agent-prompt-markers",
    {
      ...PROMPT_FINDINGS[result][snapshot ? "effective" : "configured"],
      status: passes ? "passed" : "failed",
      evidenceKind: snapshot ? "observed" : "expected",
      owner: snapshot ? "opencode-engine" : "tidewell-server",
      action: passes ? NO_ACTION : "Restore the canonical TideWell runtime agent definition.",
    },
    {
      ...markers,
      promptLength: length,
      canonicalPromptDigestMatch: isPromptCanonical,
      rawPromptIncluded: false,
    },
  );
}

/**
 * The first obstacle wins, so the order decides what is reported. A hidden agent that is also not
 * the default gives `NOT_DEFAULT`, and hiding shows up only after the default is mended.
 */
function effectiveFinding({ effective, defaultAgent }: AgentEvidence): Finding {
  if (!effective) return MISSING;
  if (defaultAgent !== TIDEWELL_AGENT_NAME) return NOT_DEFAULT;
  if (effective.hidden) return HIDDEN;
  return isPrimaryAgent(effective) ? SELECTED : NOT_PRIMARY;
}

function effectiveVerdict(finding: Finding): Verdict {
  const passes = finding === SELECTED;
  return {
    ...finding,
    status: passes ? "passed" : "failed",
    evidenceKind: "observed",
    owner: "opencode-engine",
    action: passes
      ? NO_ACTION
      : "Restore the TideWell agent and default-agent injection, then restart the selected workspace engine.",
  };
}

/**
 * Configuration alone proves nothing about the running engine, so the status stays "warning" in
 * every case. For example, an agent file override with an available runtime gives `OVERRIDDEN`
 * with evidence "expected"; the same override with another runtime status gives "unavailable".
 */
function configuredVerdict({ project }: AgentEvidence, runtime: RuntimeEvidence["status"]): Verdict {
  const { defaultAgentOverride, agentConfigOverride, agentFileOverride } = project;
  // One kind of override is enough, since each could change the agent that the engine resolves.
  const isOverridden = defaultAgentOverride || agentConfigOverride || agentFileOverride;
  return {
    ...(isOverridden ? OVERRIDDEN : INTENT_ONLY),
    status: "warning",
    evidenceKind: runtime === "available" ? "expected" : "unavailable",
    action: RERUN_WITH_HEALTHY_ENGINE,
  };
}
