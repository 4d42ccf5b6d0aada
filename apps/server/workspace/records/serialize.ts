// Turns workspace records into the form that clients get.
import { withServingEngine } from "../../engine/proxy/connection.ts";
import { resolveOpencodeDirectory } from "../../platform/model/engine-directory.ts";
import type { Actor, ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { pathAsNamed } from "../../platform/model/workspace-records.ts";

export type SerializedWorkspace = Omit<
  WorkspaceInfo,
  "namedPath" | "opencodeUsername" | "opencodePassword"
> & {
  opencode?: { baseUrl?: string; directory?: string; username?: string; password?: string };
};

/**
 * Returns the record for a client, with the engine that serves the workspace. Only the host and owners get credentials.
 */
export function serializeWorkspace(
  config: ServerConfig,
  record: WorkspaceInfo,
  actor?: Actor,
): SerializedWorkspace {
  const workspace = withServingEngine(config, record);
  const privileged = actor?.type === "host" || actor?.scope === "owner";
  const { namedPath: _named, opencodeUsername, opencodePassword, tidewellToken, ...shown } = workspace;
  const serialized: SerializedWorkspace = { ...shown, path: pathAsNamed(workspace) };
  if (privileged && tidewellToken !== undefined) serialized.tidewellToken = tidewellToken;

  const directory = resolveOpencodeDirectory(workspace);
  const opencode: SerializedWorkspace["opencode"] = {};
  if (workspace.baseUrl) opencode.baseUrl = workspace.baseUrl;
  if (directory) opencode.directory = directory;
  if (opencodeUsername) opencode.username = opencodeUsername;
  if (privileged && opencodePassword) opencode.password = opencodePassword;
  if (Object.keys(opencode).length > 0) serialized.opencode = opencode;
  return serialized;
}
