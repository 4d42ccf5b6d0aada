// The conversations of a project that was moved, with a link left in its place. The engine lists sessions by the text of
// their folder, which still is the old one.

import { join } from "node:path";
import { realFolder } from "@tidewell/base/answering-folder.ts";
import { exists } from "@tidewell/base/own-files.ts";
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
  const { path, namedPath = path } = workspace;
  // The engine counts the path from the top of a repository, else from the root.
  const place = (await exists(join(path, ".git"))) ? "" : namedPath.slice(1);
  const query = { ...Object.fromEntries(url.searchParams), path: place };
  const { data } = await createWorkspaceOpencodeClient(config, workspace).get("/session", { query });
  const found = recordsIn(data).filter(({ directory }) => directory !== path);
  const places = await Promise.all(found.map(({ directory }) => realFolder(String(directory))));
  return found.filter((_, index) => places[index] === path);
}

function recordsIn(value: unknown): JsonRecord[] {
  return Array.isArray(value) ? value.filter(isRecord) : [];
}

function updatedAt({ time }: JsonRecord): number {
  return isRecord(time) ? Number(time.updated) : 0;
}
