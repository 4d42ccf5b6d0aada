// Classifies a client's write to a session.
import type { EngineKind } from "../../platform/model/engine-kind.ts";
import type { EngineRequestFacts } from "../calls/path.ts";

export interface SessionWrite {
  sessionId: string;
  /** "answer": to a permission request or a question. "edit": changes the session's own record, such as its title. */
  kind: "prompt" | "abort" | "answer" | "edit" | "removal" | "other";
}

/**
 * Routes that stop a turn, by the engine's generation. The first generation also has some of the second's routes, below
 * "/api": "interrupt" is one of them, "abort" isn't.
 */
const STOPS = { v1: ["abort"], v2: ["interrupt", "abort"] };
const ANSWERS = new Set(["permission", "permissions", "question", "form"]);
const WRITES = new Set(["POST", "PUT", "PATCH", "DELETE"]);
/** Writes to the session itself, by their method. */
const OF_SESSION = new Map<string, SessionWrite["kind"]>([
  ["PATCH", "edit"],
  ["DELETE", "removal"],
]);

/**
 * Classifies a write. `path` begins with the engine's mount. Returns undefined for reads, and for writes that concern
 * no existing session.
 */
export function parseSessionWrite(
  engine: EngineKind,
  { method, isApi, isExperimental, sessionId, rest, turn }: EngineRequestFacts,
): SessionWrite | undefined {
  if (!WRITES.has(method)) return undefined;
  if (sessionId === undefined || isExperimental || isApi !== (engine === "v2")) return undefined;
  if (turn?.isResumed) return { sessionId, kind: "prompt" };
  const [action, ...more] = rest;
  const isStop = method === "POST" && STOPS[engine].includes(rest.join("/"));
  return { sessionId, kind: isStop ? "abort" : kindOf(method, action, more.length > 0) };
}

function kindOf(method: string, action: string | undefined, hasMore: boolean): SessionWrite["kind"] {
  if (action === undefined) return OF_SESSION.get(method) ?? "other";
  return hasMore && ANSWERS.has(action) ? "answer" : "other";
}
