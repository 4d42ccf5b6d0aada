// The list of workspaces that a running server serves, and its copy in `server.json`.
import { resolve } from "node:path";
import { ApiError, errorMessage } from "../../platform/base/errors.ts";
import { jsonFileText, writeFileAtomic } from "../../platform/base/files.ts";
import { KeyedChain } from "../../platform/base/keyed-chain.ts";
import { ensurePlainObject, type JsonRecord, nonBlank, readJsonFile } from "../../platform/base/util.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { isAuthorizedRoot } from "../../platform/model/workspace-lookup.ts";
import { persistedWorkspaceEntry } from "../../platform/model/workspace-records.ts";

const rewrites = new KeyedChain();

/** The newest workspace is the active one; an older record with its id is replaced. */
export function putWorkspaceFirst(config: ServerConfig, workspace: WorkspaceInfo): void {
  const others = config.workspaces.filter(({ id }) => id !== workspace.id);
  config.workspaces.splice(0, config.workspaces.length, workspace, ...others);
}

export function addAuthorizedRoot(config: ServerConfig, path: string): void {
  const known = config.authorizedRoots.some((root) => root.trim() !== "" && resolve(root) === path);
  if (!known) config.authorizedRoots.push(path);
}

/** True when something was removed. Its root goes too, unless another workspace is served by virtue of it. */
export function dropWorkspace(config: ServerConfig, workspace: WorkspaceInfo): boolean {
  const kept = config.workspaces.filter(({ id }) => id !== workspace.id);
  if (kept.length === config.workspaces.length) return false;
  config.workspaces.splice(0, config.workspaces.length, ...kept);
  if (workspace.workspaceType !== "remote") {
    const path = resolve(workspace.path);
    const roots = config.authorizedRoots.filter((root) => resolve(root) !== path);
    const needsRoot = (other: WorkspaceInfo) =>
      isAuthorizedRoot(other.path, [path]) && !isAuthorizedRoot(other.path, roots);
    if (!kept.some(needsRoot)) config.authorizedRoots.splice(0, config.authorizedRoots.length, ...roots);
  }
  return true;
}

/** Rewrites `server.json` after a change; false when the server has none. Its other keys stay. */
export async function persistServerWorkspaceState(config: ServerConfig): Promise<boolean> {
  const path = nonBlank(config.configPath);
  if (!path) return false;
  await rewrites.run(path, async () => {
    const content = await readServerConfigFile(path);
    const roots = config.authorizedRoots.filter((root) => root.trim() !== "").map((root) => resolve(root));
    const next = {
      ...content,
      workspaces: config.workspaces.map(persistedWorkspaceEntry),
      authorizedRoots: [...new Set(roots)],
    };
    // It holds access tokens of remote workspaces.
    await writeFileAtomic(path, jsonFileText(next), { mode: 0o600 });
  });
  return true;
}

async function readServerConfigFile(path: string): Promise<JsonRecord> {
  try {
    return ensurePlainObject(await readJsonFile(path));
  } catch (error) {
    const details = { path, error: errorMessage(error) };
    throw new ApiError(422, "invalid_json", "Failed to parse server config", details);
  }
}
