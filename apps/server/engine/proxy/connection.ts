// Finds the engine that serves a workspace: that of the pool, or one that others have started.
import { parseUrl } from "@tidewell/base/http-url.ts";
import { withoutTrailingSlashes } from "@tidewell/base/values.ts";
import { resolveOpencodeDirectory } from "../../platform/model/engine-directory.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import type { EngineAddress } from "../calls/call.ts";
import { enginePoolForConfig } from "../process/pool/for-config.ts";
import { buildEngineAuthProbeHeader } from "../process/registry.ts";

export type WorkspaceEngineConnection = Partial<Pick<EngineAddress, "baseUrl" | "authHeader" | "mount">>;

/** An engine and the workspace's folder in it. */
export interface EngineTarget extends EngineAddress {
  directory: string | null;
}

/**
 * Returns the engine that serves a workspace, or null without one. Calls to it don't count as a use of the workspace,
 * unlike those of a client from `createWorkspaceOpencodeClient`.
 */
export function engineTarget(config: ServerConfig, workspace: WorkspaceInfo): EngineTarget | null {
  const { baseUrl: address, authHeader, mount } = resolveWorkspaceOpencodeConnection(config, workspace);
  const baseUrl = address?.trim();
  return baseUrl ? { baseUrl, authHeader, mount, directory: resolveOpencodeDirectory(workspace) } : null;
}

/** To be asked for each use: the address changes with the engine and with the configuration. */
export function resolveWorkspaceOpencodeConnection(
  config: ServerConfig,
  workspace: WorkspaceInfo,
): WorkspaceEngineConnection {
  const record = withServingEngine(config, workspace);
  const hosted = hostedConnection(record);
  return {
    baseUrl: hosted?.baseUrl || record.baseUrl || config.opencodeBaseUrl || undefined,
    authHeader: hosted?.authHeader ?? engineAuthHeader(config, record),
    mount: hosted?.mount,
  };
}

/**
 * Returns the record with address and login of the engine that serves it. That of the pool serves all local workspaces,
 * whatever their records say.
 */
export function withServingEngine(config: ServerConfig, workspace: WorkspaceInfo): WorkspaceInfo {
  if (workspace.workspaceType === "remote") return workspace;
  const { opencodeBaseUrl: baseUrl, opencodeUsername, opencodePassword } = config;
  const serving = {
    ...(baseUrl && { baseUrl }),
    ...(opencodeUsername && { opencodeUsername }),
    ...(opencodePassword && { opencodePassword }),
  };
  return enginePoolForConfig(config) ? { ...workspace, ...serving } : { ...serving, ...workspace };
}

/** Whether another server of this kind serves the workspace, which then looks after its folder and sessions. */
export function isHosted({ workspaceType, remoteType }: WorkspaceInfo): boolean {
  return workspaceType === "remote" && remoteType === "tidewell";
}

function hostedConnection(workspace: WorkspaceInfo): WorkspaceEngineConnection | undefined {
  const { tidewellWorkspaceId: id, tidewellToken } = workspace;
  const baseUrl = (workspace.tidewellHostUrl || workspace.baseUrl)?.trim();
  if (!isHosted(workspace) || !id || !baseUrl) return undefined;
  // The other server may itself lie below a path of its host.
  const path = withoutTrailingSlashes(parseUrl(baseUrl)?.pathname ?? "");
  return {
    baseUrl,
    mount: `${path}/workspace/${encodeURIComponent(id)}/opencode`,
    ...(tidewellToken && { authHeader: `Bearer ${tidewellToken}` }),
  };
}

function engineAuthHeader(config: ServerConfig, workspace: WorkspaceInfo): string | undefined {
  const { opencodeUsername: username, opencodePassword: password } = workspace;
  if (username && password) return buildEngineAuthProbeHeader(username, password);
  if (livesElsewhere(config, workspace) || !config.opencodeUsername || !config.opencodePassword) {
    return undefined;
  }
  return buildEngineAuthProbeHeader(config.opencodeUsername, config.opencodePassword);
}

/** A remote host that is not the configured engine must not learn that engine's credentials. */
function livesElsewhere(config: ServerConfig, workspace: WorkspaceInfo): boolean {
  const address = hostedConnection(workspace)?.baseUrl || workspace.baseUrl;
  const isRemote = workspace.workspaceType === "remote";
  return isRemote && !!address && address.trim() !== config.opencodeBaseUrl?.trim();
}
