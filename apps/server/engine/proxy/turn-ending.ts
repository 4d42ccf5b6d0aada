// What is left of a turn goes with its stop or deletion. By itself the engine goes on working in a session that it has
// deleted, and keeps the requests of one that it has stopped.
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
import { readEnginePath } from "../calls/path.ts";
import { abortTurn, withdrawStaleRequests, workingSessions } from "../calls/stale-requests.ts";
import { lastPromptSettled, noteStop } from "../calls/starting-turns.ts";
import type { EnginePool } from "../process/pool/engine-pool.ts";
import { engineTarget, isHosted } from "./connection.ts";

interface Write {
  config: ServerConfig;
  workspace: WorkspaceInfo | undefined;
  pool: EnginePool | null;
  method: string;
  proxyPath: string;
}

/** The stops and deletions under way, by session. */
const endings = perConfigState(() => new KeyedChain());

/** The next turn waits for this: what the last one has left would pass for its own requests, and stay. */
export async function lastTurnEnded(config: ServerConfig, sessionId: string): Promise<void> {
  if (endings(config).isBusy(sessionId))
    await withDeadline(ACTIVITY_PROBE.timeoutMs, () => endings(config).settled(sessionId)).catch(() => {});
  await lastPromptSettled(config, sessionId);
}

/** What fails around the request does not fail it: a conversation can be deleted also where little else works. */
export async function sendEndingTurns(
  { config, workspace, pool, method, proxyPath }: Write,
  send: () => Promise<Response>,
  signal?: AbortSignal,
): Promise<Response> {
  const { sessionId, rest } = readEnginePath(proxyPath);
  const deletes = method === "DELETE" && rest.length === 0;
  const stops = method === "POST" && rest.join("/") === "abort";
  if (!sessionId || !(deletes || stops) || !workspace || isHosted(workspace)) return send();

  noteStop(config, sessionId);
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
  // At once: a stop that hangs must not hold up the next one. The person need not wait for what is cleared up either.
  const cleared = clearUp();
  endings(config)
    .run(sessionId, () => cleared)
    .catch(() => {});
  if (deletes) await cleared;
  return ending;
}

/** The sessions to which it has given work are deleted with it, and a person may have gone on in one of them. */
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
