// Checks which MCP entries there are, and whether the engine has connected those that this server gave it.
import type { AgentContextDiagnosticCheck } from "@tidewell/types";
import type { McpLayerInventory } from "../../mcp/entries/layer-inventory.ts";
import type { EngineEvidence } from "../evidence/engine.ts";
import { MAX_REPORTED_MCPS, type McpInventoryEvidence, mcpLabel } from "../evidence/mcp-inventory.ts";
import { type RegistrationEvidence, withStatus } from "../evidence/registrations.ts";
import type { DiagnosticTextGate } from "../text-safety.ts";
import { diagnosticCheck, NO_ACTION, type Verdict } from "./check.ts";

/**
 * Limits the listed lines only; collisionCount still reports the full number.
 */
const MAX_REPORTED_COLLISIONS = 100;

/**
 * Shared by the collision verdict and by the truncated one when there are collisions as well.
 */
const REVIEW_COLLISIONS =
  "Review the listed MCP layer collisions and remove unintended duplicate definitions.";
const START_RUNTIME = "Start or repair the workspace runtime and rerun diagnostics.";

const ENGINE_INVENTORY: Verdict = {
  status: "passed",
  evidenceKind: "observed",
  owner: "opencode-engine",
  code: "engine_config_and_runtime_mcp_inventory_observed",
  message:
    "The selected engine's merged MCP configuration and TideWell-managed dynamic injection intent were inventoried as separate evidence sources.",
  action:
    "No action is required; review registration evidence for runtime-managed dynamic MCP connection state.",
};

/**
 * Has the same code as LAYERS_TRUNCATED below. The two differ in owner and evidence kind, as this
 * one rests on what the engine returned.
 */
const ENGINE_INVENTORY_TRUNCATED: Verdict = {
  status: "warning",
  evidenceKind: "observed",
  owner: "opencode-engine",
  code: "mcp_inventory_truncated",
  message:
    "The combined engine-configuration and runtime-managed MCP evidence exceeded the report limit and was truncated.",
  action: "Reduce the configured MCP count or inspect the engine and TideWell runtime sources directly.",
};

/**
 * Outranks truncation and collisions, since totals and name clashes mean little while a layer
 * could not be read.
 */
const LAYER_UNREADABLE: Verdict = {
  status: "warning",
  evidenceKind: "unavailable",
  owner: "member",
  code: "mcp_config_layer_unreadable",
  message: "One or more static MCP configuration layers are invalid or unreadable.",
  action: "Repair the invalid or unreadable OpenCode configuration layer, then rerun diagnostics.",
};

const LAYERS_TRUNCATED: Verdict = {
  status: "warning",
  evidenceKind: "derived",
  owner: "tidewell-server",
  code: "mcp_inventory_truncated",
  message: "The passive MCP inventory exceeded the report limit and was truncated.",
  action: "Reduce the configured MCP layer count or inspect the server configuration directly.",
};

const LAYERS_COLLIDE: Verdict = {
  status: "warning",
  evidenceKind: "derived",
  owner: "member",
  code: "mcp_layer_collisions_present",
  message: "Multiple configuration layers define one or more MCP names; no effective winner is claimed.",
  action: REVIEW_COLLISIONS,
};

const LAYERS_INVENTORIED: Verdict = {
  status: "passed",
  evidenceKind: "derived",
  owner: "tidewell-server",
  code: "bounded_mcp_sources_inventoried",
  message:
    "The server-managed runtime and selected project/global MCP sources were inventoried without claiming complete OpenCode resolution.",
  action: NO_ACTION,
};

/**
 * This and the next four leave out the evidence kind; mcpSyncCheck sets it to derived for all of
 * them.
 */
const STALE_FAILURE: Omit<Verdict, "evidenceKind"> = {
  status: "warning",
  owner: "opencode-engine",
  code: "mcp_registration_stale_failure",
  message: "Managed MCP registration failure evidence is stale while the engine is reachable.",
  action:
    "The engine is reachable and this evidence is stale; rerun diagnostics. No repair is needed unless it persists.",
};

