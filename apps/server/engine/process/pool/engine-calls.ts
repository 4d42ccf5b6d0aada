// Sends the pool's questions to an engine process, with that process's own credentials.
import { sleep } from "@tidewell/base/deadline.ts";
import { errorMessage } from "@tidewell/base/errors.ts";
import type { RefusedSettings } from "@tidewell/types/refused-settings.ts";
import { resolveOpencodeDirectory } from "../../../platform/model/engine-directory.ts";
import {
  callEngine,
  type EngineAnswer,
  type EngineCall,
  engineAddress,
  RefusedSettingsError,
  servesNothing,
} from "../../calls/call.ts";
import { readListing } from "../../calls/heard-requests.ts";
import { hasInstance } from "../../calls/instances.ts";
import { PENDING_REQUEST_PATHS } from "../../calls/pending-requests.ts";
import { busySessions } from "../../calls/session-state.ts";
import type { ManagedEngineHandle } from "../launcher.ts";
import { observePendingRequests } from "./events.ts";
import { type EngineGeneration, log, type PoolState } from "./state.ts";

const STATUS_TIMEOUT_MS = 5000;
const PENDING_TIMEOUT_MS = 2000;
const ABORT_TIMEOUT_MS = 5000;
const HEALTH_TIMEOUT_MS = 2000;
/**
 * Each failed attempt is followed by a pause of 500 ms. An engine that refuses at once is given up
 * after about 5 s (10 times 500 ms), one that lets every call time out after about 25 s (10 times
 * 2500 ms).
 */
const HEALTH_ATTEMPTS = 10;
const HEALTH_PAUSE_MS = 500;
const MAX_ANSWER_BYTES = 16 * 1024 * 1024;

export interface SessionActivity {
  /** Sessions with a running turn. */
  sessionIds: string[];
  /** False if some folders could not be read. More sessions may run then. */
  complete: boolean;
}

/**
 * Several returns share this one object, so callers must not change its list. Complete without
 * sessions is a firm answer: the drain then lets go of the sessions it knew, which an incomplete
 * answer would keep.
 */
const NOTHING_RUNS: SessionActivity = { sessionIds: [], complete: true };

/** Reads the running sessions. Never throws: if something can't be read, the result is incomplete. */
export async function readSessionActivity(
  pool: PoolState,
  generation: EngineGeneration,
  directories = engineDirectories(pool),
): Promise<SessionActivity> {
  const { handle } = generation;
  if (generation.status === "dead" || !handle.isAlive()) return NOTHING_RUNS;
  // With no folder left to ask, every() is true on the empty list of answers, and the result is
  // complete without sessions.
  const asked = directories.filter((directory) => hasInstance(handle.url, directory));
  const answers = await Promise.all(asked.map((directory) => readStatuses(pool, handle, directory)));
  // The process may have ended during the reads. Its failed answers would then look incomplete and
  // keep sessions that can no longer run.
  if (!handle.isAlive()) return NOTHING_RUNS;
  const complete = answers.every((answer) => answer.complete);
  // Warns only when the state turns from clear to unclear, as the drain asks again and again.
  // Starting from clear, of the answers incomplete, incomplete, complete and incomplete, the first
  // and the fourth are logged.
  const isNews = !complete && !generation.activityUnclear;
  generation.activityUnclear = !complete;
  // Disposal aborts the reads through its signal, so missing answers are expected then.
  if (isNews && !pool.disposal.signal.aborted) {
    log(
      pool,
      "warn",
      "Engine session activity probe incomplete; preserving known active sessions until confirmed idle or the inactivity deadline.",
      { "engine.generation_id": generation.id, "engine.drain.activity_complete": false },
    );
  }
  // If one folder reports a session s1 and another fails, this gives s1 with complete false. The
  // drain then adds s1 to the sessions it knew and removes none for being absent.
  return { sessionIds: [...new Set(answers.flatMap((answer) => answer.sessionIds))], complete };
}

async function readStatuses(
  pool: PoolState,
  handle: ManagedEngineHandle,
  directory: string | null,
): Promise<SessionActivity> {
  const statuses = await readJson(pool, handle, "/session/status", directory, STATUS_TIMEOUT_MS);
  // A refused folder counts as read with nothing running. As incomplete, it would keep the drain
  // from ending as idle while the process lives.
  if (servesNothing(statuses)) return NOTHING_RUNS;
  const sessionIds = busySessions(statuses);
  return { sessionIds: sessionIds ?? [], complete: sessionIds !== undefined };
}

/** Returns the settings for which an engine refuses a folder, or undefined if it doesn't refuse it. */
export async function readRefusedSettings(
  pool: PoolState,
  { handle }: EngineGeneration,
  directory: string,
): Promise<RefusedSettings | undefined> {
  // The call is made for its refusal alone. A timeout also gives undefined, so that result doesn't
  // prove that the engine accepts the folder.
  const answer = await readJson(pool, handle, "/session/status", directory, STATUS_TIMEOUT_MS);
  return answer instanceof RefusedSettingsError ? answer.refused : undefined;
}

