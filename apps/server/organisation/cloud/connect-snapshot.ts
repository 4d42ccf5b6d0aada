// Describes the server's link to the organisation's cloud, for pages, extension actions and diagnostics.
import type { ServerConfig } from "../../platform/model/types.ts";
import { ENGINE_GLOBAL_RUNTIME_CONFIG_ID } from "../../platform/store/engine-config.ts";
import { inspectRuntimeOpencodeConfigState } from "../../platform/store/engine-config-inspection.ts";
import { runtimeMcpMap } from "../../platform/store/engine-config-merge.ts";
import { type ConnectWorkspaceQuery, resolveConnectWorkspace } from "./connect-workspace.ts";
import { type CloudMcpHealth, type SelectedModel, TIDEWELL_CLOUD_MCP_NAME } from "./contracts.ts";
import {
  type ConnectStateInspection,
  type ConnectStateReadOptions,
  inspectConnectState,
} from "./entry/connect-state.ts";
import { readTidewellCloudMcpHealth } from "./health/health.ts";

export interface ConnectSnapshot {
  status: ConnectStateInspection["status"];
  connectEnabled: boolean;
  /**
   * Has the same value as connectEnabled in every snapshot made here.
   */
  connectCatalogEnabled: boolean;
  /** True if the agent can use the cloud. In a passive snapshot, true if there is an entry for the cloud. */
  cloudMcpPresent: boolean;
  /**
   * Null if the workspace isn't resolved, and in every passive snapshot. It then means "not
   * asked", not "unhealthy".
   */
  cloudHealth: CloudMcpHealth | null;
  workspace: {
    /**
     * Without "resolved", the id is null and the reason tells why.
     */
    resolution: "resolved" | "ambiguous" | "unknown";
    id: string | null;
    directory: string | null;
    reason?: string;
  };
}

export interface ConnectSnapshotOptions extends ConnectWorkspaceQuery {
  /**
   * Handed on to the health check unchanged. It has no part in finding the workspace.
   */
  providerModel?: SelectedModel;
}

/** Describes the link. Asks the engine about the cloud, but never the cloud itself. */
export async function getConnectSnapshot(
  config: ServerConfig,
  options: ConnectSnapshotOptions = {},
): Promise<ConnectSnapshot> {
  const inspection = await inspectConnectState(config);
  const { cloudHealth, workspace } = await resolveCloudHealth(config, options);
  // Without a resolved workspace the health is null, which counts as not present.
  return connectSnapshot(inspection, cloudHealth?.usable === true, cloudHealth, workspace);
}

export interface PassiveSnapshotOptions extends ConnectStateReadOptions {
  /**
   * The limit for a single row, not for all rows together.
   */
  runtimeConfigMaxBytes?: number;
  /** The most workspaces whose rows are read. */
  maxRuntimeRows?: number;
}

/**
 * Used when the caller gives no usable number. The row for all workspaces is read in addition.
 */
export const CONNECT_SNAPSHOT_MAX_RUNTIME_ROWS = 100;

/**
 * Describes the link without sending or creating anything. Its status is "unreadable" when some of the data could not
 * be read.
 */
export async function inspectConnectSnapshot(
  config: ServerConfig,
  options: PassiveSnapshotOptions = {},
): Promise<{ status: ConnectSnapshot["status"]; snapshot: ConnectSnapshot }> {
  const inspection = await inspectConnectState(config, options);
  const entry = await inspectConnectRuntime(config, options);
  // If the switch itself couldn't be read properly, that status is the more important one and
  // stays. Only "available" and "missing" may be replaced by the doubt about the rows.
  const isUsable = inspection.status === "available" || inspection.status === "missing";
  // Both "absent" and "unreadable" become false in the snapshot. Only the outer status tells them
  // apart.
  const snapshot = connectSnapshot(inspection, entry === "present", null, {
    resolution: "unknown",
    id: null,
    directory: null,
    reason: "Passive diagnostics inspection does not probe OpenCode health",
  });
  // The snapshot inside keeps the status of the switch, so the two can differ: "unreadable"
  // outside and "available" inside.
  return { status: entry === "unreadable" && isUsable ? "unreadable" : inspection.status, snapshot };
}

/**
 * Always a refusal. What changes with the cloud's health is the next action alone.
 */
export interface GoogleWorkspaceAnswer {
  ok: false;
  error: "use_tidewell_cloud";
  message: string;
  nextAction: Record<string, unknown>;
}

