// What a client's write asks of a session.
export interface SessionWrite {
  sessionId: string;
  /** "answer": to a permission request or a question. */
  kind: "prompt" | "abort" | "answer" | "other";
}

const PROMPTS = new Set(["prompt_async", "prompt", "command"]);
const ANSWERS = new Set(["permission", "permissions", "question", "form"]);
const WRITES = new Set(["POST", "PUT", "PATCH", "DELETE"]);

/** `path` begins with the engine's mount. Nothing for reads, and for what concerns no session that exists. */
export function parseSessionWrite(method: string, path: string): SessionWrite | undefined {
  if (!WRITES.has(method)) return undefined;
  const inSession = /^(?:\/opencode2\/api|\/opencode)?\/(.*)$/s.exec(path)?.[1];
  const [root, sessionId, action, ...more] = (inSession ?? "").split("/").map(decodeLeniently);
  if (root !== "session" || !sessionId) return undefined;
  return { sessionId, kind: kindOf(method, action, more.length > 0) };
}

function kindOf(method: string, action: string | undefined, hasMore: boolean): SessionWrite["kind"] {
  if (action === undefined) return "other";
  if (hasMore) return ANSWERS.has(action) ? "answer" : "other";
  if (method !== "POST") return "other";
  if (action === "abort") return "abort";
  return PROMPTS.has(action) ? "prompt" : "other";
}

/** A malformed escape is the engine's to refuse. */
function decodeLeniently(segment: string): string {
  try {
    return decodeURIComponent(segment);
  } catch {
    return segment;
  }
}
