// Reads from a request's method and path what it asks of an engine. Access depends on it, so a request is read once and
// the outcome handed on: a client's request where it enters a mount, a call of the server itself where it is made.

import { posix } from "node:path";
import { ApiError } from "@tidewell/base/errors.ts";
import { withoutTrailingSlashes } from "@tidewell/base/values.ts";
import { type RequestedTurn, requestedTurn } from "./turn-routes.ts";

export interface EngineRequestFacts {
  /** In capitals. */
  method: string;
  /** Whether the method only reads. */
  isRead: boolean;
  /** The path as received, with the engine's mount if it came through one. */
  path: string;
  /** The engine's own path without closing slashes, with its escapes as received. */
  text: string;
  /**
   * `text` as the most lenient engine reads it. All spellings that reach the same route give the same value, so access
   * is decided by this one.
   */
  plain: string;
  /** Whether the path lies below "/api". */
  isApi: boolean;
  /** Whether the path lies below "/api/experimental". The names of routes mean the same there as elsewhere. */
  isExperimental: boolean;
  sessionId: string | undefined;
  /** What follows the session's id; without a session, all that follows "/" or "/api". */
  rest: readonly string[];
  /** True if different engines could find different session ids in the path. */
  isAmbiguous: boolean;
  /** The turn that the request begins. */
  turn: RequestedTurn | undefined;
}

const MOUNT = /^\/opencode(?:2(?=\/|$))?/;

/** Names that are followed by an id. Only in ids does the letter case count. */
const BEFORE_ID = new Set([
  "session",
  "message",
  "permission",
  "question",
  "form",
  "auth",
  "provider",
  "mcp",
]);

/** `path` begins with the engine's mount or with the engine's own path, and has no query. */
export function readEngineRequest(receivedMethod: string, path: string): EngineRequestFacts {
  const method = receivedMethod.toUpperCase();
  const isRead = method === "GET" || method === "HEAD";
  const text = withoutTrailingSlashes(path.trim().replace(MOUNT, "")) || "/";
  const plain = plainPath(text);
  const isApi = /^\/api(?:\/|$)/.test(plain);
  const isExperimental = /^\/api\/experimental(?:\/|$)/.test(plain);
  const names = plain.split("/").slice(1 + Number(isApi) + Number(isExperimental));
  const id = names[0] === "session" ? names[1] || undefined : undefined;
  const literalId = plain === text ? id : literalSessionId(text);
  const isAmbiguous = literalId !== undefined && literalId !== id;
  // "/session/status" is the list of what runs, not a session.
  const sessionId = id === "status" ? undefined : id;
  const rest = sessionId === undefined ? names : names.slice(2);
  const turn = requestedTurn(method, sessionId, rest);
  return { method, isRead, path, text, plain, isApi, isExperimental, sessionId, rest, isAmbiguous, turn };
}

export function makesSession({ method, rest }: EngineRequestFacts): boolean {
  return method === "POST" && rest.length === 1 && rest[0] === "session";
}

/** The engine reads ";" as "?": what follows would be parameters that nobody has seen, and swallow the folder's. */
export function assertOnlyPath(proxyPath: string): void {
  if (proxyPath.includes(";")) throw new ApiError(400, "invalid_path", "Invalid URL path");
}

/** The path as the engine knows it, to be sent as received. */
export function withoutMount(proxyPath: string): string {
  const path = proxyPath.replace(MOUNT, "");
  return path.startsWith("/") ? path : `/${path}`;
}

/** The engine decodes a path, skips repeated slashes and finds its routes in any letter case. */
function plainPath(text: string): string {
  const path = text.includes("%") || text.includes("//") ? posix.normalize(decoded(text)) : text;
  let isId = false;
  const names = (withoutTrailingSlashes(path) || "/").split("/").map((segment) => {
    const name = isId ? segment : segment.toLowerCase();
    isId = !isId && BEFORE_ID.has(name);
    return name;
  });
  return names.join("/");
}

/** Returns the session's id as read by an engine that splits the path first, and decodes the id afterwards. */
function literalSessionId(text: string): string | undefined {
  const id = /^\/+(?:api\/+(?:experimental\/+)?)?session\/+([^/]+)/i.exec(text)?.[1];
  return id && decoded(id);
}

/** Malformed escapes stay as they are. */
function decoded(text: string): string {
  return text.replace(/(?:%[0-9a-f]{2})+/gi, (escapes) => {
    try {
      return decodeURIComponent(escapes);
    } catch {
      return escapes;
    }
  });
}
