// How freely the agent may use tools in a workspace: clients read and change it, and the engine confirms it.
import { resolve } from "node:path";
import { ApiError } from "@tidewell/base/errors.ts";
import { globalEngineConfigEnabled } from "@tidewell/paths";
import { z } from "zod";
import { withEngineDirectoryFence } from "../engine/process/engine-directory-fence.ts";
import { enginePoolForConfig } from "../engine/process/pool/for-config.ts";
import { rolloverOutcomeApplied } from "../engine/process/pool/types.ts";
import { requireWorkspaceRunModeIdle } from "../engine/sync/activity.ts";
import {
  reloadOpencodeEngine,
  reloadOpencodeEngineInPlace,
  reloadOtherWorkspaces,
} from "../engine/sync/reload.ts";
import { jsonResponse } from "../platform/http/http.ts";
import { resolveOpencodeDirectory } from "../platform/model/engine-directory.ts";
import type { ServerConfig, WorkspaceInfo } from "../platform/model/types.ts";
import { buildConfigTrigger } from "../workspace/changes/reload-events.ts";
import { selectGoverningAgent } from "../workspace/permissions/effective-permissions.ts";
import {
  type RunMode,
  type RunModeState,
  readWorkspaceRunMode,
  setWorkspaceRunMode,
} from "../workspace/permissions/run-mode.ts";
import { clientWrite } from "./client-write.ts";
import { readEngineSnapshot } from "./effective-permissions.ts";
import type { AddRoute } from "./route.ts";
import type { ServerServices } from "./services.ts";

type RunModeServices = Pick<ServerServices, "engineMcpState" | "engineV2Preview">;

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

interface RunModes extends RunModeServices {
  /** Files whose saved run mode no engine has confirmed yet. */
  unconfirmed: Set<string>;
}

const MODES = ["default", "approve", "run-everything"] as const satisfies RunMode[];
const change = z.object({
  mode: z.enum(MODES, 'mode must be "default", "approve", or "run-everything"'),
});

export function registerRunModeRoutes(route: AddRoute, services: RunModeServices): void {
  const runModes: RunModes = { ...services, unconfirmed: new Set() };

  route("GET /workspace/:id/permissions/mode", async ({ workspace }) => {
    const state = await runModeState(workspace, runModes);
    return jsonResponse({ ...state, refreshPending: runModes.unconfirmed.has(state.path) });
  });

  route("PUT /workspace/:id/permissions/mode", { body: change }, async (context) => {
    const { config, workspace, body } = context;
    const { mode } = body;
    const { path, mode: before } = await requireChangeable(config, workspace, runModes, mode);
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
        await requireChangeable(config, workspace, runModes, mode);
        const changed = await setWorkspaceRunMode(workspace.path, mode);
        if (changed) runModes.unconfirmed.add(path);
        return {
          summary: `Set workspace run mode to ${mode}`,
          reload: changed && { reason: "config", trigger: buildConfigTrigger(path) },
          async answer() {
            const refresh = await confirmRunMode(config, workspace, runModes, path);
            const isPending = refresh === "deferred";
            if (isPending) refreshLater(config, workspace, runModes, path);
            // With one file for all workspaces the mode has changed in each of them.
            if (changed && globalEngineConfigEnabled()) {
              void reloadOtherWorkspaces(config, workspace, RELOAD_REASON);
            }
            return {
              ...(await runModeState(workspace, runModes)),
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

async function runModeState(workspace: WorkspaceInfo, runModes: RunModes) {
  const state = await readWorkspaceRunMode(workspace.path);
  const obstacle = isV2ChatRouting(runModes) ? "v2" : usesOwnDirectory(workspace) ? undefined : "directory";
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
function isV2ChatRouting({ engineV2Preview }: RunModes): boolean {
  const { chatRouting, running } = engineV2Preview.status();
  return chatRouting && running;
}

async function requireChangeable(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  runModes: RunModes,
  mode: RunMode,
) {
  const state = await runModeState(workspace, runModes);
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
  runModes: RunModes,
  path: string,
): Promise<"skipped" | "reloaded" | "deferred"> {
  if (!runModes.unconfirmed.has(path)) return "skipped";
  if (!(await refreshEngine(config, workspace, runModes))) return "deferred";
  runModes.unconfirmed.delete(path);
  return "reloaded";
}

/** True when the engine runs with what the file says. */
async function refreshEngine(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  runModes: RunModes,
): Promise<boolean> {
  try {
    await requireWorkspaceRunModeIdle(config, workspace);
    await reloadOpencodeEngineInPlace(config, workspace, runModes.engineMcpState, {
      awaitPostRefreshSync: false,
    });
    const snapshot = await readEngineSnapshot(config, workspace);
    const agent = snapshot && selectGoverningAgent(snapshot.agents, snapshot.defaultAgent);
    return Boolean(agent);
  } catch {
    return false;
  }
}

/** An engine of our own takes the mode up without interrupting what has begun; nobody has to ask again. */
function refreshLater(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  runModes: RunModes,
  path: string,
): void {
  if (!enginePoolForConfig(config)) return;
  const options = { reason: RELOAD_REASON, manual: true, awaitPostRefreshSync: false };
  reloadOpencodeEngine(config, workspace, runModes.engineMcpState, options).then(
    (outcome) => rolloverOutcomeApplied(outcome) && runModes.unconfirmed.delete(path),
    // The mode stays marked as unconfirmed, which clients see.
    () => {},
  );
}

function usesOwnDirectory(workspace: WorkspaceInfo): boolean {
  if (workspace.workspaceType === "remote") return false;
  return resolve(resolveOpencodeDirectory(workspace) ?? workspace.path) === resolve(workspace.path);
}
