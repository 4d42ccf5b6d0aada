// Lists the only requests that viewers may send to an engine, of either generation. On other routes an engine also
// reads out files with credentials, and some parameters widen a list to all folders.
import { namesFolder } from "../calls/headers.ts";
import type { EngineRequestFacts } from "../calls/path.ts";

/** The allowed paths, each with its allowed parameters. The same paths are allowed below "/api". */
const READS = table({
  session: ["limit", "start", "search", "roots", "order", "cursor"],
  "session/status": [],
  event: [],
  permission: [],
  "permission/request": [],
  question: [],
  "question/request": [],
  "form/request": [],
  agent: [],
  command: [],
  config: [],
  "config/providers": [],
  mcp: [],
  model: [],
  provider: [],
  skill: [],
  info: [],
  "global/config": [],
  "global/health": [],
});

/** The allowed paths of a session, by what follows its id, each with its allowed parameters. */
const SESSION_READS = table({
  "": [],
  children: [],
  context: [],
  diff: ["messageID"],
  message: ["limit", "before", "order", "cursor"],
  permission: [],
  todo: [],
});

export function isViewerRead(
  { text, plain, sessionId, rest }: EngineRequestFacts,
  query: URLSearchParams,
): boolean {
  // Engines may read an unusual spelling in different ways.
  if (text !== plain) return false;
  const parameters = sessionId === undefined ? READS.get(rest.join("/")) : SESSION_READS.get(rest[0] ?? "");
  // Parameters that name a folder are allowed, as they are replaced before the engine gets the request.
  return !!parameters && [...query.keys()].every((name) => parameters.includes(name) || namesFolder(name));
}

function table(reads: Record<string, string[]>): ReadonlyMap<string, string[]> {
  return new Map(Object.entries(reads));
}
