// The requests that set an engine to work in a session, of either generation.
import { readEnginePath } from "./path.ts";

interface TurnRoute {
  /**
   * After a crash the agent is told to go on: the answer comes before the work is done, so whoever sent the request
   * wouldn't learn that it was cut off.
   */
  isResumed?: boolean;
  /** The second generation gets the session's instructions and skills anew before. */
  isPrepared?: boolean;
}

export interface RequestedTurn extends TurnRoute {
  sessionId: string;
}

/** By what follows the session's id in the path of a POST. */
const TURN_ROUTES = new Map<string, TurnRoute>([
  ["prompt_async", { isResumed: true }],
  ["prompt", { isResumed: true, isPrepared: true }],
  ["command", { isResumed: true, isPrepared: true }],
  ["generate", { isPrepared: true }],
  ["message", {}],
  ["shell", {}],
  ["init", {}],
  ["summarize", {}],
  ["compact", {}],
]);

/** Undefined for a request that begins no turn. */
export function requestedTurn(method: string, proxyPath: string): RequestedTurn | undefined {
  if (method !== "POST") return undefined;
  const { sessionId, rest } = readEnginePath(proxyPath);
  const [name = "", ...more] = rest;
  const route = TURN_ROUTES.get(name);
  if (!route || sessionId === undefined) return undefined;
  // What else is said of a route holds for nothing below it.
  return more.length > 0 ? { sessionId } : { sessionId, ...route };
}

/** The session in which a request begins a turn. */
export function promptedSession(method: string, proxyPath: string): string | undefined {
  return requestedTurn(method, proxyPath)?.sessionId;
}
