// How a run mode that has been saved comes into the engines: at once, or when their work is done.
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
import { settleNewSettings } from "./resolve.ts";
import type { ServerServices } from "./services.ts";

type RefreshServices = Pick<ServerServices, "engineMcpState">;

/** Files whose saved run mode no engine has confirmed yet. */
export const unconfirmedFiles = perConfigState(() => new Set<string>());

const RELOAD_REASON = "run_mode";

/** Of the global file the pool knows, whoever has written it. */
export async function isRefreshPending(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  path: string,
): Promise<boolean> {
  if (unconfirmedFiles(config).has(path)) return true;
  return isGlobal(path) && (await enginePoolForConfig(config)?.isCurrentIn(workspace)) === false;
}

/** What people decide at other servers of theirs. A turn that runs already ends with the rules it began with. */
export function followRunModes(config: ServerConfig, services: RefreshServices): () => void {
  return onForeignRunMode(config, (path, mode) => {
    takeUpRunMode(config, services, path, mode).catch(() => {});
  });
}

const LOOK_INTERVAL_MS = 200;
/** The mode is written right after it was told of; one that does not come was not stored. */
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
  // Here the workspace has no file of its own, and who decides about this one is asked.
  if (globalEngineConfigEnabled() && !isGlobal(path)) return settleNewSettings(config, workspace.id);
  unconfirmedFiles(config).add(path);
  const confirm = () => confirmRunMode(config, workspace, services, path);
  while ((await confirm()) === "deferred" && !signal.aborted && engineTarget(config, workspace)) {
    if (enginePoolForConfig(config) || isGlobal(path)) return refreshLater(config, workspace, services, path);
    // An engine that somebody else runs is left alone until it is idle.
    await sleep(IDLE_INTERVAL_MS, signal);
  }
}

/**
 * Tries again also what an earlier change could not confirm. Not inside the folder's fence: the pool may be at a
 * reload that waits for it.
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

/** Only a new process reads the global file, and that of somebody else's engine is not ours to replace. */
async function renewEngine(config: ServerConfig, workspace: WorkspaceInfo): Promise<boolean> {
  const pool = enginePoolForConfig(config);
  if (!pool || !(await pool.renew(RELOAD_REASON))) return false;
  // The next change may have come meanwhile.
  return (await hasAgent(config, workspace)) && pool.isCurrentIn(workspace);
}

/** True when the engine runs with what the folder's file says. */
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
 * An engine of our own takes the mode up without interrupting what has begun; nobody has to ask again. Never fails: until
 * it is done the refresh is pending, which clients see.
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
    // The pool sees to a new process by itself, and tells until when there is none.
    if (isGlobal(path) || (await reload())) unconfirmedFiles(config).delete(path);
    else await sleep(IDLE_INTERVAL_MS, signal);
  }
}

function isGlobal(path: string): boolean {
  return path === resolveGlobalOpencodeConfigPath();
}
