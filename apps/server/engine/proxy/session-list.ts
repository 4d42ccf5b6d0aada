// The list of a folder's conversations. The engine's "/session" lists by project, which a repository's first commit
// decides: after a new `git init` all earlier conversations would be missing. Another list of its goes by folder.
import { readlink } from "node:fs/promises";
import { dirname, relative, resolve } from "node:path";
import { askFolder } from "@tidewell/base/answering-folder.ts";
import { MAX_LINKS, parentsOf } from "@tidewell/base/contain.ts";
import { isRecord } from "@tidewell/base/values.ts";
import { jsonResponse } from "../../platform/http/http.ts";
import type { WorkspaceInfo } from "../../platform/model/types.ts";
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
 * Returns the path and the query for the engine. Conversations of a folder that was moved, with a link left in its place,
 * bear the former path. Only the list of all folders has them.
 */
export function folderList({ namedPath }: WorkspaceInfo, search: string): { path: string; search: string } {
  const query = new URLSearchParams(search);
  query.set("archived", "true");
  if (namedPath !== undefined) {
    query.delete("directory");
    query.set("limit", ALL);
  }
  return { path: BY_FOLDER, search: `?${query}` };
}

/** Takes other folders' conversations out of the list, if it has any. */
export async function ownSessions(
  response: Response,
  workspace: WorkspaceInfo,
  ownFolder: string,
  { searchParams }: URL,
): Promise<Response> {
  if (workspace.namedPath === undefined || !response.ok) return response;
  const listed: unknown = await response.json();
  const places: unknown[] = [ownFolder, ...(await formerPlaces(workspace))];
  const own = Array.isArray(listed)
    ? listed.filter((one) => isRecord(one) && places.includes(one.directory))
    : [];
  return jsonResponse(own.slice(0, Number(searchParams.get("limit") ?? LIMIT)));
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
