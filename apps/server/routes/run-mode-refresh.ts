// Brings a saved run mode to the engines, at once or when their running turns have ended.
import { sleep } from "@tidewell/base/deadline.ts";
import {
  globalEngineConfigEnabled,
  resolveGlobalOpencodeConfigPath,
  workspaceOpencodeConfigCandidates,
} from "@tidewell/paths";
import { withEngineDirectoryFence } from "../engine/process/engine-directory-fence.ts";
import { enginePoolForConfig } from "../engine/process/pool/for-config.ts";
import { rolloverOutcomeApplied } from "../engine/process/pool/types.ts";
import { engineTarget } from "../engine/proxy/connection.ts";
import { requireWorkspaceRunModeIdle } from "../engine/sync/activity.ts";
import { reloadOpencodeEngine, reloadOpencodeEngineInPlace } from "../engine/sync/reload.ts";
import { perConfigState } from "../platform/model/per-config.ts";
import type { ServerConfig, WorkspaceInfo } from "../platform/model/types.ts";
import { onForeignRunMode } from "../workspace/permissions/decided-run-modes.ts";
import { selectGoverningAgent } from "../workspace/permissions/effective-permissions.ts";
import { readRunMode } from "../workspace/permissions/run-mode.ts";
import { readEngineSnapshot } from "./effective-permissions.ts";
import { settleNewFiles } from "./resolve.ts";
import type { ServerServices } from "./services.ts";

type RefreshServices = Pick<ServerServices, "engineMcpState">;

/** Files with a saved run mode that no engine has confirmed yet. */
export const unconfirmedFiles = perConfigState(() => new Set<string>());

const RELOAD_REASON = "run_mode";

/**
 * Whether an engine still has to read the file. For the global file the pool knows that, even if another program has
 * written the file.
 */
export async function isRefreshPending(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  path: string,
): Promise<boolean> {
  if (unconfirmedFiles(config).has(path)) return true;
  return isGlobal(path) && (await enginePoolForConfig(config)?.isCurrentIn(workspace)) === false;
}

/** Follows run modes that people choose at their other servers. A running turn keeps the rules with which it began. */
export function followRunModes(config: ServerConfig, services: RefreshServices): () => void {
  return onForeignRunMode(config, (path, mode) => {
    takeUpRunMode(config, services, path, mode).catch(() => {});
  });
}

const LOOK_INTERVAL_MS = 200;
/**
 * How long to wait for the mode in the file. It is announced right before it is written; if it doesn't appear, it was
 * not stored.
 */
const WRITE_LIMIT_MS = 10_000;
const IDLE_INTERVAL_MS = 2000;

async function takeUpRunMode(
  config: ServerConfig,
  services: RefreshServices,
  path: string,
  mode: unknown,
): Promise<void> {
  const workspace = config.workspaces.find(
    (one) =>
      one.workspaceType !== "remote" &&
      (isGlobal(path) || workspaceOpencodeConfigCandidates(one.path).includes(path)),
  );
  if (!workspace) return;
  const { signal } = services.engineMcpState.stopping;
  const end = performance.now() + WRITE_LIMIT_MS;
  while ((await readRunMode(path)).mode !== mode) {
    if (signal.aborted || performance.now() > end) return;
    await sleep(LOOK_INTERVAL_MS, signal);
  }
  // The workspace has no file of its own at this server. So the new file is adopted like any other settings of a
  // folder, for which a person is asked.
  if (globalEngineConfigEnabled() && !isGlobal(path)) return settleNewFiles(config, workspace.id);
  unconfirmedFiles(config).add(path);
  const confirm = () => confirmRunMode(config, workspace, services, path);
  while ((await confirm()) === "deferred" && !signal.aborted && engineTarget(config, workspace)) {
    if (enginePoolForConfig(config) || isGlobal(path)) return refreshLater(config, workspace, services, path);
    // Wait until the engine is idle, as another program runs it.
    await sleep(IDLE_INTERVAL_MS, signal);
  }
}

/**
 * Makes the engine read the mode, also one that an earlier change could not confirm. Never call this inside the
 * folder's fence: the pool may be running a reload that waits for the fence.
 */
export async function confirmRunMode(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  services: RefreshServices,
  path: string,
): Promise<"skipped" | "reloaded" | "deferred"> {
  const unconfirmed = unconfirmedFiles(config);
  if (!unconfirmed.has(path)) return "skipped";
  const confirm = async (refresh: Promise<boolean>) => {
    if (!(await refresh.catch(() => false))) return "deferred";
    unconfirmed.delete(path);
    return "reloaded";
  };
  if (isGlobal(path)) return confirm(renewEngine(config, workspace));
  return withEngineDirectoryFence(config, workspace, () =>
    confirm(rebuildFolder(config, workspace, services)),
  );
}

/**
 * Replaces the engine's process, as only a new one reads the global file. Returns false for an engine that another
 * program runs.
 */
async function renewEngine(config: ServerConfig, workspace: WorkspaceInfo): Promise<boolean> {
  const pool = enginePoolForConfig(config);
  if (!pool || !(await pool.renew(RELOAD_REASON))) return false;
  // Check again, as the next change may have come meanwhile.
  return (await hasAgent(config, workspace)) && pool.isCurrentIn(workspace);
}

/** Reloads the folder. Returns true when the engine uses the mode in the folder's file. */
async function rebuildFolder(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  services: RefreshServices,
): Promise<boolean> {
  await requireWorkspaceRunModeIdle(config, workspace);
  await reloadOpencodeEngineInPlace(config, workspace, services.engineMcpState, {
    awaitPostRefreshSync: false,
  });
  return hasAgent(config, workspace);
}

async function hasAgent(config: ServerConfig, workspace: WorkspaceInfo): Promise<boolean> {
  const snapshot = await readEngineSnapshot(config, workspace);
  return Boolean(snapshot && selectGoverningAgent(snapshot.agents, snapshot.defaultAgent));
}

/**
 * Repeats the change until an engine of this server has read it, without interrupting running turns. Never throws.
 * Clients see the change as pending until then.
 */
export async function refreshLater(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  { engineMcpState }: RefreshServices,
  path: string,
): Promise<void> {
  const { signal } = engineMcpState.stopping;
  const options = { reason: RELOAD_REASON, manual: true, awaitPostRefreshSync: false };
  const reload = () =>
    reloadOpencodeEngine(config, workspace, engineMcpState, options).then(
      rolloverOutcomeApplied,
      () => false,
    );
  while (enginePoolForConfig(config) && unconfirmedFiles(config).has(path) && !signal.aborted) {
    // For the global file the pool starts a new process itself, and reports the change as pending until then.
    if (isGlobal(path) || (await reload())) unconfirmedFiles(config).delete(path);
    else await sleep(IDLE_INTERVAL_MS, signal);
  }
}

function isGlobal(path: string): boolean {
  return path === resolveGlobalOpencodeConfigPath();
}
