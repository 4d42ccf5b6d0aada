// Brings a saved run mode to the engines, at once or when their running turns have ended.
import { sleep } from "@tidewell/base/deadline.ts";
import { resolveGlobalOpencodeConfigPath } from "@tidewell/paths";
import { withEngineDirectoryFence } from "../engine/process/engine-directory-fence.ts";
import { enginePoolForConfig } from "../engine/process/pool/for-config.ts";
import { rolloverOutcomeApplied } from "../engine/process/pool/types.ts";
import { requireWorkspaceRunModeIdle } from "../engine/sync/activity.ts";
import { reloadOpencodeEngine, reloadOpencodeEngineInPlace } from "../engine/sync/reload.ts";
import { perConfigState } from "../platform/model/per-config.ts";
import type { ServerConfig, WorkspaceInfo } from "../platform/model/types.ts";
import { selectGoverningAgent } from "../workspace/permissions/effective-permissions.ts";
import { readEngineSnapshot } from "./effective-permissions.ts";
import { readingFiles } from "./resolve.ts";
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
  return readingFiles(config, workspace, async () => {
    await reloadOpencodeEngineInPlace(config, workspace, services.engineMcpState, {
      awaitPostRefreshSync: false,
    });
    return hasAgent(config, workspace);
  });
}

async function hasAgent(config: ServerConfig, workspace: WorkspaceInfo): Promise<boolean> {
  const snapshot = await readEngineSnapshot(config, workspace);
  return Boolean(snapshot && selectGoverningAgent(snapshot.agents, snapshot.defaultAgent));
}

const IDLE_INTERVAL_MS = 2000;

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