/** Returns the answer to every action of the retired local Google Workspace extension. */
export function googleWorkspaceCloudRequired(
  cloudHealth: Pick<CloudMcpHealth, "usable" | "firstFailure"> | null,
): GoogleWorkspaceAnswer {
  return {
    ok: false,
    error: "use_tidewell_cloud",
    message:
      "Local Google Workspace actions are retired. Use Google Workspace through TideWell Cloud Connect only. Discover the capability with search_capabilities, then call execute_capability with the exact returned name. If Cloud reports a connection or authorization requirement, relay its exact next action; local credentials cannot be used.",
    nextAction: googleWorkspaceNextAction(cloudHealth),
  };
}

function googleWorkspaceNextAction(
  cloudHealth: Pick<CloudMcpHealth, "usable" | "firstFailure"> | null,
): Record<string, unknown> {
  // A usable cloud comes first, so a failure that is reported along with it doesn't stop the agent
  // from searching.
  if (cloudHealth?.usable) return { tool: "search_capabilities", arguments: { query: "Google Workspace" } };
  if (cloudHealth?.firstFailure) {
    // Copies only what helps the agent to act, not the whole failure.
    const { code, stage, recommendedAction } = cloudHealth.firstFailure;
    return { code, stage, recommendedAction };
  }
  // Reached without any health, for instance when no workspace was found, or with an unusable
  // cloud that names no failure.
  return {
    recommendedAction:
      "Open Settings > Library > Connections to check your Cloud connections, or Settings > Debug to diagnose TideWell Cloud agent access for this workspace.",
  };
}

/**
 * Both kinds of snapshot are built here, so they have the same fields. They differ in what counts
 * as present and in whether there is any health.
 */
function connectSnapshot(
  { status, state: { connectEnabled } }: ConnectStateInspection,
  cloudMcpPresent: boolean,
  cloudHealth: CloudMcpHealth | null,
  workspace: ConnectSnapshot["workspace"],
): ConnectSnapshot {
  return {
    status,
    connectEnabled,
    connectCatalogEnabled: connectEnabled,
    cloudMcpPresent,
    cloudHealth,
    workspace,
  };
}

async function resolveCloudHealth(
  config: ServerConfig,
  options: ConnectSnapshotOptions,
): Promise<Pick<ConnectSnapshot, "cloudHealth" | "workspace">> {
  const found = await resolveConnectWorkspace(config, options);
  // Health is read for one workspace, so without a clear one the engine isn't asked. The directory
  // and the reason go back to the caller, who can see what didn't match.
  if (!found.workspace) {
    const { resolution, directory, reason } = found;
    return { cloudHealth: null, workspace: { resolution, id: null, directory, reason } };
  }
  const { workspace, directory } = found;
  const cloudHealth = await readTidewellCloudMcpHealth({
    config,
    workspace,
    providerModel: options.providerModel,
  });
  return { cloudHealth, workspace: { resolution: "resolved", id: workspace.id, directory } };
}

/** Whether a row of the engine's configuration holds the cloud's entry. An unreadable row proves neither. */
async function inspectConnectRuntime(
  config: ServerConfig,
  options: PassiveSnapshotOptions,
): Promise<"present" | "absent" | "unreadable"> {
  // The default of 0 isn't a limit. It fails the check below and so leads to the usual number.
  const { signal, maxRuntimeRows = 0, runtimeConfigMaxBytes: maxBytes } = options;
  // Zero, negative numbers, fractions and NaN also give the usual 100, so a bad option neither
  // turns the search off nor removes its limit.
  const mayRead =
    Number.isSafeInteger(maxRuntimeRows) && maxRuntimeRows > 0
      ? maxRuntimeRows
      : CONNECT_SNAPSHOT_MAX_RUNTIME_ROWS;
  // Only local workspaces are looked at, and only they count towards the limit.
  const local = config.workspaces.filter(({ workspaceType }) => workspaceType === "local");
  // The row for all workspaces comes first and is outside the limit: with a limit of 1, up to two
  // rows are read.
  const ids = [ENGINE_GLOBAL_RUNTIME_CONFIG_ID, ...local.slice(0, mayRead).map(({ id }) => id)];
  for (const id of ids) {
    const { status, config: row } = await inspectRuntimeOpencodeConfigState(config, id, {
      maxBytes,
      signal,
    });
    // Ends the search at the first row that can't be judged, even if a later one might hold the
    // entry. It must come before the look into the row, whose content proves nothing in this case.
    if (status === "unreadable" || status === "invalid-row") return "unreadable";
    // Only the key counts. An entry that is switched off is present too.
    if (Object.hasOwn(runtimeMcpMap(row), TIDEWELL_CLOUD_MCP_NAME)) return "present";
    // Without the database or its table no other row can exist, so "absent" is certain, even with
    // more workspaces than the limit.
    if (status === "database-missing" || status === "table-missing") return "absent";
  }
  // With 3 local workspaces and a limit of 2, the third may still hold the entry. So "absent" is
  // said only when all rows were read.
  return local.length > mayRead ? "unreadable" : "absent";
}
