// Starts engine processes of the pool, promotes them to primary, and closes them.
import { randomUUID } from "node:crypto";
import { askFolder } from "@tidewell/base/answering-folder.ts";
import { MAX_TIMER_MS, withDeadline } from "@tidewell/base/deadline.ts";
import { errorMessage } from "@tidewell/base/errors.ts";
import type { WorkspaceInfo } from "../../../platform/model/types.ts";
import { runtimeStorageDir } from "../../../platform/store/runtime-db.ts";
import { forgetInstances } from "../../calls/instances.ts";
import { EngineRecord } from "../engine-record.ts";
import type { ManagedEngineHandle } from "../launcher.ts";
import { startRecordedEngine } from "../recorded-start.ts";
import {
  buildEngineAuthProbeHeader,
  type EngineRole,
  removeEngineInstance,
  updateEngineInstanceRole,
} from "../registry.ts";
import { startOnWorkingSettings } from "../working-settings.ts";
import { waitForHealthy } from "./engine-calls.ts";
import { tellEventLeases } from "./events.ts";
import { computeProcessFingerprint } from "./fingerprint.ts";
import { promptedSince, requestsAnswered } from "./requests.ts";
import {
  connectionFor,
  type EngineGeneration,
  forgetOwnership,
  log,
  newGeneration,
  type PoolState,
  primaryOf,
  setActiveSessions,
} from "./state.ts";
import { standbyPrepareTimeoutMs } from "./tunables.ts";

/** Starts an engine that doesn't serve requests yet. */
export async function startGeneration(pool: PoolState, fingerprint: string): Promise<EngineGeneration> {
  // Wait for engines that are being closed, as each takes much memory.
  await Promise.all(pool.generations.map(({ closing }) => closing));
  const id = randomUUID();
  const settings = { files: pool.template.globalFiles, isNeeded: primaryOf(pool) === undefined };
  const started = await startOnWorkingSettings(pool.config, settings, async () => {
    const processFingerprint = await computeProcessFingerprint(pool.template);
    pool.disposal.signal.throwIfAborted();
    return { processFingerprint, ...(await spawnEngine(pool, id)) };
  });
  const generation = newGeneration({
    id,
    ...started,
    status: "starting",
    fingerprint,
    trustedIdentity: null,
  });
  pool.generations.push(generation);
  return generation;
}

async function spawnEngine(
  { config, hooks, template, disposal }: PoolState,
  generationId: string,
): Promise<{ handle: ManagedEngineHandle; registryId: string | null }> {
  const record = { role: "starting" as const, serverRunId: () => generationId, bin: template.bin };
  if (!hooks.spawn) {
    const options = {
      bin: template.bin,
      // Start elsewhere if the folder is gone or its drive hangs. An engine serves all workspaces from any folder.
      cwd: (await askFolder(template.cwd)).realPath === undefined ? runtimeStorageDir(config) : template.cwd,
      env: { ...template.env, OPENCODE_CONFIG: template.runtimeConfigPath },
      variables: template.variables,
      excludedPorts: template.reservedPorts(),
      timeoutMs: template.spawnTimeoutMs || undefined,
      signal: disposal.signal,
    };
    return startRecordedEngine(config, options, record);
  }
  const handle = await hooks.spawn(template);
  const { pid, url, username, password } = handle;
  if (pid === null) return { handle, registryId: null };
  const recorded = new EngineRecord(config, record);
  recorded.expect(url, buildEngineAuthProbeHeader(username, password));
  recorded.started(pid);
  return { handle, registryId: recorded.id };
}

/** Waits until a started engine answers. Rejects at once when the engine exits or the pool is disposed. */
export async function healthyOrDisposed(pool: PoolState, { handle }: EngineGeneration): Promise<void> {
  const healthy = () => {
    const exited = handle.exited.then(() => {
      throw new Error("The new OpenCode engine exited before it served");
    });
    return Promise.race([waitForHealthy(pool, handle), exited]);
  };
  await withDeadline(MAX_TIMER_MS, healthy, { signal: pool.disposal.signal });
}

/** Gives an engine the credentials it needs, within a limit. */
export async function prepareGeneration(
  pool: PoolState,
  generation: EngineGeneration,
  workspace: WorkspaceInfo,
): Promise<void> {
  const { config, hooks, disposal } = pool;
  const { generationId, baseUrl, username, password } = connectionFor(generation);
  const limitMs = standbyPrepareTimeoutMs();
  await withDeadline(
    limitMs,
    async () => hooks.prepareStandby?.(config, { workspace, generationId, baseUrl, username, password }),
    {
      signal: disposal.signal,
      onTimeout: () => new Error(`Engine standby preparation did not complete within ${limitMs}ms`),
    },
  );
}

