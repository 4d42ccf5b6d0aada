// What a client's write asks of a session.
import type { EngineKind } from "../../platform/model/engine-kind.ts";
import type { EngineRequestFacts } from "../calls/path.ts";

export interface SessionWrite {
  sessionId: string;
  /** "answer": to a permission request or a question. "edit": of the session's own record, such as its title. */
  kind: "prompt" | "abort" | "answer" | "edit" | "removal" | "other";
}

/** Of the second generation's routes the first has a part, below "/api": "interrupt" is there, "abort" isn't. */
const STOPS = { v1: ["abort"], v2: ["interrupt", "abort"] };
const ANSWERS = new Set(["permission", "permissions", "question", "form"]);
const WRITES = new Set(["POST", "PUT", "PATCH", "DELETE"]);
/** Writes to the session itself, by their method. */
const OF_SESSION = new Map<string, SessionWrite["kind"]>([
  ["PATCH", "edit"],
  ["DELETE", "removal"],
]);

/** Returns undefined for reads, and for what concerns no session that exists. */
export function parseSessionWrite(
  engine: EngineKind,
  { method, isScoped, isExperimental, sessionId, rest, turn }: EngineRequestFacts,
): SessionWrite | undefined {
  if (!WRITES.has(method)) return undefined;
  if (sessionId === undefined || isExperimental || isScoped !== (engine === "v2")) return undefined;
  if (turn?.isResumed) return { sessionId, kind: "prompt" };
  const [action, ...more] = rest;
  const isStop = method === "POST" && STOPS[engine].includes(rest.join("/"));
  return { sessionId, kind: isStop ? "abort" : kindOf(method, action, more.length > 0) };
}

function kindOf(method: string, action: string | undefined, hasMore: boolean): SessionWrite["kind"] {
  if (action === undefined) return OF_SESSION.get(method) ?? "other";
  return hasMore && ANSWERS.has(action) ? "answer" : "other";
}
