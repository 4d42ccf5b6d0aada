// Keeps the list of workspaces of a running server, and its copy in `server.json`. Other servers may share this file.
// The file is changed first: a change that can't be stored has no effect, as it would be lost with a restart.
import { dirname, resolve } from "node:path";
import { ApiError, errorMessage } from "@tidewell/base/errors.ts";
import { jsonFileText } from "@tidewell/base/files.ts";
import { ensurePlainObject, type JsonRecord, nonBlank, parseJson } from "@tidewell/base/values.ts";
import { fromHome } from "@tidewell/paths";
import { perConfigState } from "../../platform/model/per-config.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { GUEST_PREFIX, isAuthorizedRoot } from "../../platform/model/workspace-lookup.ts";
import {
  buildWorkspaceInfos,
  PERSISTED_FIELDS,
  pathAsNamed,
  persistedWorkspaceEntry,
  withRealPath,
  workspaceEntryFromJson,
} from "../../platform/model/workspace-records.ts";
import { SharedFile } from "../../platform/store/shared-file.ts";

export type WorkspaceList = Pick<ServerConfig, "workspaces" | "authorizedRoots" | "formerRemoteIds">;
/** Returns a changed list. May be called more than once. */
export type WorkspaceListEdit = (list: WorkspaceList) => WorkspaceList;

/** Changes that others have made in the file. */
export interface ForeignWorkspaceChange {
  added: WorkspaceInfo[];
  removed: WorkspaceInfo[];
}

interface Registry {
  file: SharedFile<JsonRecord> | undefined;
  /** Ids in the file when it was last read. A workspace that is missing since then was removed. */
  savedIds: Set<string>;
  /** Workspaces that other servers have saved, by id, in the form in which this server would serve them. */
  found: Map<string, WorkspaceInfo>;
  /** The number of this server's changes that are not yet in the file. */
  changes: number;
  tell: (change: ForeignWorkspaceChange) => void;
}

const registries = perConfigState(
  (config): Registry => ({
    file: serverFile(config),
    savedIds: new Set(config.servesSaved ? config.workspaces.map(({ id }) => id) : []),
    found: new Map(),
    changes: 0,
    tell: () => {},
  }),
);

/** Changes the list and its copy in `server.json`. Returns false when the server has no such file. */
export async function changeWorkspaces(config: ServerConfig, edit: WorkspaceListEdit): Promise<boolean> {
  const registry = registries(config);
  if (!registry.file) {
    Object.assign(config, edit(config));
    return false;
  }
  registry.changes += 1;
  try {
    await findSavedFolders(config, registry.file.read());
    await registry.file.change((content) => {
      takeSavedWorkspaces(config, content);
      return withList(content, config, edit(config));
    });
    // Apply the change again, as the list may have another order by now.
    Object.assign(config, edit(config));
  } finally {
    registry.changes -= 1;
    // Read the file after a failure as well. Changes by others were ignored during this one.
    await followFile(config, registry.file);
  }
  return true;
}

/** Follows changes that others make in the file. Returns a function that ends it. */
export function followSavedWorkspaces(config: ServerConfig, tell: Registry["tell"]): () => void {
  const registry = registries(config);
  const { file } = registry;
  if (!file) return () => {};
  registry.tell = tell;
  // Ignore a damaged file until somebody repairs it.
  const look = () => void followFile(config, file).catch(() => {});
  const stop = file.onChange((isOwn) => {
    // Skip this during a change of our own, which reads the changes by others as well.
    if (!isOwn && registry.changes === 0) look();
  });
  look();
  return stop;
}

/** Adds a workspace as the first one, which is the active one. An older record with its id is replaced. */
export function withFirst(workspace: WorkspaceInfo): WorkspaceListEdit {
  return ({ workspaces, authorizedRoots }) => {
    const others = workspaces.filter(({ id }) => id !== workspace.id);
    const { workspaceType } = workspace;
    const path = pathAsNamed(workspace);
    const isKnown = authorizedRoots.some((root) => root.trim() !== "" && resolve(root) === path);
    const roots = workspaceType === "remote" || isKnown ? authorizedRoots : [...authorizedRoots, path];
    return { workspaces: [workspace, ...others], authorizedRoots: roots };
  };
}