const NOT_CONNECTED: Omit<Verdict, "evidenceKind"> = {
  status: "failed",
  owner: "opencode-engine",
  code: "mcp_registration_not_connected",
  message:
    "One or more enabled managed MCPs are not connected, or a disabled managed MCP has an unexpected engine state.",
  action: START_RUNTIME,
};

const NOT_RECORDED: Omit<Verdict, "evidenceKind"> = {
  status: "warning",
  owner: "opencode-engine",
  code: "mcp_registration_not_recorded",
  message: "One or more enabled managed MCPs do not have a current engine registration record.",
  action: START_RUNTIME,
};

/**
 * Also the answer when every managed entry is disabled, because it needs only one entry and
 * neither failures nor missing records.
 */
const HEALTHY: Omit<Verdict, "evidenceKind"> = {
  status: "passed",
  owner: "tidewell-server",
  code: "managed_mcp_registration_states_healthy",
  message:
    "Every enabled TideWell-managed MCP has a current connected registration result; configured-disabled entries are not treated as injected tools.",
  action: NO_ACTION,
};

const NONE_MANAGED: Omit<Verdict, "evidenceKind"> = {
  status: "skipped",
  owner: "tidewell-server",
  code: "no_managed_mcp_registration",
  message: "No server-managed MCP registration was available to inspect.",
  action: NO_ACTION,
};

/**
 * The one possible verdict of mcpStatusCheck, whatever state the engine is in.
 */
const LIVE_STATUS_NOT_QUERIED: Verdict = {
  status: "skipped",
  evidenceKind: "unavailable",
  owner: "opencode-engine",
  code: "live_mcp_status_intentionally_not_queried",
  message: "Live MCP status was not queried because that endpoint can connect every enabled MCP.",
  action:
    "Review the bounded TideWell Cloud catalog probe and exact managed registration response evidence instead.",
};

/**
 * Picks its source by the snapshot: the engine's merged configuration if there is one, else the
 * layers this server can read itself. With a snapshot, collisions and broken layers do not affect
 * the verdict and show only in the details.
 */
export function mcpInventoryCheck(
  mcps: McpInventoryEvidence,
  { snapshot }: EngineEvidence,
  gate: DiagnosticTextGate,
): AgentContextDiagnosticCheck {
  const { layers, engineCount, totalCount, reported } = mcps;
  // The total and the reported count are both given, so a reader can see how many entries were
  // cut. The scope tells which of the two sources the verdict rests on.
  return diagnosticCheck("mcp-inventory", snapshot ? engineVerdict(mcps) : layersVerdict(mcps), {
    configuredMcpEntryCount: totalCount,
    reportedMcpEntryCount: reported.length,
    collisionCount: layers.collisions.length,
    collisions: collisionDetails(layers.collisions, gate),
    projectLayerStatus: layers.layerStatus.project,
    globalLayerStatus: layers.layerStatus.global,
    inventoryScope: snapshot
      ? "engine-merged-config-plus-runtime-managed-injection"
      : "bounded-tidewell-sources",
    completeDynamicMcpStateClaimed: false,
    engineConfigMcpCount: engineCount,
    runtimeManagedMcpCount: layers.items.filter(({ source }) => source === "config.remote").length,
  });
}

/**
 * Judges the recorded registrations, not a live query. Reachability is only reported here; the
 * verdict takes staleness from the registrations.
 */
