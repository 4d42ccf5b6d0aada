// The state that decides what the agent is told about the organisation's cloud.
import { type ConnectSnapshot, inspectConnectSnapshot } from "../../organisation/cloud/connect-snapshot.ts";
import { TIDEWELL_CLOUD_MCP_NAME } from "../../platform/model/cloud-names.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { type RuntimeOpencodeConfig, runtimeMcpMap } from "../../platform/store/engine-config-merge.ts";

export type ConnectBranch = "cloud-active" | "cloud-disconnected" | "extensions-only";

export interface ConnectSteering {
  /** The snapshot's status, or "unreadable" if some of the evidence could not be read. */
  status: ConnectSnapshot["status"];
  isAvailable: boolean;
  snapshot: ConnectSnapshot;
  branch: ConnectBranch;
  /** True if this workspace's engine gets the cloud's entry. */
  isCloudSelected: boolean;
  /** True if another workspace has the cloud's entry, and this one does not. */
  hasDrifted: boolean;
}

const UNAVAILABLE: ConnectSnapshot = {
  status: "unreadable",
  connectEnabled: false,
  connectCatalogEnabled: false,
  cloudMcpPresent: false,
  cloudHealth: null,
  workspace: {
    resolution: "unknown",
    id: null,
    directory: null,
    reason: "Passive Connect inspection was unavailable",
  },
};

export async function inspectConnectSteering(
  config: ServerConfig,
  { workspaceType }: WorkspaceInfo,
  runtime: RuntimeOpencodeConfig,
  signal: AbortSignal | undefined,
): Promise<ConnectSteering> {
  const found = workspaceType === "local" ? await inspectState(config, signal) : undefined;
  const { status, snapshot } = found ?? { status: UNAVAILABLE.status, snapshot: UNAVAILABLE };
  const isCloudSelected = Object.hasOwn(runtimeMcpMap(runtime), TIDEWELL_CLOUD_MCP_NAME);
  return {
    status,
    isAvailable: status === "available" || status === "missing",
    snapshot,
    branch: expectedConnectBranch(snapshot),
    isCloudSelected,
    hasDrifted: snapshot.cloudMcpPresent && !isCloudSelected,
  };
}

/** Decides as the engine's plugin does: the cloud's health comes before the switch. */
export function expectedConnectBranch({
  workspace,
  cloudHealth,
  connectCatalogEnabled,
}: Pick<ConnectSnapshot, "workspace" | "connectCatalogEnabled"> & {
  cloudHealth: { usable: boolean; usableByCurrentModel: boolean | null } | null;
}): ConnectBranch {
  if (workspace.resolution !== "resolved") return "cloud-disconnected";
  if (cloudHealth?.usable && cloudHealth.usableByCurrentModel !== false) return "cloud-active";
  return cloudHealth || connectCatalogEnabled ? "cloud-disconnected" : "extensions-only";
}

async function inspectState(config: ServerConfig, signal: AbortSignal | undefined) {
  try {
    return await inspectConnectSnapshot(config, { signal });
  } catch {
    signal?.throwIfAborted();
    return undefined;
  }
}
