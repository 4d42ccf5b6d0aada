// Lets clients read and change how freely the agent may use tools in a workspace. The engine confirms each change.
import { resolve } from "node:path";
import { ApiError } from "@tidewell/base/errors.ts";
import { globalEngineConfigEnabled, resolveGlobalOpencodeConfigPath } from "@tidewell/paths";
import { describeRefusedSettings } from "@tidewell/types/refused-settings.ts";
import { RUN_MODE_REASONS } from "@tidewell/types/run-mode-reasons.ts";
import * as z from "zod";
import { hasClientScope } from "../core/auth.ts";
import { readOwnEngineSettings } from "../engine/configuration/own-settings.ts";
import { withEngineDirectoryFence } from "../engine/process/engine-directory-fence.ts";
import { enginePoolForConfig } from "../engine/process/pool/for-config.ts";
import { requireWorkspaceRunModeIdle } from "../engine/sync/activity.ts";
import { forgetAllApprovals } from "../engine/sync/thread-approval-store.ts";
import { jsonResponse } from "../platform/http/http.ts";
import { resolveOpencodeDirectory } from "../platform/model/engine-directory.ts";
import type { ServerConfig, WorkspaceInfo } from "../platform/model/types.ts";
import { buildConfigTrigger } from "../workspace/changes/reload-events.ts";
import { rulesIn } from "../workspace/permissions/held-rules.ts";
import {
  type RunMode,
  type RunModeState,
  readWorkspaceRunMode,
  setWorkspaceRunMode,
} from "../workspace/permissions/run-mode.ts";
import { findRefusedSettings } from "../workspace/records/engine-config-view.ts";
import { clientWrite } from "./client-write.ts";
import type { AddRoute } from "./route.ts";
import { confirmRunMode, isRefreshPending, refreshLater, unconfirmedFiles } from "./run-mode-refresh.ts";
import type { ServerServices } from "./services.ts";

type RunModeServices = Pick<ServerServices, "engineMcpState" | "engineV2Preview">;

const APPROVAL_SUMMARIES: Record<RunMode, string> = {
  "run-everything": "Allow tools by default in this workspace, keeping narrower permission rules",
  approve: "Ask before tools by default in this workspace, keeping narrower permission rules",
  default: "Remove this workspace's permission catch-all, keeping narrower rules and inherited permissions",
};

const REFRESH_PENDING =
  "Saved to the workspace config; engine refresh is pending. Wait for idle sessions and retry, or reload the workspace.";

const MODES = ["default", "approve", "run-everything"] as const satisfies RunMode[];
const change = z.object({
  mode: z.enum(MODES, 'mode must be "default", "approve", or "run-everything"'),
});

export function registerRunModeRoutes(route: AddRoute, services: RunModeServices): void {
  route("GET /workspace/:id/permissions/mode", async ({ config, workspace, actor }) => {
    const state = await runModeState(workspace, services);
    const refreshPending = await isRefreshPending(config, workspace, state.path);
    const isTold = workspace.workspaceType !== "remote" && hasClientScope({ actor }, "collaborator");
    const refused = isTold
      ? (enginePoolForConfig(config)?.refusedSettings() ?? (await findRefusedSettings(workspace.path)))
      : undefined;
    const refusedSettings = refused && describeRefusedSettings(refused);
    return jsonResponse({ ...state, refreshPending, refusedSettings });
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
      async act() {
        const changed = await withEngineDirectoryFence(config, workspace, async () => {
          // Check again, as a conversation may have begun while the approval was awaited.
          const present = await requireChangeable(config, workspace, services, mode);
          // Forget what the person has always allowed, as there is no other way to be asked again. The engine forgets
          // its own copy when it reads the new mode.
          if (present.mode !== mode) {
            await forgetAllApprovals(config, globalEngineConfigEnabled() ? undefined : workspace.id);
          }
          return setWorkspaceRunMode(workspace.path, mode);
        });
        if (changed || (await isRefreshPending(config, workspace, path))) unconfirmedFiles(config).add(path);
        return {
          summary: `Set workspace run mode to ${mode}`,
          reload: changed && { reason: "config", trigger: buildConfigTrigger(path) },
          async answer() {
            const refresh = await confirmRunMode(config, workspace, services, path);
            const isPending = refresh === "deferred";
            if (isPending) void refreshLater(config, workspace, services, path);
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

async function runModeState(workspace: WorkspaceInfo, services: RunModeServices) {
  const state = await readWorkspaceRunMode(workspace.path);
  const isElsewhere = !usesOwnDirectory(workspace);
  const obstacle = isV2ChatRouting(services) ? "secondEngine" : isElsewhere && "elsewhere";
  if (!obstacle) return isHeldBack(state) ? { ...state, isHeldBack: true } : state;
  const choices = obstacle === "secondEngine" && !isElsewhere ? stricterThan(state) : [];
  return { ...state, supported: false, reason: RUN_MODE_REASONS[obstacle], choices };
}

/** Permissions for which the engine asks by default. A rule that asks for them, too, is nothing unusual. */
const ASKED_AS_USUAL = ["external_directory", "doom_loop"];

/**
 * Whether the agent is less free than the mode says, because of the person's settings for all folders, which no folder
 * can loosen. In the mode "default", only limits for a whole tool count: people expect their single exceptions there.
 */
function isHeldBack({ mode, path }: RunModeState & { path: string }): boolean {
  if (path === resolveGlobalOpencodeConfigPath()) return false;
  const limits = readOwnEngineSettings()
    .flatMap(rulesIn)
    .filter(({ action }) => action !== "allow");
  if (mode === "run-everything") return limits.length > 0;
  const isUnusual = limits.some(
    ({ permission, pattern }) => pattern === "*" && !ASKED_AS_USUAL.includes(permission),
  );
  return mode === "default" && isUnusual;
}

const FROM_FREE_TO_STRICT: RunMode[] = ["run-everything", "default", "approve"];

/**
 * Returns the present mode and all stricter ones. The first engine goes on using its mode beside the second generation,
 * so a person who has chosen a free mode must be able to take that back.
 */
function stricterThan({ mode }: RunModeState): RunMode[] {
  return mode ? FROM_FREE_TO_STRICT.slice(FROM_FREE_TO_STRICT.indexOf(mode)) : [];
}

/** Whether conversations go to the second-generation engine, which has no run modes. */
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
    throw new ApiError(409, "workspace_run_mode_unsupported", state.reason ?? RUN_MODE_REASONS.elsewhere);
  }
  await requireWorkspaceRunModeIdle(config, workspace);
  return state;
}

function usesOwnDirectory(workspace: WorkspaceInfo): boolean {
  if (workspace.workspaceType === "remote") return false;
  return resolve(resolveOpencodeDirectory(workspace) ?? workspace.path) === resolve(workspace.path);
}
