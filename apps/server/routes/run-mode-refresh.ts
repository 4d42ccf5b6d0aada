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
import {
  reloadOpencodeEngine,
  reloadOpencodeEngineInPlace,
  reloadOtherWorkspaces,
} from "../engine/sync/reload.ts";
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

export const RELOAD_REASON = "run_mode";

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
  const isShared = path === resolveGlobalOpencodeConfigPath();
  const workspace = config.workspaces.find(
    (one) =>
      one.workspaceType !== "remote" &&
      (isShared || workspaceOpencodeConfigCandidates(one.path).includes(path)),
  );
  if (!workspace) return;
  const { signal } = services.engineMcpState.stopping;
  const end = performance.now() + WRITE_LIMIT_MS;
  while ((await readRunMode(path)).mode !== mode) {
    if (signal.aborted || performance.now() > end) return;
    await sleep(LOOK_INTERVAL_MS, signal);
  }
  // Here the workspace has no file of its own, and who decides about this one is asked.
  if (globalEngineConfigEnabled() && !isShared) return settleNewSettings(config, workspace.id);
  unconfirmedFiles(config).add(path);
  const confirm = () =>
    withEngineDirectoryFence(config, workspace, () => confirmRunMode(config, workspace, services, path));
  while ((await confirm()) === "deferred" && !signal.aborted && engineTarget(config, workspace)) {
    if (enginePoolForConfig(config)) {
      void refreshLater(config, workspace, services, path);
      break;
    }
    // An engine that somebody else runs is left alone until it is idle.
    await sleep(IDLE_INTERVAL_MS, signal);
  }
  if (isShared) await reloadOtherWorkspaces(config, workspace, RELOAD_REASON);
}

/** Tries again also what an earlier change could not confirm. */
export async function confirmRunMode(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  services: RefreshServices,
  path: string,
): Promise<"skipped" | "reloaded" | "deferred"> {
  if (!unconfirmedFiles(config).has(path)) return "skipped";
  if (!(await refreshEngine(config, workspace, services))) return "deferred";
  unconfirmedFiles(config).delete(path);
  return "reloaded";
}

/** True when the engine runs with what the file says. */
async function refreshEngine(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  services: RefreshServices,
): Promise<boolean> {
  try {
    await requireWorkspaceRunModeIdle(config, workspace);
    await reloadOpencodeEngineInPlace(config, workspace, services.engineMcpState, {
      awaitPostRefreshSync: false,
    });
    const snapshot = await readEngineSnapshot(config, workspace);
    const agent = snapshot && selectGoverningAgent(snapshot.agents, snapshot.defaultAgent);
    return Boolean(agent);
  } catch {
    return false;
  }
}

/**
 * An engine of our own takes the mode up without interrupting what has begun; nobody has to ask again. Never fails: until
 * it is done the mode stays marked as unconfirmed, which clients see.
 */
export async function refreshLater(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  { engineMcpState }: RefreshServices,
  path: string,
): Promise<void> {
  const { signal } = engineMcpState.stopping;
  const options = { reason: RELOAD_REASON, manual: true, awaitPostRefreshSync: false };
  while (enginePoolForConfig(config) && unconfirmedFiles(config).has(path) && !signal.aborted) {
    const outcome = await reloadOpencodeEngine(config, workspace, engineMcpState, options).catch(() => null);
    if (outcome && rolloverOutcomeApplied(outcome)) unconfirmedFiles(config).delete(path);
    else await sleep(IDLE_INTERVAL_MS, signal);
  }
}
