// Finds the engine of a workspace that no pool of this server looks after.
import { parseUrl } from "@tidewell/base/http-url.ts";
import { withoutTrailingSlashes } from "@tidewell/base/values.ts";
import { resolveOpencodeDirectory } from "../../platform/model/engine-directory.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import type { EngineAddress } from "../calls/call.ts";
import { buildEngineAuthProbeHeader } from "../process/registry.ts";

export type WorkspaceEngineConnection = Partial<Pick<EngineAddress, "baseUrl" | "authHeader" | "mount">>;

/** An engine and the workspace's folder in it. */
export interface EngineTarget extends EngineAddress {
  directory: string | null;
}

/** For calls that do not count as a use of the workspace. Null for a workspace without an engine. */
export function engineTarget(config: ServerConfig, workspace: WorkspaceInfo): EngineTarget | null {
  // Callers hold copies, which still name the engine of the time when they were made.
  const current = config.workspaces.find(({ id }) => id === workspace.id) ?? workspace;
  const { baseUrl: address, authHeader, mount } = resolveWorkspaceOpencodeConnection(config, current);
  const baseUrl = address?.trim();
  return baseUrl ? { baseUrl, authHeader, mount, directory: resolveOpencodeDirectory(current) } : null;
}

/** To be asked for each use: the address changes with the engine and with the configuration. */
export function resolveWorkspaceOpencodeConnection(
  config: ServerConfig,
  workspace: WorkspaceInfo,
): WorkspaceEngineConnection {
  const hosted = hostedConnection(workspace);
  return {
    baseUrl: hosted?.baseUrl || workspace.baseUrl || config.opencodeBaseUrl || undefined,
    authHeader: hosted?.authHeader ?? engineAuthHeader(config, workspace),
    mount: hosted?.mount,
  };
}

/** What a new local workspace takes over, so that it reaches the engine in use. */
export function inheritWorkspaceOpencodeConnection(
  config: ServerConfig,
): Pick<WorkspaceInfo, "baseUrl" | "opencodeUsername" | "opencodePassword"> {
  const { opencodeBaseUrl, opencodeUsername, opencodePassword } = config;
  return {
    ...(opencodeBaseUrl && { baseUrl: opencodeBaseUrl }),
    ...(opencodeUsername && { opencodeUsername }),
    ...(opencodePassword && { opencodePassword }),
  };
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
