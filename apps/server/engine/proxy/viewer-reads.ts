// All that a viewer may ask of an engine, of either generation. An engine also reads out files, and so the credentials
// that are kept from viewers elsewhere; and one parameter can widen a list to all folders.
import { namesFolder } from "../calls/headers.ts";
import { readEnginePath } from "../calls/path.ts";

/** Each path with the parameters that it may have. All of them may stand below "/api" as well. */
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

/** By what follows a session's id. */
const SESSION_READS = table({
  "": [],
  children: [],
  context: [],
  diff: ["messageID"],
  message: ["limit", "before", "order", "cursor"],
  permission: [],
  todo: [],
});

export function isViewerRead(proxyPath: string, query: URLSearchParams): boolean {
  const { text, plain, sessionId, rest } = readEnginePath(proxyPath);
  // Engines may differ in what they make of another spelling.
  if (text !== plain) return false;
  const parameters = sessionId === undefined ? READS.get(rest.join("/")) : SESSION_READS.get(rest[0] ?? "");
  // Clients name their folder with every request; it never reaches the engine.
  return !!parameters && [...query.keys()].every((name) => parameters.includes(name) || namesFolder(name));
}

function table(reads: Record<string, string[]>): ReadonlyMap<string, string[]> {
  return new Map(Object.entries(reads));
}
