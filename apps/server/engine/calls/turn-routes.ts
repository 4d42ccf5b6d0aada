// The requests that set an engine to work in a session, of either generation.

interface TurnRoute {
  /**
   * True if the agent is told to go on after a crash. Such a request is answered before the work is done, so its sender
   * wouldn't learn that the work was cut off.
   */
  isResumed?: boolean;
  /** True if the second generation must get the current instructions and skills before the turn. */
  isPrepared?: boolean;
}

export interface RequestedTurn extends TurnRoute {
  sessionId: string;
}

/** The routes, by the part of the path that follows the session's id. All of them are POST requests. */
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

/** Returns undefined for a request that begins no turn. `rest` follows the session's id in the path. */
export function requestedTurn(
  method: string,
  sessionId: string | undefined,
  rest: readonly string[],
): RequestedTurn | undefined {
  const route = method === "POST" && TURN_ROUTES.get(rest[0] ?? "");
  if (!route || sessionId === undefined) return undefined;
  // The members of a route don't hold for the paths below it.
  return rest.length > 1 ? { sessionId } : { sessionId, ...route };
}
