// Workspace records: how they are built from configured entries, identified and persisted.
import { createHash } from "node:crypto";
import { basename, resolve } from "node:path";
import { realFolder } from "@tidewell/base/answering-folder.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { isRecord, nonBlank } from "@tidewell/base/values.ts";
import { fromHome } from "@tidewell/paths";
import { START_WAIT_MS } from "./silent-drive.ts";
import type { ServerConfig, WorkspaceInfo } from "./types.ts";

/** What a configuration says of one workspace. */
export type WorkspaceEntry = Partial<WorkspaceInfo>;

/** Texts that a record may have besides its name and place. */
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

/** A local record's engine connection is filled in again at every start and never persisted. */
const TRANSIENT_FOR_LOCAL: ReadonlySet<string> = new Set([
  "baseUrl",
  "directory",
  "opencodeUsername",
  "opencodePassword",
]);

/** One record per entry, in their order; relative paths start from `cwd`. */
export function buildWorkspaceInfos(workspaces: readonly WorkspaceEntry[], cwd: string): WorkspaceInfo[] {
  return workspaces.map((entry) => buildWorkspaceInfo(entry, cwd));
}

/** The record of a workspace that is about to be served, whose path is still as the person has named it. */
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

/** The folder as the person has named it: what people see, and what stored lists and ids go by. */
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

/** The absolute path as the person has named it: the id follows its text. */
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

/** Clients and stored files keep these ids, so the digest must never change. */
function digestId(key: string): string {
  return `ws_${createHash("sha256").update(key).digest("hex").slice(0, 12)}`;
}

/**
 * The workspace in which the managed engine starts. Not simply the first one: a remote workspace that
 * was just added stands before the local ones.
 */
export function findManagedEngineWorkspace(workspaces: readonly WorkspaceInfo[]): WorkspaceInfo | undefined {
  return workspaces.find((workspace) => workspace.workspaceType !== "remote" && workspace.path.trim() !== "");
}

/** The workspace on whose behalf engine-wide work runs. */
export function resolveEngineRuntimeWorkspace(config: ServerConfig): WorkspaceInfo {
  const workspace = findManagedEngineWorkspace(config.workspaces) ?? config.workspaces[0];
  if (workspace) return workspace;
  throw new ApiError(
    400,
    "workspace_missing",
    "At least one workspace is required for engine runtime config",
  );
}

/** The record as `server.json` holds it. */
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

/** An entry of a hand-edited file: a field that is not a text counts as absent. */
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
