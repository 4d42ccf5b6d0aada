// The keeper gives a folder's instance in the engine what the instance can't read from files, such as MCP servers. The
// keeper itself calls engines through this folder, so it can't be imported here.
import { perConfig } from "../../platform/model/per-config.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";

export interface InstanceKeeper {
  /** What a turn that is about to begin has to wait for; undefined when its tools are there. Never fails. */
  arrivingTools(config: ServerConfig, workspace: WorkspaceInfo): Promise<unknown> | undefined;
  /** A client has had the workspace's instance thrown away. */
  instanceLost(config: ServerConfig, workspace: WorkspaceInfo): void;
  /** A client is about to have the engine sign in to an MCP server. Throws if that would end the sign-in of others. */
  signsIn(config: ServerConfig, workspace: WorkspaceInfo, mcpName: string): Promise<unknown>;
  /** A client has signed in to an MCP server, or out of it. Never fails. */
  serversChanged(config: ServerConfig, workspace: WorkspaceInfo): Promise<unknown>;
}

const keepers = perConfig<InstanceKeeper>();

/** Returns undefined where no server runs. */
export function instanceKeeper(config: ServerConfig): InstanceKeeper | undefined {
  return keepers.get(config);
}

export function setInstanceKeeper(config: ServerConfig, keeper: InstanceKeeper): void {
  keepers.set(config, keeper);
}
