// Tells which requests to an engine are not simply passed on.
import { ApiError } from "@tidewell/base/errors.ts";
import type { EngineRequestFacts } from "../calls/path.ts";
import { PENDING_REQUEST_PATHS } from "../calls/pending-requests.ts";

const EVENT_PATHS = new Set(["/event", "/global/event", "/api/event"]);

export function isEngineEventPath({ plain }: EngineRequestFacts): boolean {
  return EVENT_PATHS.has(plain);
}

/** A command below "/api" is passed on as it is. */
export function isSessionCommand({ method, isApi, sessionId, rest }: EngineRequestFacts): boolean {
  return method === "POST" && !isApi && sessionId !== undefined && rest.join("/") === "command";
}

export type EngineAggregateKind = "status" | "pending";

/** Reads whose answer is spread over all live engines. */
export function engineAggregateKind({ plain }: EngineRequestFacts): EngineAggregateKind | undefined {
  if (plain === "/session/status") return "status";
  return PENDING_REQUEST_PATHS.includes(plain) ? "pending" : undefined;
}

/** The session of which a read shows something. Fails if the path can be read as naming one session or another. */
export function proxiedSessionReadId(facts: EngineRequestFacts): string | undefined {
  const { isRead, sessionId, isAmbiguous } = facts;
  if (!isRead) return undefined;
  if (isAmbiguous) throw sessionNotFound();
  return sessionId;
}

/** A foreign session gets the same answer as a missing one. */
export function sessionNotFound(): ApiError {
  return new ApiError(404, "session_not_found", "Session not found");
}
