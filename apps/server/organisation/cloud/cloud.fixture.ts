// Makes the cloud's entry of a signed-in server. It leads to the development cloud.
import type { ServerConfig } from "../../platform/model/types.ts";
import {
  ENGINE_GLOBAL_RUNTIME_CONFIG_ID,
  writeRuntimeOpencodeConfig,
} from "../../platform/store/engine-config.ts";
import { runtimeMcpMap } from "../../platform/store/engine-config-merge.ts";
import { TIDEWELL_CLOUD_MCP_NAME } from "./contracts.ts";

export const APP_HOST_AUTHORIZATION = "Bearer tw_mcp_at_apphost";

export function cloudEntry(origin: string, token = "tw_mcp_at_member") {
  return {
    type: "remote",
    url: `${origin}/mcp/agent`,
    enabled: true,
    headers: { Authorization: `Bearer ${token}` },
    oauth: false,
  };
}

/** Stores the entry for all workspaces, or for one. */
export async function storeCloudEntry(
  config: ServerConfig,
  entry: unknown,
  workspaceId = ENGINE_GLOBAL_RUNTIME_CONFIG_ID,
): Promise<void> {
  await writeRuntimeOpencodeConfig(config, workspaceId, (current) => {
    const { [TIDEWELL_CLOUD_MCP_NAME]: _before, ...others } = runtimeMcpMap(current);
    return { ...current, mcp: { ...others, ...(entry ? { [TIDEWELL_CLOUD_MCP_NAME]: entry } : {}) } };
  });
}