export interface Demotion {
  previous: EngineGeneration;
  /** Sessions that still run on the previous engine, and stay there until they end. */
  sessionIds: string[];
  /** The time when the previous engine was asked for its running sessions. */
  since: number;
  requestIds: string[];
}

/**
 * Makes an engine the primary. Requests read the addresses and owners at any moment, so this function never waits:
 * requests see the state before or after the change, never one in between.
 */
export function promote(pool: PoolState, next: EngineGeneration, demotion?: Demotion): void {
  // Don't promote once the pool is disposed. The code that disposes of it closes this engine, too.
  pool.disposal.signal.throwIfAborted();
  next.status = "primary";
  if (demotion) {
    const { previous, sessionIds, since, requestIds } = demotion;
    previous.status = "draining";
    setActiveSessions(pool, previous, [...sessionIds, ...promptedSince(previous, since)]);
    for (const id of requestIds) pool.requestOwners.set(id, previous.id);
    clearTrust(pool, previous);
    recordRole(pool, previous, "draining");
  }
  announce(pool, next);
  recordRole(pool, next, "primary");
  tellEventLeases(pool);
}

/** Tells the rest of the server which engine serves now. */
export function announce(pool: PoolState, primary: EngineGeneration): void {
  const { config } = pool;
  const { url, username, password } = primary.handle;
  Object.assign(config, { opencodeBaseUrl: url, opencodeUsername: username, opencodePassword: password });
  trust(pool, primary);
  void primary.handle.exited.then(() => {
    if (!primary.closing) pool.hooks.onLost?.();
  });
}

function trust({ config, hooks }: PoolState, generation: EngineGeneration): void {
  const { handle } = generation;
  const identity = generation.trustedIdentity ?? `${handle.pid ?? "unknown"}:${randomUUID()}`;
  generation.trustedIdentity = identity;
  ignoreFailure(() =>
    hooks.registerTrusted(config, { baseUrl: handle.url, identity, isAlive: () => handle.isAlive() }),
  );
}

export function clearTrust({ config, hooks }: PoolState, generation: EngineGeneration): void {
  const identity = generation.trustedIdentity;
  generation.trustedIdentity = null;
  if (identity) ignoreFailure(() => hooks.clearTrusted(config, identity));
}

function recordRole(pool: PoolState, { registryId }: EngineGeneration, role: EngineRole): void {
  if (registryId) updateEngineInstanceRole(pool.config, registryId, role).catch(() => {});
}

/** How long a retiring engine may take to answer its last requests. */
const LAST_ANSWERS_MS = 30_000;

/**
 * Closes an engine, and forgets it. Returns the failure if the engine would not end: its record then stays, so that the
 * next start of a server finds it. Further calls share the first one's result.
 */
export function closeGeneration(
  pool: PoolState,
  generation: EngineGeneration,
  { afterAnswers = false } = {},
): Promise<Error | undefined> {
  generation.closing ??= (async () => {
    generation.status = "dead";
    generation.drainDeadline = null;
    forgetOwnership(pool, generation);
    clearTrust(pool, generation);
    if (afterAnswers) await lastAnswers(pool, generation);
    const failure = await closeEngine(generation.handle);
    forgetInstances(generation.handle.url);
    if (!failure && generation.registryId) {
      await removeEngineInstance(pool.config, generation.registryId).catch(() => {});
    }
    pool.generations.splice(pool.generations.indexOf(generation), 1);
    return failure;
  })();
  return generation.closing;
}

async function lastAnswers({ disposal }: PoolState, generation: EngineGeneration): Promise<void> {
  if (generation.requests.size === 0) return;
  const over = Promise.race([requestsAnswered(generation), generation.handle.exited]);
  await withDeadline(LAST_ANSWERS_MS, () => over, { signal: disposal.signal }).catch(() => {});
}

/** Closes a process. Returns the failure, unless the process has exited in spite of it. */
export async function closeEngine(handle: ManagedEngineHandle): Promise<Error | undefined> {
  const failure = await handle.close().then(
    () => new Error("Managed OpenCode process remained alive after close"),
    (error: unknown) => (error instanceof Error ? error : new Error(errorMessage(error))),
  );
  return handle.isAlive() ? failure : undefined;
}

/**
 * Gives a new engine the MCP entries that its files don't contain. Runs in the background, so failures are only logged.
 */
export async function refreshDetached(pool: PoolState, workspace: WorkspaceInfo): Promise<void> {
  try {
    await pool.hooks.postRefreshSync(pool.config, workspace);
  } catch (error) {
    log(pool, "error", "Engine post-refresh MCP sync failed.", {
      "workspace.id": workspace.id,
      "engine.post_refresh.failure": errorMessage(error),
    });
  }
}

function ignoreFailure(work: () => void): void {
  try {
    work();
  } catch {
    // Go on, as an engine can serve without being registered as trusted.
  }
}