export function withActive(id: string): WorkspaceListEdit {
  return ({ workspaces, authorizedRoots }) => ({
    workspaces: workspaces.toSorted((one, other) => Number(other.id === id) - Number(one.id === id)),
    authorizedRoots,
  });
}

/** Sets or removes the display name. Without one, the workspace keeps its last name. */
export function withDisplayName(id: string, displayName: string | undefined): WorkspaceListEdit {
  return ({ workspaces, authorizedRoots }) => ({
    workspaces: workspaces.map((workspace) =>
      workspace.id === id ? { ...workspace, displayName, name: displayName ?? workspace.name } : workspace,
    ),
    authorizedRoots,
  });
}

/** Removes a workspace and its authorized root. The root stays if another workspace needs it. */
export function withoutWorkspace(workspace: WorkspaceInfo): WorkspaceListEdit {
  const { id, workspaceType } = workspace;
  const path = pathAsNamed(workspace);
  return ({ workspaces, authorizedRoots, formerRemoteIds = [] }) => {
    const kept = workspaces.filter((other) => other.id !== id);
    const roots = authorizedRoots.filter((root) => resolve(root) !== resolve(path));
    const needsRoot = (other: WorkspaceInfo) =>
      isAuthorizedRoot(pathAsNamed(other), [path]) && !isAuthorizedRoot(pathAsNamed(other), roots);
    const keepsRoot = workspaceType === "remote" || kept.length === workspaces.length || kept.some(needsRoot);
    const isTaken = workspaceType === "remote" && id.startsWith(GUEST_PREFIX);
    return {
      workspaces: kept,
      authorizedRoots: keepsRoot ? authorizedRoots : roots,
      ...(isTaken && { formerRemoteIds: [...new Set([...formerRemoteIds, id])] }),
    };
  };
}

function serverFile({ configPath }: ServerConfig): SharedFile<JsonRecord> | undefined {
  const path = nonBlank(configPath);
  if (!path) return undefined;
  return new SharedFile({
    path,
    parse: (text) => ensurePlainObject(text === undefined ? {} : parseJson(text)),
    render: jsonFileText,
    // Protect the file, as it holds access tokens of remote workspaces.
    mode: 0o600,
    unusable: (error) => {
      const details = { path, error: errorMessage(error) };
      return new ApiError(422, "invalid_json", "Failed to parse server config", details);
    },
  });
}

interface SavedWorkspace {
  /** The workspace's entry, unchanged from the file. */
  entry: unknown;
  info: WorkspaceInfo;
}

function savedWorkspaces({ workspaces }: JsonRecord, { configPath = "" }: ServerConfig): SavedWorkspace[] {
  return (Array.isArray(workspaces) ? workspaces : []).flatMap((entry: unknown) =>
    buildWorkspaceInfos([workspaceEntryFromJson(entry) ?? {}], dirname(configPath)).map((info) => ({
      entry,
      info,
    })),
  );
}

async function followFile(config: ServerConfig, file: SharedFile<JsonRecord>): Promise<void> {
  await findSavedFolders(config, file.read());
  takeSavedWorkspaces(config, file.read());
}

/**
 * Finds the real folders of saved workspaces before they are added to the list. Links may have changed since the last
 * time.
 */
async function findSavedFolders(config: ServerConfig, content: JsonRecord): Promise<void> {
  if (!config.servesSaved) return;
  const served = new Set(config.workspaces.map(({ id }) => id));
  const others = savedWorkspaces(content, config).filter(({ info }) => !served.has(info.id));
  const found = await Promise.all(others.map(({ info }) => withRealPath(info)));
  registries(config).found = new Map(found.map((workspace) => [workspace.id, workspace]));
}

