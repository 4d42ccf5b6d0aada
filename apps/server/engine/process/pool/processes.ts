// The life of one engine process in the pool: started, promoted to primary, closed.
import { randomUUID } from "node:crypto";
import { MAX_TIMER_MS, withDeadline } from "../../../platform/base/deadline.ts";
import { errorMessage } from "../../../platform/base/errors.ts";
import type { WorkspaceInfo } from "../../../platform/model/types.ts";
import { createManagedOpencodeServer, type ManagedEngineHandle } from "../launcher.ts";
import {
  buildEngineAuthProbeHeader,
  type EngineRole,
  registerEngineInstance,
  removeEngineInstance,
  updateEngineInstanceRole,
} from "../registry.ts";
import { waitForHealthy } from "./engine-calls.ts";
import { endEventLeases } from "./events.ts";
import {
  connectionFor,
  currentRecord,
  type EngineGeneration,
  forgetOwnership,
  log,
  newGeneration,
  type PoolState,
  setActiveSessions,
} from "./state.ts";
import { standbyPrepareTimeoutMs } from "./tunables.ts";

/** Starts an engine that serves nobody yet. */
export async function startGeneration(pool: PoolState, fingerprint: string): Promise<EngineGeneration> {
  // Never more than two processes: one that is being closed still counts.
  await Promise.all(pool.generations.map(({ closing }) => closing));
  pool.disposal.signal.throwIfAborted();
  const handle = await spawnEngine(pool);
  const generation = newGeneration({
    handle,
    status: "starting",
    fingerprint,
    registryId: handle.pid ? randomUUID() : null,
    trustedIdentity: null,
  });
  pool.generations.push(generation);
  await recordStart(pool, generation);
  return generation;
}

function spawnEngine({ hooks, template, disposal }: PoolState): Promise<ManagedEngineHandle> {
  if (hooks.spawn) return hooks.spawn(template);
  return createManagedOpencodeServer({
    bin: template.bin,
    cwd: template.cwd,
    env: { ...template.env, OPENCODE_CONFIG: template.runtimeConfigPath },
    excludedPorts: template.reservedPorts(),
    timeoutMs: template.spawnTimeoutMs || undefined,
    signal: disposal.signal,
  });
}

/** Recorded before anything else, so that no engine outlives a crash of this server unknown. */
async function recordStart(pool: PoolState, generation: EngineGeneration): Promise<void> {
  const { handle, registryId } = generation;
  if (!registryId || !handle.pid) return;
  const record = {
    id: registryId,
    pid: handle.pid,
    port: portOf(handle.url) ?? 0,
    url: handle.url,
    startedAt: generation.spawnedAt,
    role: "starting" as const,
    serverRunId: generation.id,
    ownerPid: process.pid,
    authProbe: buildEngineAuthProbeHeader(handle.username, handle.password),
    bin: pool.template.bin?.trim() || "opencode",
  };
  await registerEngineInstance(pool.config, record).catch(() => {});
}

/** Waits until a started engine answers; fails at once when the pool is disposed meanwhile. */
export async function healthyOrDisposed(pool: PoolState, { handle }: EngineGeneration): Promise<void> {
  await withDeadline(MAX_TIMER_MS, () => waitForHealthy(pool, handle), { signal: pool.disposal.signal });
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
  /** What still runs on it, and so stays there until it ends. */
  sessionIds: string[];
  requestIds: string[];
}

/**
 * Makes an engine the primary. Requests read the addresses and owners at any moment, so all of this happens
 * without a single wait: they see the state before or after it, never one in between.
 */
export function promote(pool: PoolState, next: EngineGeneration, demotion?: Demotion): void {
  // Whoever disposes of the pool closes the engine as well.
  pool.disposal.signal.throwIfAborted();
  next.status = "primary";
  if (demotion) {
    const { previous, sessionIds, requestIds } = demotion;
    previous.status = "draining";
    setActiveSessions(pool, previous, sessionIds);
    for (const id of requestIds) pool.requestOwners.set(id, previous.id);
  }
  pointConfigAt(pool, next);
  if (demotion) {
    clearTrust(pool, demotion.previous);
    recordRole(pool, demotion.previous, "draining");
  }
  trust(pool, next);
  recordRole(pool, next, "primary");
  endEventLeases(pool);
}

function pointConfigAt({ config }: PoolState, { handle }: EngineGeneration): void {
  config.opencodeBaseUrl = handle.url;
  config.opencodeUsername = handle.username;
  config.opencodePassword = handle.password;
  for (const workspace of config.workspaces) {
    if (workspace.workspaceType === "remote") continue;
    workspace.baseUrl = handle.url;
    workspace.opencodeUsername = handle.username;
    workspace.opencodePassword = handle.password;
    if (!workspace.directory?.trim()) workspace.directory = workspace.path;
  }
}

function trust({ config, hooks }: PoolState, generation: EngineGeneration): void {
  const { handle } = generation;
  const identity = `${handle.pid ?? "unknown"}:${randomUUID()}`;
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

/**
 * Ends an engine and everything that names it. Answers the failure of an engine that would not end: its
 * record stays, so that the next start of a server finds it. Every call shares the first one's outcome.
 */
export function closeGeneration(pool: PoolState, generation: EngineGeneration): Promise<Error | undefined> {
  generation.closing ??= (async () => {
    generation.status = "dead";
    generation.drainDeadline = null;
    forgetOwnership(pool, generation);
    clearTrust(pool, generation);
    const failure = await closeEngine(generation.handle);
    if (!failure && generation.registryId) {
      await removeEngineInstance(pool.config, generation.registryId).catch(() => {});
    }
    pool.generations.splice(pool.generations.indexOf(generation), 1);
    return failure;
  })();
  return generation.closing;
}

/** A process that has exited counts as closed, whatever its close answered. */
export async function closeEngine(handle: ManagedEngineHandle): Promise<Error | undefined> {
  const failure = await handle.close().then(
    () => new Error("Managed OpenCode process remained alive after close"),
    (error: unknown) => (error instanceof Error ? error : new Error(errorMessage(error))),
  );
  return handle.isAlive() ? failure : undefined;
}

/** After a change of engines: a fresh one knows only what the files say. Nobody waits for it. */
export async function refreshDetached(pool: PoolState, workspace: WorkspaceInfo): Promise<void> {
  try {
    await pool.hooks.postRefreshSync(pool.config, currentRecord(pool, workspace));
  } catch (error) {
    log(pool, "error", "Engine post-refresh MCP sync failed.", {
      "workspace.id": workspace.id,
      "engine.post_refresh.failure": errorMessage(error),
    });
  }
}

export function portOf(url: string): number | null {
  return URL.canParse(url) ? Number(new URL(url).port) || null : null;
}

function ignoreFailure(work: () => void): void {
  try {
    work();
  } catch {
    // Trust is advisory: it decides what may be remembered about an engine, never whether it serves.
  }
}