/**
 * Reads the permission and question requests that wait on an engine, and notes the engine as their owner. Never throws.
 */
export async function readPendingRequests(pool: PoolState, generation: EngineGeneration): Promise<string[]> {
  if (generation.status === "dead" || !generation.handle.isAlive()) return [];
  const asked = engineDirectories(pool).filter((directory) => hasInstance(generation.handle.url, directory));
  const reads = asked.flatMap((directory) =>
    PENDING_REQUEST_PATHS.map(async (path) => {
      const payload = await readJson(pool, generation.handle, path, directory, PENDING_TIMEOUT_MS);
      return observePendingRequests(pool, generation.id, payload);
    }),
  );
  return [...new Set((await Promise.all(reads)).flat())];
}

export async function abortSession(
  pool: PoolState,
  generation: EngineGeneration,
  sessionId: string,
): Promise<void> {
  const attributes = {
    "abort.source": "engine_pool.drain_timeout",
    "abort.initiator": "system",
    "session.id": sessionId,
    "engine.generation_id": generation.id,
  };
  log(pool, "info", "Aborting OpenCode session from engine pool.", {
    ...attributes,
    "abort.reason": "draining engine saw no session activity for the grace period",
  });
  try {
    const path = `/session/${encodeURIComponent(sessionId)}/abort`;
    // The null replaces the disposal signal that ask sets by default, so an abort already begun
    // isn't cut off when the pool is disposed. The timeout of 5 s still applies.
    await ask(pool, generation.handle, path, { method: "POST", timeoutMs: ABORT_TIMEOUT_MS, signal: null });
    log(pool, "info", "OpenCode session abort from engine pool completed.", attributes);
  } catch (error) {
    log(pool, "error", "OpenCode session abort from engine pool failed.", {
      ...attributes,
      "error.message": errorMessage(error),
    });
    throw error;
  }
}

export async function waitForHealthy(pool: PoolState, handle: ManagedEngineHandle): Promise<void> {
  if (pool.hooks.waitForHealthy) {
    await pool.hooks.waitForHealthy(handle);
    return;
  }
  const { signal } = pool.disposal;
  for (let attempt = 0; attempt < HEALTH_ATTEMPTS; attempt += 1) {
    if (await isHealthy(pool, handle)) return;
    await sleep(HEALTH_PAUSE_MS, signal);
    // isHealthy turns an aborted call into false like any failure, so this check ends the loop at
    // disposal. It throws the signal's reason, the pool's PoolDisposedError, and not the error
    // below.
    signal.throwIfAborted();
  }
  throw new Error("Standby OpenCode engine did not report healthy");
}

export async function isHealthy(
  pool: PoolState,
  handle: ManagedEngineHandle,
  timeoutMs = HEALTH_TIMEOUT_MS,
): Promise<boolean> {
  try {
    return (await ask(pool, handle, "/global/health", { timeoutMs })).ok;
  } catch {
    return false;
  }
}

/** Returns the folders of the local workspaces. Without any, null asks for the engine's default folder. */
function engineDirectories(pool: PoolState): (string | null)[] {
  // Two local workspaces in /a and a remote one give just /a, so no folder is asked twice. Remote
  // ones alone give [null], as do local ones without a resolved folder.
  const directories = pool.config.workspaces
    .filter(({ workspaceType }) => workspaceType !== "remote")
    .map(resolveOpencodeDirectory)
    .filter((directory) => directory !== null);
  return directories.length > 0 ? [...new Set(directories)] : [null];
}

/** Reads JSON. If the engine refuses the folder's settings, returns that error; for all other failures, undefined. */
async function readJson(
  { config, hooks, disposal }: PoolState,
  handle: ManagedEngineHandle,
  path: string,
  directory: string | null,
  timeoutMs: number,
): Promise<unknown> {
  const { signal } = disposal;
  const call = { timeoutMs, signal, fetch: hooks.fetch, maxBytes: MAX_ANSWER_BYTES };
  // The refusal comes back as a value, so that callers can tell a folder that serves nothing from
  // one that could not be read. Timeouts and the abort at disposal both end as undefined.
  return readListing(config, addressOf(handle, directory), path, call).catch((error: unknown) =>
    servesNothing(error) ? error : undefined,
  );
}

function ask(
  { hooks, disposal }: PoolState,
  handle: ManagedEngineHandle,
  path: string,
  call: EngineCall,
): Promise<EngineAnswer> {
  return callEngine(addressOf(handle), path, { signal: disposal.signal, fetch: hooks.fetch, ...call });
}

export function addressOf({ url, username, password }: ManagedEngineHandle, directory: string | null = null) {
  return engineAddress({ baseUrl: url, username, password }, directory);
}
