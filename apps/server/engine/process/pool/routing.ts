// Chooses the engine process for a proxied request.
import type { EngineRequestFacts } from "../../calls/path.ts";
import { readSessionActivity } from "./engine-calls.ts";
import { promptedSince } from "./requests.ts";
import {
  connectionFor,
  type EngineGeneration,
  type PoolState,
  primaryOf,
  servingGeneration,
  servingOf,
} from "./state.ts";
import type { EngineRoute } from "./types.ts";

/** Chooses the engine. Returns null without a primary: the caller then uses the workspace's own engine address. */
export function routeRequest(pool: PoolState, facts: EngineRequestFacts): EngineRoute | null {
  const primary = primaryOf(pool);
  if (!primary) return null;
  const requestId = repliedRequest(facts.rest);
  const target = sessionOwner(pool, primary, facts) ?? requestOwner(pool, requestId) ?? primary;
  // Without a session, only the engine can tell whether the request waits there.
  const isUncertain = requestId !== undefined && facts.sessionId === undefined;
  const others = isUncertain ? servingOf(pool).filter((other) => other !== target) : [];
  return { target: connectionFor(target), fallbacks: others.map(connectionFor) };
}

/**
 * Releases a session whose turn has ended on the old engine, so that its next turn begins on the new one. If the old
 * engine gives no clear answer, the session stays there.
 */
export async function letGoOfEndedTurn(pool: PoolState, sessionId: string): Promise<void> {
  const owner = servingGeneration(pool, pool.sessionOwners.get(sessionId));
  if (owner?.status !== "draining") return;
  const since = Date.now();
  if (promptedSince(owner, since).includes(sessionId)) return;
  const { sessionIds, complete } = await readSessionActivity(pool, owner);
  const runs = !complete || sessionIds.includes(sessionId) || promptedSince(owner, since).includes(sessionId);
  if (!runs) pool.activeSessions.get(owner.id)?.delete(sessionId);
}

/**
 * Finds the engine that a session's request must go to. A running turn is never split across engines, but stored
 * messages can be read from any of them.
 */
function sessionOwner(
  pool: PoolState,
  primary: EngineGeneration,
  { sessionId, turn, isRead }: EngineRequestFacts,
): EngineGeneration | undefined {
  if (sessionId === undefined) return undefined;
  const owner = servingGeneration(pool, pool.sessionOwners.get(sessionId));
  if (!owner) return undefined;
  if (turn && !pool.activeSessions.get(owner.id)?.has(sessionId)) {
    pool.sessionOwners.delete(sessionId);
    return undefined;
  }
  // Read from the primary, as an engine that is about to close can fail reads.
  return isRead ? primary : owner;
}

function requestOwner(pool: PoolState, requestId: string | undefined): EngineGeneration | undefined {
  return requestId === undefined ? undefined : servingGeneration(pool, pool.requestOwners.get(requestId));
}

/** The permission or question that is being answered. */
function repliedRequest([kind = "", id, verb = "", ...more]: readonly string[]): string | undefined {
  const isReply = /^(?:permission|question)$/.test(kind) && /^(?:reply|reject)$/.test(verb);
  return isReply && more.length === 0 ? id || undefined : undefined;
}
