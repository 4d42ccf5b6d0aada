// The MCP entries from every source that this run may read, and what a report shows of each.

import { parseUrl } from "@tidewell/base/http-url.ts";
import { ensurePlainObject } from "@tidewell/base/values.ts";
import type { McpEvidence } from "@tidewell/types";
import {
  inspectMcpLayersFromRuntimeSnapshot,
  type McpLayerInventory,
} from "../../mcp/entries/layer-inventory.ts";
import { TIDEWELL_CLOUD_MCP_NAME } from "../../platform/model/cloud-names.ts";
import type { WorkspaceInfo } from "../../platform/model/types.ts";
import { type RuntimeOpencodeConfig, runtimeMcpMap } from "../../platform/store/engine-config-merge.ts";
import { type DiagnosticTextGate, diagnosticOrigin } from "../text-safety.ts";
import { TIDEWELL_AGENT_NAME } from "./agent.ts";
import {
  type EffectiveEngineSnapshot,
  type McpConfigShape,
  mcpConfigShape,
} from "./agent-context-engine-inspection.ts";
import { assessEffectiveToolPolicy, REQUIRED_CLOUD_AGENT_TOOL_IDS } from "./tool-policy.ts";

export interface McpItem {
  name: string;
  config: McpConfigShape;
  source: McpEvidence["source"];
  disabledByTools?: true;
}

export interface McpInventoryEvidence {
  /** Entries from the configuration files, without the engine's own. */
  layers: McpLayerInventory;
  engineCount: number;
  totalCount: number;
  /** The entries for which a report has room. */
  reported: McpItem[];
}

export const MAX_REPORTED_MCPS = 200;

/**
 * Lists the entries. If the engine has answered, the configuration files are not read, as the engine's answer already
 * contains them.
 */
export async function inspectMcps(
  workspace: WorkspaceInfo,
  runtime: RuntimeOpencodeConfig,
  snapshot: EffectiveEngineSnapshot | null,
  signal: AbortSignal | undefined,
): Promise<McpInventoryEvidence> {
  const layers = snapshot
    ? runtimeOnlyMcpInventory(runtime)
    : await inspectMcpInventory(workspace, runtime, signal);
  const engineItems = snapshot ? engineMcpItems(snapshot) : [];
  const items = [
    ...layers.items.map((item) => ({ ...item, config: mcpConfigShape(ensurePlainObject(item.config)) })),
    ...engineItems,
  ];
  return {
    layers,
    engineCount: engineItems.length,
    totalCount: items.length,
    reported: withinReport(items),
  };
}

export function mcpEvidence(
  { name, config, source, disabledByTools }: McpItem,
  syncStatus: McpEvidence["syncStatus"],
  gate: DiagnosticTextGate,
): McpEvidence {
  const type = config.type === "remote" || config.type === "local" ? config.type : "unknown";
  const endpoint = cloudEndpointEvidenceUrl(name, source, config);
  return {
    name: mcpLabel(name, gate),
    source,
    type,
    enabled: config.enabled !== false,
    disabledByTools: disabledByTools === true,
    origin: endpoint ? diagnosticOrigin(endpoint.origin) : null,
    path: endpoint ? gate.cloudMcpPath(endpoint.pathname) : null,
    hasHeaders: config.hasHeaders,
    oauthMode: mcpOauthMode(type, config.oauth),
    syncStatus,
    liveEngineStatus: "unavailable",
  };
}

export function mcpLabel(name: string, gate: DiagnosticTextGate): string {
  return gate.label(name, 160) ?? "unnamed-mcp";
}

/** Describes this server's entries alone, with both configuration files marked as unread. */
function runtimeOnlyMcpInventory(runtime: RuntimeOpencodeConfig): McpLayerInventory {
  return {
    items: Object.entries(runtimeMcpMap(runtime)).map(([name, config]) => {
      return { name, config, source: "config.remote" };
    }),
    layerStatus: { project: "unreadable", global: "unreadable" },
    toolPolicy: {
      scope: "passive-static-subset",
      status: "unavailable",
      inspectedToolIds: [...REQUIRED_CLOUD_AGENT_TOOL_IDS],
      deniedToolIds: [],
    },
    collisions: [],
  };
}

async function inspectMcpInventory(
  { path, workspaceType }: WorkspaceInfo,
  runtime: RuntimeOpencodeConfig,
  signal: AbortSignal | undefined,
): Promise<McpLayerInventory> {
  if (workspaceType !== "local" || path.trim() === "") return runtimeOnlyMcpInventory(runtime);
  const toolPolicy = {
    agentName: TIDEWELL_AGENT_NAME,
    mcpName: TIDEWELL_CLOUD_MCP_NAME,
    toolIds: REQUIRED_CLOUD_AGENT_TOOL_IDS,
  };
  try {
    return await inspectMcpLayersFromRuntimeSnapshot(path, runtime, { signal, toolPolicy });
  } catch {
    signal?.throwIfAborted();
    return runtimeOnlyMcpInventory(runtime);
  }
}

function engineMcpItems(snapshot: EffectiveEngineSnapshot): McpItem[] {
  const isDenied = assessEffectiveToolPolicy(snapshot).status === "denied";
  return snapshot.mcps.map(({ name, config }) => ({
    name,
    config,
    source: "engine.config",
    ...(isDenied && name === TIDEWELL_CLOUD_MCP_NAME && { disabledByTools: true }),
  }));
}

/** Cuts the list to the size of a report. The entry that the probes use always stays. */
function withinReport(items: readonly McpItem[]): McpItem[] {
  const reported = items.slice(0, MAX_REPORTED_MCPS);
  const cloud = items.findIndex(
    ({ name, source }) => name === TIDEWELL_CLOUD_MCP_NAME && source === "config.remote",
  );
  return cloud < MAX_REPORTED_MCPS ? reported : [...reported.slice(0, -1), ...items.slice(cloud, cloud + 1)];
}

/** Returns the address for the report: only the cloud's, and only when nothing private can be in it. */
function cloudEndpointEvidenceUrl(
  name: string,
  source: McpItem["source"],
  config: McpConfigShape,
): URL | undefined {
  if (name !== TIDEWELL_CLOUD_MCP_NAME || (source !== "config.remote" && source !== "engine.config")) {
    return undefined;
  }
  const url = parseUrl(config.url);
  if (url?.protocol !== "https:" && url?.protocol !== "http:") return undefined;
  return url.username || url.password || url.search || url.hash ? undefined : url;
}

function mcpOauthMode(type: McpEvidence["type"], oauth: McpConfigShape["oauth"]): McpEvidence["oauthMode"] {
  if (type !== "remote") return type === "local" ? "none" : "unknown";
  return oauth === false ? "disabled" : (oauth ?? "auto");
}
