// Finds out what a rollover has to change: whether the primary can go on, and which folders lack the current settings.
import { withDeadline } from "@tidewell/base/deadline.ts";
import { resolveOpencodeDirectory } from "../../../platform/model/engine-directory.ts";
import type { WorkspaceInfo } from "../../../platform/model/types.ts";
import { hasInstance } from "../../calls/instances.ts";
import { computeEngineConfigFingerprint, computeProcessFingerprint } from "./fingerprint.ts";
import {
  directoryKey,
  localWorkspaces,
  merge,
  type RolloverRequest,
  withoutNewProcess,
} from "./rollover-request.ts";
import { type EngineGeneration, isOutdated, type PoolState, primaryOf } from "./state.ts";

/** How long to wait for an old engine without running sessions, which is asked once more and then ended. */
const IDLE_EXIT_MS = 5000;

/** What decides how a request is carried out. */
export interface Situation {
  request: RolloverRequest;
  primary: EngineGeneration | undefined;
  /** The digest of the configuration file. */
  fingerprint: string;
  /** The digest of the settings that a process reads only once. */
  processFingerprint: string;
  /** Both digests. */
  settings: string;
  /** True if the last attempt to replace the primary has failed, with the same settings. */
  cannotBeReplaced: boolean;
  /** True if something has changed that the primary reads only once. */
  needsNewProcess: boolean;
  /** True if a new process is to start even beside old ones that still finish their work. */
  isUrgent: boolean;
}

export async function examine(pool: PoolState, asked: RolloverRequest): Promise<Situation> {
  await pool.hooks.writeRuntimeConfigFile(pool.config).catch(() => {});
  const primary = primaryOf(pool);
  const processFingerprint = await computeProcessFingerprint(pool.template);
  const cannotBeReplaced =
    !asked.triesRefused && primary?.successorRefused?.processFingerprint === processFingerprint;
  const request = cannotBeReplaced ? withoutNewProcess(pool.config, asked) : asked;
  if (primary && request.manual && (await hasOldCode(pool, primary, request))) primary.outdated = true;
  const needsNewProcess = !cannotBeReplaced && primary !== undefined && (await isOutdated(pool, primary));
  const isUrgent = needsNewProcess || request.forceStandby;
  if (isUrgent) await idleEngineGone(pool);
  const fingerprint = await computeEngineConfigFingerprint(pool.template);
  pool.disposal.signal.throwIfAborted();
  const settings = digestOf({ fingerprint, processFingerprint });
  return {
    request,
    primary,
    fingerprint,
    processFingerprint,
    settings,
    cannotBeReplaced,
    needsNewProcess,
    isUrgent,
  };
}

/**
 * Returns the workspaces whose folders are to read the settings. If the process should be replaced but can't be yet,
 * these are all folders that it has loaded: they then read at least some of the changes, new keys among them.
 */
export function staleWorkspaces(
  pool: PoolState,
  { request, primary, isUrgent, settings }: Situation,
  isFull: boolean,
): WorkspaceInfo[] {
  const isLeftOver = (one: WorkspaceInfo) =>
    isUrgent &&
    isFull &&
    primary !== undefined &&
    hasInstance(primary.handle.url, resolveOpencodeDirectory(one)) &&
    !isCurrent(primary, one, settings);
  const others = localWorkspaces(pool.config).filter(isLeftOver);
  return merge({ ...request, workspaces: others }, request).workspaces.filter(
    (workspace) => isExemptFromLimits(request) || !isCurrent(primary, workspace, settings),
  );
}

/** Whether the request is done even if nothing seems to have changed, and right after another one. */
export function isExemptFromLimits({ manual, forceStandby }: RolloverRequest): boolean {
  return manual || forceStandby;
}

/** Whether the process may have loaded code of these folders that has changed since. It never loads a file again. */
async function hasOldCode(
  { template }: PoolState,
  { spawnedAt }: EngineGeneration,
  { workspaces }: RolloverRequest,
): Promise<boolean> {
  const folders = workspaces.map(({ path }) => path);
  return (await template.hasNewCode?.(folders, spawnedAt)) ?? false;
}

/**
 * Waits for old engines without running sessions to end. Changes often come in a row, such as a key and then its
 * provider. Without this short wait, the second one would be parked.
 */
async function idleEngineGone({ generations, activeSessions, disposal }: PoolState): Promise<void> {
  const idle = generations.filter(
    ({ id, status, closing }) => (status === "draining" || closing) && !activeSessions.get(id)?.size,
  );
  const gone = () => Promise.all(idle.map((old) => old.handle.exited.then(() => old.closing)));
  await withDeadline(IDLE_EXIT_MS, gone, { signal: disposal.signal }).catch(() => {});
}

/**
 * Whether a folder has the current settings. A rebuilt folder counts by the settings of that moment, not by those of
 * the process's start.
 */
function isCurrent(
  primary: EngineGeneration | undefined,
  workspace: WorkspaceInfo,
  settings: string,
): boolean {
  if (!primary) return false;
  return (primary.reloadedDirectories.get(directoryKey(workspace)) ?? digestOf(primary)) === settings;
}

function digestOf({
  fingerprint,
  processFingerprint,
}: Pick<EngineGeneration, "fingerprint" | "processFingerprint">): string {
  return `${fingerprint} ${processFingerprint}`;
}
