// The requests to an engine that are not simply passed on.
import { ApiError } from "@tidewell/base/errors.ts";
import { readEnginePath } from "../calls/path.ts";
import { PENDING_REQUEST_PATHS } from "../calls/pending-requests.ts";

const EVENT_PATHS = new Set(["/event", "/global/event", "/api/event"]);

export function isEngineEventPath(proxyPath: string): boolean {
  return EVENT_PATHS.has(readEnginePath(proxyPath).plain);
}

/** The form below "/api" is none. */
export function isSessionCommandProxyRequest(method: string, proxyPath: string): boolean {
  const { isScoped, sessionId, rest } = readEnginePath(proxyPath);
  return method === "POST" && !isScoped && sessionId !== undefined && rest.join("/") === "command";
}

export type EngineAggregateKind = "status" | "pending";

/** Reads whose answer is spread over all live engines. */
export function engineAggregateKind(proxyPath: string): EngineAggregateKind | undefined {
  const { plain } = readEnginePath(proxyPath);
  if (plain === "/session/status") return "status";
  return PENDING_REQUEST_PATHS.includes(plain) ? "pending" : undefined;
}

/** The session that a read would show something of. One that names two, depending on who reads it, finds neither. */
export function proxiedSessionReadId(method: string, proxyPath: string): string | undefined {
  if (!/^(?:GET|HEAD)$/i.test(method)) return undefined;
  const { sessionId, isAmbiguous } = readEnginePath(proxyPath);
  if (isAmbiguous) throw sessionNotFound();
  return sessionId;
}

/** The same for a foreign session and a missing one. */
export function sessionNotFound(): ApiError {
  return new ApiError(404, "session_not_found", "Session not found");
}
