// Finds every stored copy of the cloud's entry. An outdated copy, with a revoked credential or a removed control plane,
// must not hide a working one.
import { isRecord } from "@tidewell/base/values.ts";
import type { ServerConfig } from "../../../platform/model/types.ts";
import { readGlobalRuntimeMcpConfig, readRuntimeMcpConfig } from "../../../platform/store/engine-config.ts";
import { type CloudMcpDesiredConfig, TIDEWELL_CLOUD_MCP_NAME } from "../contracts.ts";
import { readConnectCloudMcp } from "./connect-state.ts";

export interface StoredConnection {
  cloud: CloudMcpDesiredConfig;
  source: "server" | "workspace";
}

/**
 * Returns the entries in the order in which to try them, each configuration once. The rows of workspaces are the older
 * place.
 */
export async function storedConnections(config: ServerConfig): Promise<StoredConnection[]> {
  const found = new Map<string, StoredConnection>();
  const add = (cloud: unknown, source: StoredConnection["source"]) => {
    const text = JSON.stringify(cloud);
    if (isRecord(cloud) && !found.has(text)) found.set(text, { cloud, source });
  };
  add(await readGlobalRuntimeMcpConfig(config, TIDEWELL_CLOUD_MCP_NAME), "server");
  add(await readConnectCloudMcp(config), "server");
  for (const { id } of config.workspaces) {
    add(await readRuntimeMcpConfig(config, id, TIDEWELL_CLOUD_MCP_NAME), "workspace");
  }
  return [...found.values()];
}
