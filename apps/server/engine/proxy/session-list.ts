// Lists a folder's conversations. The engine's "/session" lists by project, which a repository's first commit decides:
// after a new `git init` all earlier conversations would be missing. Another one of its lists goes by folder.
import { readlink } from "node:fs/promises";
import { dirname, relative, resolve } from "node:path";
import { askFolder } from "@tidewell/base/answering-folder.ts";
import { MAX_LINKS, parentsOf } from "@tidewell/base/contain.ts";
import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { jsonResponse } from "../../platform/http/http.ts";
import { perConfigState } from "../../platform/model/per-config.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import type { EngineRequestFacts } from "../calls/path.ts";

const BY_FOLDER = "/experimental/session";
/** The engine's default length of a list. */
const LIMIT = 100;
/** More conversations than anybody has. */
const ALL = "1000000";

export function listsSessions({ method, plain }: EngineRequestFacts): boolean {
  return method === "GET" && plain === "/session";
}

/**
 * Workspaces that are named by a link, but have no conversation under another path than their real one. They never get
 * one, as new conversations are stored under the real path. So the list of all folders isn't read for them, which takes
 * seconds with thousands of conversations.
 */
const withoutFormerPath = perConfigState(() => new Set<string>());

/**
 * Returns the path and the query for the engine. Conversations of a folder that was moved, with a link left in its
 * place, bear the former path. Only the list of all folders has them.
 */
export function folderList(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  search: string,
): { path: string; search: string } {
  const query = new URLSearchParams(search);
  query.set("archived", "true");
  if (mayHaveFormerPath(config, workspace)) {
    query.delete("directory");
    query.set("limit", ALL);
  }
  return { path: BY_FOLDER, search: `?${query}` };
}

/** Takes out what this list has beyond "/session": other folders' conversations, and where their repository lies. */
export async function ownSessions(
  response: Response,
  { config, workspace, url }: { config: ServerConfig; workspace: WorkspaceInfo; url: URL },
  ownFolder: string,
): Promise<Response> {
  if (!response.ok) return response;
  const answer: unknown = await response.json();
  // An empty list would say that there is no conversation.
  if (!Array.isArray(answer)) return jsonResponse(answer);
  const listed = answer.filter(isRecord).map(withoutProject);
  if (workspace.namedPath === undefined) return jsonResponse(listed);
  const former = mayHaveFormerPath(config, workspace) ? await formerPlaces(workspace) : [];
  const own = listed.filter(({ directory }) => directory === ownFolder || former.includes(String(directory)));
  const isWhole = former.length > 0 && [...url.searchParams.keys()].every((name) => name === "limit");
  if (isWhole && own.every(({ directory }) => directory === ownFolder))
    withoutFormerPath(config).add(placeOf(workspace));
  return jsonResponse(own.slice(0, Number(url.searchParams.get("limit") ?? LIMIT)));
}

function withoutProject({ project: _, ...session }: JsonRecord): JsonRecord {
  return session;
}

function mayHaveFormerPath(config: ServerConfig, workspace: WorkspaceInfo): boolean {
  return workspace.namedPath !== undefined && !withoutFormerPath(config).has(placeOf(workspace));
}

function placeOf({ path, namedPath }: WorkspaceInfo): string {
  return `${namedPath}\n${path}`;
}

async function formerPlaces({ path, namedPath = path }: WorkspaceInfo): Promise<string[]> {
  return (await askFolder(namedPath)).realPath === path ? namesThroughLinks(namedPath) : [];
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
