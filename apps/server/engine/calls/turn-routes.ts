// The requests that set an engine to work in a session, of either generation.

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

/** Undefined for a request that begins no turn. `rest` follows the session's id in the path. */
export function requestedTurn(
  method: string,
  sessionId: string | undefined,
  rest: readonly string[],
): RequestedTurn | undefined {
  const route = method === "POST" && TURN_ROUTES.get(rest[0] ?? "");
  if (!route || sessionId === undefined) return undefined;
  // What else is said of a route holds for nothing below it.
  return rest.length > 1 ? { sessionId } : { sessionId, ...route };
}