export function mcpSyncCheck(
  registrations: RegistrationEvidence,
  { isReachable }: EngineEvidence,
): AgentContextDiagnosticCheck {
  const { all, connectedCount, missingCount, failedCount, failures } = registrations;
  // The disabled count is the remainder: of 5 managed entries with 3 enabled, 2 are disabled.
  const enabledCount = all.filter(({ isEnabled }) => isEnabled).length;
  // Two figures speak of disabled entries: disabledManagedMcpCount follows the isEnabled flag,
  // disabledCount the registration status. They can differ when the engine's state does not match
  // the configuration.
  return diagnosticCheck(
    "engine-mcp-sync",
    { ...syncVerdict(registrations), evidenceKind: "derived" },
    {
      managedMcpCount: all.length,
      enabledManagedMcpCount: enabledCount,
      disabledManagedMcpCount: all.length - enabledCount,
      connectedCount,
      disabledCount: withStatus(all, "disabled").length,
      needsAuthCount: withStatus(all, "needs-auth").length,
      needsClientRegistrationCount: withStatus(all, "needs-client-registration").length,
      failedCount,
      notRecordedCount: missingCount,
      engineReachableNow: isReachable,
      failedRegistrations: failures,
      registrationConnectionEvidenceClaimed: connectedCount > 0,
      completeLiveToolRegistryClaimed: false,
    },
  );
}

/**
 * Takes the evidence only to say whether the engine's configuration was seen; no request goes out
 * from here.
 */
export function mcpStatusCheck({ snapshot }: EngineEvidence): AgentContextDiagnosticCheck {
  return diagnosticCheck("engine-mcp-status", LIVE_STATUS_NOT_QUERIED, {
    effectiveMcpConfigurationObserved: snapshot !== null,
    mcpStatusApiReadPerformed: false,
  });
}

function engineVerdict({ totalCount }: McpInventoryEvidence): Verdict {
  // The limit itself is still allowed; truncation is reported from one entry more.
  return totalCount > MAX_REPORTED_MCPS ? ENGINE_INVENTORY_TRUNCATED : ENGINE_INVENTORY;
}

/**
 * Checks in order of weight: an unreadable layer, then truncation, then collisions. Only the first
 * that applies gives the code.
 */
function layersVerdict({ layers, totalCount }: McpInventoryEvidence): Verdict {
  const { layerStatus, collisions } = layers;
  // Only these two states count as broken, so a layer with any other status does not raise the
  // warning.
  const isBroken = [layerStatus.project, layerStatus.global].some(
    (status) => status === "invalid" || status === "unreadable",
  );
  if (isBroken) return LAYER_UNREADABLE;
  if (totalCount > MAX_REPORTED_MCPS) {
    // Truncation keeps its code even with collisions, but owner and action change to the member,
    // who can remove the duplicates and so shorten the list too.
    return collisions.length > 0
      ? { ...LAYERS_TRUNCATED, owner: "member", action: REVIEW_COLLISIONS }
      : LAYERS_TRUNCATED;
  }
  return collisions.length > 0 ? LAYERS_COLLIDE : LAYERS_INVENTORIED;
}

/** Judge each line as a whole: a name with a colon behind it can look like a secret. */
function collisionDetails(collisions: McpLayerInventory["collisions"], gate: DiagnosticTextGate): string[] {
  // The cut comes before the gate, so lines that the gate turns down are not made up for by later
  // ones. With 120 collisions at most 100 are listed, fewer if some are refused. For a refused
  // line the empty array makes flatMap drop it, while an accepted string stays one element.
  return collisions
    .slice(0, MAX_REPORTED_COLLISIONS)
    .flatMap(({ name, sources }) => gate.label(`${mcpLabel(name, gate)}: ${sources.join(", ")}`, 500) ?? []);
}

/**
 * Returns the verdict without its evidence kind. The order matters: a failure hides missing
 * records in the code, though both counts still reach the details.
 */
function syncVerdict({ all, failedCount, missingCount, isStale }: RegistrationEvidence) {
  // Staleness only softens a failure, from failed to a warning; it has no effect when nothing has
  // failed.
  if (failedCount > 0) return isStale ? STALE_FAILURE : NOT_CONNECTED;
  if (missingCount > 0) return NOT_RECORDED;
  // An empty list would otherwise pass as healthy; it is reported as skipped because there was
  // nothing to judge.
  return all.length > 0 ? HEALTHY : NONE_MANAGED;
}
