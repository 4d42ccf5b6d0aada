// Clears up after a stop or a deletion. By itself the engine goes on working in a session that it has deleted, and
// keeps the permission requests and questions of a turn that it has stopped.
import { withDeadline } from "@tidewell/base/deadline.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import { ensurePlainObject } from "@tidewell/base/values.ts";
import { resolveOpencodeDirectory } from "../../platform/model/engine-directory.ts";
import { perConfigState } from "../../platform/model/per-config.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import {
  ACTIVITY_PROBE,
  type EngineAddress,
  type EngineCall,
  engineAddress,
  readEngineJson,
} from "../calls/call.ts";
import { hasInstance } from "../calls/instances.ts";
import type { EngineRequestFacts } from "../calls/path.ts";
import { workingSessions } from "../calls/session-state.ts";
import { abortTurn, withdrawStaleRequests } from "../calls/stale-requests.ts";
import { lastPromptSettled, noteStop } from "../calls/starting-turns.ts";
import type { EnginePool } from "../process/pool/engine-pool.ts";
import { engineTarget, isHosted } from "./connection.ts";

interface EndingOptions {
  signal?: AbortSignal | undefined;
  /** The time at which the request came. */
  cameAt?: number | undefined;
}

interface Write {
  config: ServerConfig;
  workspace: WorkspaceInfo | undefined;
  pool: EnginePool | null;
  facts: EngineRequestFacts;
}

/** The stops and deletions under way, by session. */
const endings = perConfigState(() => new KeyedChain());

/**
 * Resolves once the session's last turn has ended, and its permission requests and questions are gone. A new turn waits
 * for this, as they would otherwise be taken for its own.
 */
export async function lastTurnEnded(config: ServerConfig, sessionId: string): Promise<void> {
  if (endings(config).isBusy(sessionId))
    await withDeadline(ACTIVITY_PROBE.timeoutMs, () => endings(config).settled(sessionId)).catch(() => {});
  await lastPromptSettled(config, sessionId);
}

/**
 * Sends a request, and clears up if it stops or deletes a session. A failure of the clearing up is ignored, as people
 * must be able to delete a broken conversation.
 */
export async function sendWithTurnEnding(
  { config, workspace, pool, facts }: Write,
  send: () => Promise<Response>,
  { signal, cameAt }: EndingOptions = {},
): Promise<Response> {
  const { method, sessionId, rest } = facts;
  const deletes = method === "DELETE" && rest.length === 0;
  const stops = method === "POST" && rest.join("/") === "abort";
  if (!sessionId || !(deletes || stops) || !workspace || isHosted(workspace)) return send();

  noteStop(config, sessionId, cameAt);
  const directory = resolveOpencodeDirectory(workspace);
  const engines = pool
    ? pool.connections().map((connection) => engineAddress(connection, directory))
    : [engineTarget(config, workspace)].filter((target) => target !== null);
  const asked = engines.filter(({ baseUrl }) => hasInstance(baseUrl, directory));
  const call = { ...ACTIVITY_PROBE, signal };
  const end = async () => {
    if (deletes)
      await Promise.allSettled(asked.map((engine) => stopWithDescendants(engine, sessionId, call)));
    return send();
  };
  const ending = end();
  const clearUp = async () => {
    await ending;
    await Promise.allSettled(asked.map((engine) => withdrawStaleRequests(config, engine, signal)));
  };
  // Only a deletion waits until all is cleared up. A stop is answered at once, and doesn't wait for earlier ones, which
  // may hang.
  const cleared = clearUp();
  endings(config)
    .run(sessionId, () => cleared)
    .catch(() => {});
  if (deletes) await cleared;
  return ending;
}

/** The engine deletes a session's descendants with it, and a turn may be running in one of them. */
async function stopWithDescendants(
  engine: EngineAddress,
  sessionId: string,
  call: EngineCall,
): Promise<void> {
  const stopping = (await workingSessions(engine, call)).map(async (id) => {
    if (await isOrDescendsFrom(engine, id, sessionId, call)) await abortTurn(engine, id, call);
  });
  await Promise.allSettled(stopping);
}

async function isOrDescendsFrom(engine: EngineAddress, id: string, ancestor: string, call: EngineCall) {
  const seen = new Set<string>();
  for (let next: unknown = id; typeof next === "string" && !seen.has(next); ) {
    if (next === ancestor) return true;
    seen.add(next);
    next = ensurePlainObject(
      await readEngineJson(engine, `/session/${encodeURIComponent(next)}`, call),
    ).parentID;
  }
  return false;
}
