// Reads and changes the list of workspaces as a value, without losing fields that it doesn't know.
import { basename, isAbsolute, resolve } from "node:path";
import { isRecord, type JsonRecord, nonBlank } from "@tidewell/base/values.ts";
import { normalizeWorkspaceRootPath } from "@tidewell/paths";
import { CARRIED_FIELDS, workspaceIdForPath } from "@tidewell/server/platform/model/workspace-records.ts";
import type { DesktopWorkspace, DesktopWorkspaceList } from "@tidewell/types";
import { remoteId } from "./remote-entry.ts";

export const EMPTY_LIST: DesktopWorkspaceList = {
  selectedId: "",
  watchedId: null,
  activeId: null,
  workspaces: [],
};

/**
 * Returns everything usable of a stored list. Entries for the same place are joined, and no two entries share an id.
 */
export function parseWorkspaceList(stored: JsonRecord): DesktopWorkspaceList {
  const byPlace = new Map<string, DesktopWorkspace>();
  const byId = new Map<string, DesktopWorkspace>();
  for (const value of Array.isArray(stored.workspaces) ? stored.workspaces : []) {
    const entry = parseEntry(value);
    if (!entry) continue;
    const storedId = nonBlank(entry.id);
    const place = placeOf(entry);
    const known = byPlace.get(place);
    if (known) {
      // Let the duplicate's id lead to the known entry, as it may be the selected one.
      if (storedId && !byId.has(storedId)) byId.set(storedId, known);
      continue;
    }
    const id = [storedId, derivedId(entry), workspaceIdForPath(place)].find(
      (text) => text && !byId.has(text),
    );
    if (!id) continue;
    const sound = { ...entry, id };
    byPlace.set(place, sound);
    byId.set(id, sound);
  }
  const idOf = (value: unknown) => {
    const id = nonBlank(value);
    return id && (byId.get(id)?.id ?? id);
  };
  return {
    selectedId: idOf(stored.selectedId ?? stored.selectedWorkspaceId) ?? "",
    watchedId: idOf(stored.watchedId ?? stored.watchedWorkspaceId) ?? null,
    activeId: idOf(stored.activeId) ?? null,
    workspaces: [...byPlace.values()],
  };
}

/** Adds the names that older versions of the app read. */
export function storedWorkspaceList({ selectedId, watchedId, workspaces }: DesktopWorkspaceList) {
  const activeId = selectedId || null;
  const aliases = { selectedWorkspaceId: selectedId, watchedWorkspaceId: watchedId };
  return { selectedId, watchedId, activeId, workspaces, ...aliases };
}

export interface OpenedFolder {
  /** In the form that `localPath` returns. */
  path: string;
  name: string | undefined;
  preset: string;
}

/** Adds the folder to the list and selects it. A folder that is listed already keeps its place and its labels. */
export function withOpenedFolder(state: DesktopWorkspaceList, folder: OpenedFolder): DesktopWorkspaceList {
  const { path } = folder;
  const id = workspaceIdForPath(path);
  const known = state.workspaces.find((entry) => entry.id === id || samePlace(entry, path));
  const { displayName, name } = known ?? {};
  const labels = folder.name
    ? { name: folder.name }
    : { name: name ?? (basename(path) || "Workspace"), ...(displayName && { displayName }) };
  const entry: DesktopWorkspace = { id, path, workspaceType: "local", preset: folder.preset, ...labels };
  const workspaces = known
    ? state.workspaces.map((other) => (other === known ? entry : other))
    : [...state.workspaces, entry];
  return { selectedId: id, watchedId: id, activeId: id, workspaces };
}

/** Puts the entry in place of one for the same remote workspace, whose id stays. Otherwise adds it at the end. */
export function putRemoteEntry(state: DesktopWorkspaceList, entry: DesktopWorkspace): DesktopWorkspaceList {
  const known = state.workspaces.find(
    (other) =>
      other.id === entry.id || (other.workspaceType === "remote" && placeOf(other) === placeOf(entry)),
  );
  return known
    ? replaceEntry(state, { ...entry, id: known.id })
    : { ...state, workspaces: [...state.workspaces, entry] };
}

export function replaceEntry(state: DesktopWorkspaceList, entry: DesktopWorkspace): DesktopWorkspaceList {
  return { ...state, workspaces: state.workspaces.map((other) => (other.id === entry.id ? entry : other)) };
}

export function removeEntry(state: DesktopWorkspaceList, id: string): DesktopWorkspaceList {
  const { selectedId, watchedId, activeId, workspaces } = state;
  return {
    selectedId: selectedId === id ? "" : selectedId,
    watchedId: watchedId === id ? null : watchedId,
    activeId: activeId === id ? null : activeId,
    workspaces: workspaces.filter((entry) => entry.id !== id),
  };
}

export function findEntry({ workspaces }: DesktopWorkspaceList, id: string): DesktopWorkspace {
  const entry = workspaces.find((workspace) => workspace.id === id);
  if (!entry) throw new Error("Unknown workspaceId");
  return entry;
}

export function localEntry(entry: DesktopWorkspace): DesktopWorkspace {
  if (entry.workspaceType === "remote") throw new Error("A remote workspace has no folder on this computer");
  return entry;
}

const TEXT_FIELDS = new Set<string>(["id", "name", "preset", "remoteType", ...CARRIED_FIELDS]);

/** Reads an entry, whose id may still be missing. Returns undefined for one that leads nowhere. */
function parseEntry(value: unknown): DesktopWorkspace | undefined {
  if (!isRecord(value)) return undefined;
  const fields = Object.fromEntries(
    Object.entries(value).filter(
      ([key, field]) => key !== "__proto__" && (typeof field === "string" || !TEXT_FIELDS.has(key)),
    ),
  );
  const id = nonBlank(value.id) ?? "";
  const path = nonBlank(value.path) ?? "";
  if (value.workspaceType === "remote") {
    const isReachable = nonBlank(value.baseUrl) ?? nonBlank(value.tidewellHostUrl);
    return isReachable ? { ...fields, id, path, workspaceType: "remote" } : undefined;
  }
  if (!isAbsolute(path) || path.includes("\0")) return undefined;
  return { ...fields, id, path: localPath(path), workspaceType: "local" };
}

function derivedId(entry: DesktopWorkspace): string {
  return entry.workspaceType === "remote" ? remoteId(entry) : workspaceIdForPath(entry.path);
}

function placeOf(entry: DesktopWorkspace): string {
  if (entry.workspaceType !== "remote") return entry.path;
  const { baseUrl, tidewellHostUrl, directory, tidewellWorkspaceId } = entry;
  return JSON.stringify([tidewellHostUrl ?? baseUrl, tidewellWorkspaceId ?? directory]);
}

function samePlace(entry: DesktopWorkspace, path: string): boolean {
  return entry.workspaceType !== "remote" && entry.path === path;
}

/** Returns the path in the server's spelling, so that app and server have the same id for it. */
export function localPath(path: string): string {
  return resolve(normalizeWorkspaceRootPath(path));
}
