// What a path below an engine mount asks for.
import { posix } from "node:path";
import { ApiError } from "../../platform/base/errors.ts";

const MOUNT = "/opencode";
const EVENT_PATHS = new Set(["/event", "/global/event", "/api/event"]);
const PENDING_PATHS = new Set([
  "/permission",
  "/question",
  "/api/permission/request",
  "/api/question/request",
]);
const SESSION_COMMAND = /^\/session\/[^/]+\/command$/;
const SESSION_READ = /^\/(?:api\/)?session\/([^/]+)(?:\/|$)/;

/** For telling requests apart; what is forwarded is the path as received. */
export function normalizeOpencodeProxyPath(proxyPath: string): string {
  const path = proxyPath.trim();
  return (path.startsWith(MOUNT) ? path.slice(MOUNT.length) : path).replace(/\/+$/, "") || "/";
}

/** The engine's own path, as received. */
export function enginePath(proxyPath: string): string {
  const path = proxyPath.startsWith(MOUNT) ? proxyPath.slice(MOUNT.length) : proxyPath;
  return path.startsWith("/") ? path : `/${path}`;
}

export function isEngineEventPath(proxyPath: string): boolean {
  return EVENT_PATHS.has(normalizeOpencodeProxyPath(proxyPath));
}

export function isSessionCommandProxyRequest(method: string, proxyPath: string): boolean {
  return method === "POST" && SESSION_COMMAND.test(normalizeOpencodeProxyPath(proxyPath));
}

export type EngineAggregateKind = "status" | "pending";

/** Reads whose answer is spread over all live engines. */
export function engineAggregateKind(proxyPath: string): EngineAggregateKind | undefined {
  const path = normalizeOpencodeProxyPath(proxyPath);
  if (path === "/session/status") return "status";
  return PENDING_PATHS.has(path) ? "pending" : undefined;
}

/** The session that a read would show something of. One that names two, depending on who reads it, finds neither. */
export function proxiedSessionReadId(method: string, proxyPath: string): string | undefined {
  if (!/^(?:GET|HEAD)$/i.test(method)) return undefined;
  const path = normalizeOpencodeProxyPath(proxyPath);
  const decoded = decodedPath(path);
  const id = SESSION_READ.exec(decoded)?.[1];
  const literal = decoded === path ? undefined : SESSION_READ.exec(path)?.[1];
  if (literal !== undefined && decodedEscapes(literal) !== id) throw sessionNotFound();
  return id === "status" ? undefined : id;
}

/** The engine's path as the most lenient engine could read it. */
export function readPath(proxyPath: string): string {
  return decodedPath(normalizeOpencodeProxyPath(proxyPath));
}

/** The same for a foreign session and a missing one. */
export function sessionNotFound(): ApiError {
  return new ApiError(404, "session_not_found", "Session not found");
}

/**
 * The path as the most lenient engine could read it, escapes and repeated slashes resolved: neither may hide a
 * session from the proof of its ownership. Malformed escapes stay as they are.
 */
function decodedPath(path: string): string {
  if (!path.includes("%") && !path.includes("//")) return path;
  return posix.normalize(decodedEscapes(path));
}

function decodedEscapes(text: string): string {
  return text.replace(/(?:%[0-9a-f]{2})+/gi, (escapes) => {
    try {
      return decodeURIComponent(escapes);
    } catch {
      return escapes;
    }
  });
}