/** Updates the list from the file. A file without a list changes nothing. */
function takeSavedWorkspaces(config: ServerConfig, content: JsonRecord): void {
  if (!Array.isArray(content.workspaces)) return;
  const registry = registries(config);
  const saved = savedWorkspaces(content, config).map(({ info }) => info);
  const ids = new Set(saved.map(({ id }) => id));
  const known = new Set([...registry.savedIds, ...config.workspaces.map(({ id }) => id)]);
  const removed = config.workspaces.filter(({ id }) => registry.savedIds.has(id) && !ids.has(id));
  // Ignore saved workspaces if the folders were named for this run: the server then serves no others.
  const news = (config.servesSaved ? saved : []).filter(({ id }) => !known.has(id));
  const added = news.flatMap(({ id }) => registry.found.get(id) ?? []);
  // Leave out workspaces that were saved after the search for folders. The next update adds them.
  for (const { id } of news) if (!registry.found.has(id)) ids.delete(id);
  registry.savedIds = ids;

  for (const workspace of removed) Object.assign(config, withoutWorkspace(workspace)(config));
  config.authorizedRoots = [...config.authorizedRoots, ...rootsOf(added, content, config)];
  config.workspaces = [...config.workspaces.map((workspace) => asSaved(workspace, saved)), ...added];
  if (added.length + removed.length > 0) registry.tell({ added, removed });
}

/**
 * Takes the names from the file. People rename workspaces at other servers, and a folder from the command line has no
 * name.
 */
function asSaved(workspace: WorkspaceInfo, saved: readonly WorkspaceInfo[]): WorkspaceInfo {
  const known = saved.find(({ id }) => id === workspace.id);
  if (!known) return workspace;
  const { name, displayName, preset } = known;
  // Take all members of a remote workspace, as another server may have stored a new token. Other members of a local one
  // are not saved.
  return { ...workspace, ...(known.workspaceType === "remote" && known), name, displayName, preset };
}

/** Puts the list into the file's content. Its other keys stay, and so do workspaces that this run does not serve. */
function withList(content: JsonRecord, config: ServerConfig, next: WorkspaceList): JsonRecord {
  const roots = next.authorizedRoots.filter((root) => root.trim() !== "").map((root) => resolve(root));
  const saved = savedWorkspaces(content, config);
  const known = new Set([...config.workspaces, ...next.workspaces].map(({ id }) => id));
  const others = saved.filter(({ info }) => !known.has(info.id));
  const otherRoots = rootsOf(
    others.map(({ info }) => info),
    content,
    { ...config, ...next },
  );
  return {
    ...content,
    workspaces: [
      ...next.workspaces.map((workspace) => ({
        ...membersOfOthers(saved.find(({ info }) => info.id === workspace.id)?.entry),
        ...persistedWorkspaceEntry(workspace),
      })),
      ...others.map(({ entry }) => entry),
    ],
    authorizedRoots: [...new Set([...roots, ...otherRoots])],
    ...withFormerIds(content, next),
  };
}

/** Returns what a saved workspace has besides our members. A newer version may have written that, or a person. */
function membersOfOthers(entry: unknown): JsonRecord {
  const members = Object.entries(ensurePlainObject(entry));
  return Object.fromEntries(members.filter(([name]) => !PERSISTED_FIELDS.includes(name)));
}

/** Merges the ids of removed workspaces, as another server may have removed some as well. */
function withFormerIds({ formerRemoteIds: saved }: JsonRecord, next: WorkspaceList) {
  const ids = new Set([...(Array.isArray(saved) ? saved : []), ...(next.formerRemoteIds ?? [])]);
  return ids.size > 0 && { formerRemoteIds: [...ids] };
}

/** Returns the workspaces' folders that the file authorises. A file without a list of roots authorises all of them. */
function rootsOf(
  workspaces: readonly WorkspaceInfo[],
  { authorizedRoots }: JsonRecord,
  config: ServerConfig,
): string[] {
  const folder = dirname(config.configPath ?? "");
  const saved = (Array.isArray(authorizedRoots) ? authorizedRoots : []).flatMap((root: unknown) =>
    typeof root === "string" && root.trim() !== "" ? [resolve(folder, fromHome(root))] : [],
  );
  return workspaces.flatMap((workspace) => {
    const path = pathAsNamed(workspace);
    if (workspace.workspaceType === "remote" || !path) return [];
    const isAuthorized = saved.length === 0 || isAuthorizedRoot(path, saved);
    return isAuthorized && !isAuthorizedRoot(path, config.authorizedRoots) ? [path] : [];
  });
}
