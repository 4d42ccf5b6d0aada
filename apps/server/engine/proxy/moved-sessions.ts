// The conversations of a project that was moved, with a link left in its place. The engine lists sessions by the text of
// their folder, which still is the old one.
import { readlink } from "node:fs/promises";
import { dirname, relative, resolve } from "node:path";
import { askFolder, realFolder } from "@tidewell/base/answering-folder.ts";
import { MAX_LINKS, parentsOf } from "@tidewell/base/contain.ts";
import { repositoryHolding } from "@tidewell/base/repository.ts";
import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { jsonResponse } from "../../platform/http/http.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import type { EngineRequestFacts } from "../calls/path.ts";
import { createWorkspaceOpencodeClient } from "./client.ts";

/** The engine's default length of a list. */
const LIMIT = 100;

export function listsSessions({ method, plain }: EngineRequestFacts): boolean {
  return method === "GET" && plain === "/session";
}

/** Adds the moved conversations to the list of the others. For workspaces that people name by a link. */
export async function withMovedSessions(
  response: Response,
  { config, workspace, url }: { config: ServerConfig; workspace: WorkspaceInfo; url: URL },
): Promise<Response> {
  if (!response.ok) return response;
  const [listed, moved] = await Promise.all([response.json(), movedSessions(config, workspace, url)]);
  const limit = Number(url.searchParams.get("limit") ?? LIMIT);
  const all = [...recordsIn(listed), ...moved].sort((one, other) => updatedAt(other) - updatedAt(one));
  return jsonResponse(all.slice(0, limit));
}

async function movedSessions(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  url: URL,
): Promise<JsonRecord[]> {
  const client = createWorkspaceOpencodeClient(config, workspace);
  const search = Object.fromEntries(url.searchParams);
  const list = async (path: string) =>
    recordsIn((await client.get("/session", { query: { ...search, path } })).data);
  const lists = await Promise.all((await formerPlaces(workspace)).map(list));
  // Leave out conversations of served folders, also for their drives' sake: one that hangs would hold up this list.
  const served = new Set<unknown>(config.workspaces.map(({ path }) => path));
  const found = lists.flat().filter(({ directory }) => !served.has(directory));
  const places = await Promise.all(found.map(({ directory }) => realFolder(String(directory))));
  return found.filter((_, index) => places[index] === workspace.path);
}

/** The engine counts a place from the top of a repository, which moves along, else from the root. */
async function formerPlaces({ path, namedPath = path }: WorkspaceInfo): Promise<string[]> {
  const top = await repositoryHolding(path);
  if (top !== undefined) return [relative(top, path)];
  const isThere = (await askFolder(namedPath)).realPath === path;
  return isThere ? (await namesThroughLinks(namedPath)).map((name) => name.slice(1)) : [];
}

/**
 * Follows one link after another. Each of the names may have been the folder's real path before a link was left in its
 * place.
 */
async function namesThroughLinks(name: string, linksLeft = MAX_LINKS): Promise<string[]> {
  for (const part of [...parentsOf(name).reverse(), name]) {
    const target = await readlink(part).catch(() => undefined);
    if (target === undefined) continue;
    const next = resolve(dirname(part), target, relative(part, name));
    return linksLeft > 0 ? [name, ...(await namesThroughLinks(next, linksLeft - 1))] : [];
  }
  return [];
}

function recordsIn(value: unknown): JsonRecord[] {
  return Array.isArray(value) ? value.filter(isRecord) : [];
}

function updatedAt({ time }: JsonRecord): number {
  return isRecord(time) ? Number(time.updated) : 0;
}
