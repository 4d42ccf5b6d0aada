// Several servers of one user have the cloud's entry in common. When another one signs in or out, the engines of this one
// follow: else their agents would go on with an account that the user has left.
import { enqueueWorkspaceMcpRefreshSync } from "../../engine/sync/mcp/mcp-refresh-queue.ts";
import type { EngineMcpServerState } from "../../engine/sync/mcp/mcp-state.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { onForeignCloudMcp } from "./entry/connect-state.ts";
import { dropCloudClients } from "./sign-out.ts";

/** Returns what ends it. */
export function followOtherServers(
  config: ServerConfig,
  engineMcpState: EngineMcpServerState,
): () => Promise<void> {
  return onForeignCloudMcp(config, (cloudMcp) => {
    if (!cloudMcp) return void dropCloudClients(config, engineMcpState).catch(() => {});
    for (const workspace of config.workspaces) {
      void enqueueWorkspaceMcpRefreshSync(config, engineMcpState, workspace, "other_server");
    }
  });
}
