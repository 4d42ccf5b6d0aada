// Workspace records: how they are built from configured entries, identified and stored.
import { createHash } from "node:crypto";
import { basename, resolve } from "node:path";
import { realFolder } from "@tidewell/base/answering-folder.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { isRecord, nonBlank } from "@tidewell/base/values.ts";
import { fromHome } from "@tidewell/paths";
import { START_WAIT_MS } from "./silent-drive.ts";
import type { ServerConfig, WorkspaceInfo } from "./types.ts";

/** The settings for one workspace in a configuration. */
export type WorkspaceEntry = Partial<WorkspaceInfo>;

/** Optional texts of a record, besides its name and place. */
export const CARRIED_FIELDS = [
  "baseUrl",
  "directory",
  "displayName",
  "tidewellHostUrl",
  "tidewellToken",
  "tidewellWorkspaceId",
  "tidewellWorkspaceName",
  "sandboxBackend",
  "sandboxRunId",
  "sandboxContainerName",
  "opencodeUsername",
  "opencodePassword",
] as const satisfies readonly (keyof WorkspaceInfo)[];

/** All members that `server.json` may have for a workspace. */
export const PERSISTED_FIELDS: readonly string[] = [
  ...["id", "path", "name", "preset", "workspaceType", "remoteType"],
  ...CARRIED_FIELDS,
];

/** Fields of a local record that describe its engine connection. They are set at every start and never stored. */
const TRANSIENT_FOR_LOCAL: ReadonlySet<string> = new Set([
  "baseUrl",
  "directory",
  "opencodeUsername",
  "opencodePassword",
]);

/** Makes one record for each workspace, in the order of their entries. Relative paths start from `cwd`. */
export function buildWorkspaceInfos(workspaces: readonly WorkspaceEntry[], cwd: string): WorkspaceInfo[] {
  const infos = workspaces.map((entry) => buildWorkspaceInfo(entry, cwd));
  // Keep one record for a folder that is named twice: both would have the same id, and removing one would remove both.
  return infos.filter(
    ({ id, path }, index) => !path || infos.findIndex((one) => one.id === id && one.path === path) === index,
  );
}

/**
 * Adds the real path to a record whose workspace is about to be served. Before, `path` is the path that the person has
 * given.
 */
export async function withRealPath(workspace: WorkspaceInfo): Promise<WorkspaceInfo> {
  const { workspaceType, path: namedPath, directory } = workspace;
  if (workspaceType === "remote" || namedPath.trim() === "") return workspace;
  const path = await realFolder(namedPath, START_WAIT_MS);
  return {
    ...workspace,
    path,
    ...(path !== namedPath && { namedPath }),
    ...(directory && { directory: await realFolder(directory, START_WAIT_MS) }),
  };
}

/** Returns the path that the person has given. People see it, and stored lists and ids depend on it. */
export function pathAsNamed({ path, namedPath }: Pick<WorkspaceInfo, "path" | "namedPath">): string {
  return namedPath ?? path;
}

function buildWorkspaceInfo(entry: WorkspaceEntry, cwd: string): WorkspaceInfo {
  const configuredPath = nonBlank(entry.path);
  const path = configuredPath ? resolve(cwd, fromHome(configuredPath)) : "";
  const workspaceType = entry.workspaceType ?? "local";
  const info: WorkspaceInfo = {
    id: nonBlank(entry.id) ?? derivedId(entry, path),
    name: workspaceName(entry, path),
    path,
    preset: nonBlank(entry.preset) ?? (workspaceType === "remote" ? "remote" : "starter"),
    workspaceType,
  };
  if (entry.remoteType !== undefined) info.remoteType = entry.remoteType;
  for (const field of CARRIED_FIELDS) {
    if (entry[field] !== undefined) info[field] = entry[field];
  }
  return info;
}

function derivedId(entry: WorkspaceEntry, path: string): string {
  if (entry.workspaceType !== "remote") return workspaceIdForPath(path);
  if (entry.remoteType !== "tidewell") return workspaceIdForRemote(entry.baseUrl ?? "", entry.directory);
  return workspaceIdForTidewell(entry.tidewellHostUrl ?? entry.baseUrl ?? "", entry.tidewellWorkspaceId);
}

function workspaceName(entry: WorkspaceEntry, path: string): string {
  const label = nonBlank(entry.name) ?? nonBlank(entry.displayName) ?? nonBlank(entry.tidewellWorkspaceName);
  if (label) return label;
  const place = path || nonBlank(entry.directory) || nonBlank(entry.baseUrl) || "Workspace";
  // The root of a file system has no last component.
  return basename(place) || place;
}

/** Makes the id from the text of the absolute path, as the person has given it. */
export function workspaceIdForPath(path: string): string {
  return digestId(path);
}

export function workspaceIdForRemote(baseUrl: string, directory?: string | null): string {
  return digestId(joinKey("remote", baseUrl, directory));
}

export function workspaceIdForTidewell(hostUrl: string, workspaceId?: string | null): string {
  return digestId(joinKey("tidewell", hostUrl, workspaceId));
}

function joinKey(kind: string, url: string, rest: string | null | undefined): string {
  const key = `${kind}::${url.trim()}`;
  const tail = nonBlank(rest);
  return tail ? `${key}::${tail}` : key;
}

/** Makes an id. Clients and stored files keep these ids, so the digest must never change. */
function digestId(key: string): string {
  return `ws_${createHash("sha256").update(key).digest("hex").slice(0, 12)}`;
}

/**
 * Finds the workspace in which the managed engine starts. Not always the first: a remote workspace that was just added
 * stands before the local ones.
 */
export function findManagedEngineWorkspace(workspaces: readonly WorkspaceInfo[]): WorkspaceInfo | undefined {
  return workspaces.find((workspace) => workspace.workspaceType !== "remote" && workspace.path.trim() !== "");
}

/** Returns the workspace for which engine-wide work runs. */
export function resolveEngineRuntimeWorkspace(config: ServerConfig): WorkspaceInfo {
  const workspace = findManagedEngineWorkspace(config.workspaces) ?? config.workspaces[0];
  if (workspace) return workspace;
  throw new ApiError(
    400,
    "workspace_missing",
    "At least one workspace is required for engine runtime config",
  );
}

/** Returns the record in its form for `server.json`. */
export function persistedWorkspaceEntry(workspace: WorkspaceInfo): WorkspaceEntry {
  const { id, name, preset, workspaceType, remoteType } = workspace;
  const entry: WorkspaceEntry = { id, path: pathAsNamed(workspace), name, preset, workspaceType };
  if (remoteType) entry.remoteType = remoteType;
  for (const field of CARRIED_FIELDS) {
    if (workspaceType !== "remote" && TRANSIENT_FOR_LOCAL.has(field)) continue;
    if (workspace[field]) entry[field] = workspace[field];
  }
  return entry;
}

/** Reads an entry, which people may have written by hand. A field that is no text counts as absent. */
export function workspaceEntryFromJson(value: unknown): WorkspaceEntry | undefined {
  if (!isRecord(value)) return undefined;
  const entry: WorkspaceEntry = {};
  for (const field of ["id", "name", "path", "preset", ...CARRIED_FIELDS] as const) {
    const text = value[field];
    if (typeof text === "string") entry[field] = text;
  }
  if (value.workspaceType === "remote") entry.workspaceType = "remote";
  if (value.remoteType === "tidewell" || value.remoteType === "opencode") entry.remoteType = value.remoteType;
  return entry;
}
