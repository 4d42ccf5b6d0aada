// Which engine process a proxied request goes to.
import {
  connectionFor,
  drainingOf,
  type EngineGeneration,
  notePrompt,
  type PoolState,
  primaryOf,
  servingGeneration,
} from "./state.ts";
import type { EngineRoute } from "./types.ts";

/** Nothing when there is no primary: the caller then uses the workspace's own engine address. */
export function routeRequest(pool: PoolState, method: string, proxyPath: string): EngineRoute | null {
  const primary = primaryOf(pool);
  if (!primary) return null;
  const path = classifyPath(method, proxyPath);
  const target = sessionOwner(pool, primary, method, path) ?? requestOwner(pool, path) ?? primary;
  if (path.prompts && path.sessionId !== undefined) notePrompt(target, path.sessionId);
  const fallback = path.legacyReply
    ? [primary, drainingOf(pool)].find((other) => other !== target)
    : undefined;
  return { target: connectionFor(target), fallback: fallback ? connectionFor(fallback) : null };
}

/** Whether a request begins a turn. */
export function isPrompt(method: string, proxyPath: string): boolean {
  return classifyPath(method, proxyPath).prompts;
}

/** A running turn is never split across engines, but what is stored can be read from any of them. */
function sessionOwner(
  pool: PoolState,
  primary: EngineGeneration,
  method: string,
  { sessionId, prompts }: EnginePath,
): EngineGeneration | undefined {
  if (sessionId === undefined) return undefined;
  const owner = servingGeneration(pool, pool.sessionOwners.get(sessionId));
  if (!owner) return undefined;
  if (prompts && !pool.activeSessions.get(owner.id)?.has(sessionId)) {
    pool.sessionOwners.delete(sessionId);
    return undefined;
  }
  // An engine that is about to close can fail reads.
  return method === "GET" || method === "HEAD" ? primary : owner;
}

function requestOwner(pool: PoolState, { requestId }: EnginePath): EngineGeneration | undefined {
  return requestId === undefined ? undefined : servingGeneration(pool, pool.requestOwners.get(requestId));
}

interface EnginePath {
  sessionId?: string | undefined;
  /** The permission or question that is being answered. */
  requestId?: string | undefined;
  /** The request begins a turn. */
  prompts: boolean;
  /** An answer that does not name its session, so that only the engine can tell whether it is the right one. */
  legacyReply: boolean;
}

const PROMPT_VERBS = new Set(["message", "prompt", "prompt_async", "command", "shell"]);
const REPLY_KINDS = new Set(["permission", "question"]);
const REPLY_VERBS = new Set(["reply", "reject"]);

function classifyPath(method: string, proxyPath: string): EnginePath {
  const parts = normalizeProxyPath(proxyPath).split("/").slice(1).map(decodePart);
  const scoped = parts[0] === "api";
  if (scoped) parts.shift();
  const isReply = (kind = "", id = "", verb = "") =>
    REPLY_KINDS.has(kind) && id !== "" && REPLY_VERBS.has(verb);

  const [kind, id = "", ...rest] = parts;
  if (kind !== "session" || id === "") {
    const legacyReply = !scoped && parts.length === 3 && isReply(...parts);
    return { requestId: legacyReply ? id : undefined, prompts: false, legacyReply };
  }
  return {
    // "/session/status" is the list of what runs, not a session.
    sessionId: id === "status" ? undefined : id,
    requestId: scoped && rest.length === 3 && isReply(...rest) ? rest[1] : undefined,
    prompts: method === "POST" && PROMPT_VERBS.has(rest[0] ?? ""),
    legacyReply: false,
  };
}

function normalizeProxyPath(proxyPath: string): string {
  return (
    proxyPath
      .trim()
      .replace(/^\/opencode/, "")
      .replace(/\/+$/, "") || "/"
  );
}

function decodePart(part: string): string {
  try {
    return decodeURIComponent(part);
  } catch {
    return part;
  }
}
