// Finds the workspace that a question about the organisation's cloud concerns.
import { resolve } from "node:path";
import { realFolder } from "@tidewell/base/answering-folder.ts";
import { nonBlank } from "@tidewell/base/values.ts";
import { resolveOpencodeDirectory } from "../../platform/model/engine-directory.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";

export interface ConnectWorkspaceQuery {
  workspaceId?: string;
  /** The engine's exact folder. An id takes precedence over it. */
  directory?: string;
}

export type ConnectWorkspaceResolution =
  | { workspace: WorkspaceInfo; directory: string | null }
  | { workspace?: never; resolution: "ambiguous" | "unknown"; directory: string | null; reason: string };

export async function resolveConnectWorkspace(
  config: ServerConfig,
  query: ConnectWorkspaceQuery,
): Promise<ConnectWorkspaceResolution> {
  const workspaceId = nonBlank(query.workspaceId);
  const requested = nonBlank(query.directory);
  const directory = requested === undefined ? null : await realFolder(resolve(requested));
  const { workspaces } = config;
  if (workspaceId) {
    const workspace = workspaces.find(({ id }) => id === workspaceId);
    return workspace
      ? resolved(workspace)
      : { resolution: "unknown", directory, reason: `Workspace ${workspaceId} was not found` };
  }
  const matches =
    directory === null
      ? workspaces
      : workspaces.filter((workspace) => resolveOpencodeDirectory(workspace) === directory);
  const [first] = matches;
  if (first && matches.length === 1) return resolved(first);
  if (directory === null) return { resolution: "unknown", directory, reason: NOT_NAMED };
  return first
    ? { resolution: "ambiguous", directory, reason: "Multiple workspaces have this exact OpenCode directory" }
    : { resolution: "unknown", directory, reason: "No workspace has this exact OpenCode directory" };
}

const NOT_NAMED = "Workspace id or exact directory is required when multiple workspaces are configured";

function resolved(workspace: WorkspaceInfo): ConnectWorkspaceResolution {
  return { workspace, directory: resolveOpencodeDirectory(workspace) };
}
