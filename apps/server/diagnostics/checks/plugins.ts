// Checks whether the engine has the plugin that tells the agent about the cloud. Only a turn could prove that the
// plugin runs.
import type { AgentContextDiagnosticCheck } from "@tidewell/types";
import type { EngineEvidence } from "../evidence/engine.ts";
import type { PluginEvidence } from "../evidence/plugins.ts";
import { diagnosticCheck, NO_ACTION, type Verdict } from "./check.ts";

/**
 * The inner keys must match those of `MISSING`, because `pluginRegistrationCheck` picks one of the
 * two tables first and then indexes it with "effective" or "configured".
 */
const FOUND = {
  effective: {
    code: "connect_steering_plugin_effective",
    message: "The Connect steering plugin is present in the effective engine configuration.",
  },
  configured: {
    code: "connect_steering_plugin_configured",
    message: "The Connect steering plugin is present in the configured runtime injection intent.",
  },
};

/**
 * Both entries share one code, so only the message, the owner and the evidence kind show which
 * configuration was looked at.
 */
const MISSING = {
  effective: {
    code: "connect_steering_plugin_missing",
    message: "The Connect steering plugin is missing from the effective engine configuration.",
  },
  configured: {
    code: "connect_steering_plugin_missing",
    message: "The Connect steering plugin is missing from the configured runtime injection intent.",
  },
};

/**
 * Holds just a code and a message, which are laid over an entry of `FOUND`; the status, owner and
 * action are set separately.
 */
const FILE_LOST = {
  code: "runtime_plugin_file_missing",
  message: "A file of the TideWell runtime plugin bundle is missing, so the engine cannot load that plugin.",
};

/**
 * A constant verdict: no evidence turns it into a pass, since diagnostics start no turn that could
 * show the plugin at work.
 */
const EXECUTION_NOT_OBSERVED: Verdict = {
  status: "warning",
  evidenceKind: "unavailable",
  owner: "opencode-engine",
  code: "per_request_connect_context_not_observed",
  message:
    "The canonical Connect plugin configuration was checked, but diagnostics did not start an LLM turn and cannot prove its per-request context transform or complete tool registry execution.",
  action:
    "Review the canonical plugin match, effective permission, MCP registration, and cloud catalog checks together; use a controlled agent turn if execution proof is required.",
};

/**
 * With a snapshot the verdict speaks of what the engine has loaded as configuration; without one
 * it speaks of what this server intends to give it, and the evidence kind drops from "observed" to
 * "expected".
 */
export function pluginRegistrationCheck(
  { labels, hasConnectPlugin }: PluginEvidence,
  { snapshot }: EngineEvidence,
  hasLostPlugin: boolean,
): AgentContextDiagnosticCheck {
  const passes = hasConnectPlugin && !hasLostPlugin;
  // The order of the spreads matters: `FILE_LOST` replaces the code and message of `FOUND`. It
  // applies only if the Connect plugin is listed, so a missing entry keeps its own message. With
  // the plugin listed, a file lost and no snapshot, the result is "failed" with the code
  // "runtime_plugin_file_missing", owned by "tidewell-server".
  return diagnosticCheck(
    "plugin-registration",
    {
      ...(hasConnectPlugin ? FOUND : MISSING)[snapshot ? "effective" : "configured"],
      ...(hasConnectPlugin && hasLostPlugin && FILE_LOST),
      status: passes ? "passed" : "failed",
      evidenceKind: snapshot ? "observed" : "expected",
      owner: snapshot ? "opencode-engine" : "tidewell-server",
      action: passes ? NO_ACTION : "Restore the canonical TideWell runtime plugin bundle.",
    },
    {
      configuredPluginLabels: labels,
      canonicalPluginSpecMatched: hasConnectPlugin,
      effectivePluginConfigurationObserved: snapshot !== null,
      pluginExecutionNotClaimed: true,
    },
  );
}

export function pluginToolsCheck(
  { hasConnectPlugin }: PluginEvidence,
  { snapshot }: EngineEvidence,
): AgentContextDiagnosticCheck {
  // Only the first two details depend on the evidence. The false values are literals, and would
  // have to change if diagnostics ever read the tool catalog or started a turn.
  return diagnosticCheck("engine-plugin-tools", EXECUTION_NOT_OBSERVED, {
    effectivePluginConfigurationObserved: snapshot !== null,
    canonicalPluginSpecMatched: hasConnectPlugin,
    engineToolCatalogReadPerformed: false,
    llmTurnStarted: false,
    perRequestContextTransformObserved: false,
  });
}
