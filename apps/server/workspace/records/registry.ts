// The list of workspaces that a running server serves, and its copy in `server.json`.
import { dirname, resolve } from "node:path";
import { ApiError, errorMessage } from "@tidewell/base/errors.ts";
import { jsonFileText, writeFileAtomic } from "@tidewell/base/files.ts";
import { readJsonFile } from "@tidewell/base/own-files.ts";
import { ensurePlainObject, type JsonRecord, nonBlank } from "@tidewell/base/values.ts";
import { perConfigState } from "../../platform/model/per-config.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { isAuthorizedRoot } from "../../platform/model/workspace-lookup.ts";
import {
  buildWorkspaceInfos,
  persistedWorkspaceEntry,
  workspaceEntryFromJson,
} from "../../platform/model/workspace-records.ts";
import { withFileLock } from "../../platform/store/file-lock.ts";

/** Ids of workspaces that were removed while the server runs: they must not come back from its file. */
const removedIds = perConfigState(() => new Set<string>());

/**
 * Ids of workspaces that were added or renamed while the server runs. The others keep the names that the file has for
 * them: a folder named on the command line comes without any.
 */
const labelledIds = perConfigState(() => new Set<string>());

/**
 * The newest workspace is the active one; an older record with its id is replaced. The list itself always is: whoever
 * goes through it and waits meanwhile sees each workspace once.
 */
export function putWorkspaceFirst(config: ServerConfig, workspace: WorkspaceInfo): void {
  if (!config.workspaces.includes(workspace)) labelledIds(config).add(workspace.id);
  const others = config.workspaces.filter(({ id }) => id !== workspace.id);
  config.workspaces = [workspace, ...others];
}

/** Without a display name the workspace keeps its last name. */
export function renameWorkspace(config: ServerConfig, id: string, displayName: string | undefined): void {
  for (const record of config.workspaces.filter((workspace) => workspace.id === id)) {
    record.displayName = displayName;
    if (displayName) record.name = displayName;
  }
  labelledIds(config).add(id);
}

export function addAuthorizedRoot(config: ServerConfig, path: string): void {
  const known = config.authorizedRoots.some((root) => root.trim() !== "" && resolve(root) === path);
  if (!known) config.authorizedRoots.push(path);
}

/** True when something was removed. Its root goes too, unless another workspace is served by virtue of it. */
export function dropWorkspace(config: ServerConfig, workspace: WorkspaceInfo): boolean {
  const kept = config.workspaces.filter(({ id }) => id !== workspace.id);
  if (kept.length === config.workspaces.length) return false;
  config.workspaces = kept;
  removedIds(config).add(workspace.id);
  if (workspace.workspaceType !== "remote") {
    const path = resolve(workspace.path);
    const roots = config.authorizedRoots.filter((root) => resolve(root) !== path);
    const needsRoot = (other: WorkspaceInfo) =>
      isAuthorizedRoot(other.path, [path]) && !isAuthorizedRoot(other.path, roots);
    if (!kept.some(needsRoot)) config.authorizedRoots = roots;
  }
  return true;
}

/**
 * Rewrites `server.json` after a change; false when the server has none. Its other keys stay, and so do the
 * workspaces that this run does not serve because it was started with others.
 */
export async function persistServerWorkspaceState(config: ServerConfig): Promise<boolean> {
  const path = nonBlank(config.configPath);
  if (!path) return false;
  await withFileLock(path, async () => {
    const content = await readServerConfigFile(path);
    const saved = savedWorkspaces(content, dirname(path));
    const others = savedElsewhere(config, saved, savedRoots(content, dirname(path)));
    const roots = config.authorizedRoots.filter((root) => root.trim() !== "").map((root) => resolve(root));
    const next = {
      ...content,
      workspaces: [
        ...config.workspaces.map((workspace) =>
          persistedWorkspaceEntry(withSavedLabel(config, workspace, saved)),
        ),
        ...others.entries,
      ],
      authorizedRoots: [...new Set([...roots, ...others.roots])],
    };
    // It holds access tokens of remote workspaces.
    await writeFileAtomic(path, jsonFileText(next), { mode: 0o600 });
  });
  return true;
}

interface SavedWorkspace {
  /** As it stands in the file. */
  entry: unknown;
  info: WorkspaceInfo;
}

function savedWorkspaces({ workspaces }: JsonRecord, folder: string): SavedWorkspace[] {
  return (Array.isArray(workspaces) ? workspaces : []).flatMap((entry: unknown) =>
    buildWorkspaceInfos([workspaceEntryFromJson(entry) ?? {}], folder).map((info) => ({ entry, info })),
  );
}

function savedRoots({ authorizedRoots }: JsonRecord, folder: string): string[] {
  return (Array.isArray(authorizedRoots) ? authorizedRoots : []).flatMap((root: unknown) =>
    typeof root === "string" && root.trim() !== "" ? [resolve(folder, root)] : [],
  );
}

function withSavedLabel(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  saved: readonly SavedWorkspace[],
): WorkspaceInfo {
  const known = saved.find(({ info }) => info.id === workspace.id)?.info;
  if (!known || labelledIds(config).has(workspace.id)) return workspace;
  const { name, displayName, preset } = known;
  return { ...workspace, name, displayName, preset };
}

/** The saved entries that this run never served, and those of their folders that were authorised. */
function savedElsewhere(
  config: ServerConfig,
  saved: readonly SavedWorkspace[],
  roots: readonly string[],
): { entries: unknown[]; roots: string[] } {
  const known = new Set([...config.workspaces.map(({ id }) => id), ...removedIds(config)]);
  const others = saved.filter(({ info }) => !known.has(info.id));
  const kept = others.flatMap(({ info: { workspaceType, path } }) => {
    if (workspaceType === "remote" || !path) return [];
    // Without a list every saved folder is authorised.
    const isAuthorized = roots.length === 0 || isAuthorizedRoot(path, roots);
    return isAuthorized && !isAuthorizedRoot(path, config.authorizedRoots) ? [path] : [];
  });
  return { entries: others.map(({ entry }) => entry), roots: kept };
}

async function readServerConfigFile(path: string): Promise<JsonRecord> {
  try {
    return ensurePlainObject(await readJsonFile(path));
  } catch (error) {
    const details = { path, error: errorMessage(error) };
    throw new ApiError(422, "invalid_json", "Failed to parse server config", details);
  }
}
