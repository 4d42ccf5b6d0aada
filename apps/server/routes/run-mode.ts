// How freely the agent may use tools in a workspace: clients read and change it, and the engine confirms it.
import { resolve } from "node:path";
import { sleep } from "@tidewell/base/deadline.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import {
  globalEngineConfigEnabled,
  resolveGlobalOpencodeConfigPath,
  workspaceOpencodeConfigCandidates,
} from "@tidewell/paths";
import { z } from "zod";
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
import { jsonResponse } from "../platform/http/http.ts";
import { resolveOpencodeDirectory } from "../platform/model/engine-directory.ts";
import { perConfigState } from "../platform/model/per-config.ts";
import type { ServerConfig, WorkspaceInfo } from "../platform/model/types.ts";
import { buildConfigTrigger } from "../workspace/changes/reload-events.ts";
import { onForeignRunMode, tellRunMode } from "../workspace/permissions/decided-run-modes.ts";
import { selectGoverningAgent } from "../workspace/permissions/effective-permissions.ts";
import {
  type RunMode,
  type RunModeState,
  readRunMode,
  readWorkspaceRunMode,
  setWorkspaceRunMode,
} from "../workspace/permissions/run-mode.ts";
import { clientWrite } from "./client-write.ts";
import { readEngineSnapshot } from "./effective-permissions.ts";
import { settleNewSettings } from "./resolve.ts";
import type { AddRoute } from "./route.ts";
import type { ServerServices } from "./services.ts";

type RunModeServices = Pick<ServerServices, "engineMcpState" | "engineV2Preview">;

/** Files whose saved run mode no engine has confirmed yet. */
const unconfirmedFiles = perConfigState(() => new Set<string>());

const APPROVAL_SUMMARIES: Record<RunMode, string> = {
  "run-everything": "Allow tools by default in this workspace, keeping narrower permission rules",
  approve: "Ask before tools by default in this workspace, keeping narrower permission rules",
  default: "Remove this workspace's permission catch-all, keeping narrower rules and inherited permissions",
};

const UNSUPPORTED = {
  v2: "Workspace run modes are unavailable while OpenCode v2 chat routing is enabled.",
  directory: "Workspace run modes require an engine using this local workspace directory.",
};

const REFRESH_PENDING =
  "Saved to the workspace config; engine refresh is pending. Wait for idle sessions and retry, or reload the workspace.";

const RELOAD_REASON = "run_mode";

const MODES = ["default", "approve", "run-everything"] as const satisfies RunMode[];
const change = z.object({
  mode: z.enum(MODES, 'mode must be "default", "approve", or "run-everything"'),
});

export function registerRunModeRoutes(route: AddRoute, services: RunModeServices): void {
  route("GET /workspace/:id/permissions/mode", async ({ config, workspace }) => {
    const state = await runModeState(workspace, services);
    return jsonResponse({ ...state, refreshPending: unconfirmedFiles(config).has(state.path) });
  });

  route("PUT /workspace/:id/permissions/mode", { body: change }, async (context) => {
    const { config, workspace, body } = context;
    const { mode } = body;
    const { path, mode: before } = await requireChangeable(config, workspace, services, mode);
    return clientWrite(context, {
      action: "config.write",
      target: path,
      ask: {
        summary: APPROVAL_SUMMARIES[mode],
        details: `Run mode: ${before} → ${mode}${globalEngineConfigEnabled() ? ", in all workspaces" : ""}`,
      },
      within: (work) => withEngineDirectoryFence(config, workspace, work),
      async act() {
        // The approval may have waited while a conversation began.
        const now = await requireChangeable(config, workspace, services, mode);
        if (mode !== now.mode) await tellRunMode(config, path, mode);
        const changed = await setWorkspaceRunMode(workspace.path, mode);
        if (changed) unconfirmedFiles(config).add(path);
        return {
          summary: `Set workspace run mode to ${mode}`,
          reload: changed && { reason: "config", trigger: buildConfigTrigger(path) },
          async answer() {
            const refresh = await confirmRunMode(config, workspace, services, path);
            const isPending = refresh === "deferred";
            if (isPending) void refreshLater(config, workspace, services, path);
            // With one file for all workspaces the mode has changed in each of them.
            if (changed && globalEngineConfigEnabled()) {
              void reloadOtherWorkspaces(config, workspace, RELOAD_REASON);
            }
            return {
              ...(await runModeState(workspace, services)),
              changed,
              refresh,
              refreshPending: isPending,
              ...(isPending && { reason: REFRESH_PENDING }),
            };
          },
        };
      },
    });
  });
}

/** What people decide at other servers of theirs. A turn that runs already ends with the rules it began with. */
export function followRunModes(config: ServerConfig, services: RunModeServices): () => void {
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
  services: RunModeServices,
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

async function runModeState(workspace: WorkspaceInfo, services: RunModeServices) {
  const state = await readWorkspaceRunMode(workspace.path);
  const obstacle = isV2ChatRouting(services) ? "v2" : usesOwnDirectory(workspace) ? undefined : "directory";
  if (!obstacle) return state;
  const choices = obstacle === "v2" && usesOwnDirectory(workspace) ? stricterThan(state) : [];
  return { ...state, supported: false, reason: UNSUPPORTED[obstacle], choices };
}

const FROM_FREE_TO_STRICT: RunMode[] = ["run-everything", "default", "approve"];

/** Beside the second generation the first engine goes on working by its mode: who has set it free can take that back. */
function stricterThan({ mode }: RunModeState): RunMode[] {
  return mode ? FROM_FREE_TO_STRICT.slice(FROM_FREE_TO_STRICT.indexOf(mode)) : [];
}

/** Conversations go to the second-generation engine, which knows no run mode. */
function isV2ChatRouting({ engineV2Preview }: RunModeServices): boolean {
  const { chatRouting, running } = engineV2Preview.status();
  return chatRouting && running;
}

async function requireChangeable(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  services: RunModeServices,
  mode: RunMode,
) {
  const state = await runModeState(workspace, services);
  if (!state.supported && !("choices" in state && state.choices.includes(mode))) {
    throw new ApiError(409, "workspace_run_mode_unsupported", state.reason ?? UNSUPPORTED.directory);
  }
  await requireWorkspaceRunModeIdle(config, workspace);
  return state;
}

/** Tries again also what an earlier change could not confirm. */
async function confirmRunMode(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  services: RunModeServices,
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
  services: RunModeServices,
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
async function refreshLater(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  { engineMcpState }: RunModeServices,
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

function usesOwnDirectory(workspace: WorkspaceInfo): boolean {
  if (workspace.workspaceType === "remote") return false;
  return resolve(resolveOpencodeDirectory(workspace) ?? workspace.path) === resolve(workspace.path);
}
