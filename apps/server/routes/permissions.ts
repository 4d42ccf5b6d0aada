// How freely the agent may act in a workspace: its run mode, and the rules that are in effect.
import { resolve } from "node:path";
import { resolveGlobalOpencodeConfigPath } from "@tidewell/paths";
import { addRoute, type Route, type RouteContext } from "../core/route-table.ts";
import {
  createAgentDiagnosticsEngineFetch,
  type EffectiveEngineSnapshot,
  validateEffectiveEngineSnapshot,
} from "../diagnostics/agent-context-engine-inspection.ts";
import { buildTidewellRuntimeConfigObject } from "../engine/configuration/runtime-config-file.ts";
import { withEngineDirectoryFence } from "../engine/process/engine-directory-fence.ts";
import { createWorkspaceOpencodeClient, unwrapOpencodeResult } from "../engine/proxy/client.ts";
import { requireWorkspaceRunModeIdle } from "../engine/sync/activity.ts";
import { reloadOpencodeEngineInPlace } from "../engine/sync/reload.ts";
import { deadlineSignal } from "../platform/base/deadline.ts";
import { ApiError } from "../platform/base/errors.ts";
import { ensurePlainObject } from "../platform/base/util.ts";
import { jsonResponse, readJsonBody } from "../platform/http/http.ts";
import { loopbackFetch } from "../platform/http/transports.ts";
import { resolveOpencodeDirectory } from "../platform/model/engine-directory.ts";
import type { ServerConfig, WorkspaceInfo } from "../platform/model/types.ts";
import { buildConfigTrigger } from "../workspace/changes/reload-events.ts";
import {
  selectGoverningAgent,
  summarizeEffectivePermissions,
} from "../workspace/permissions/effective-permissions.ts";
import {
  type RunMode,
  readWorkspaceRunMode,
  setWorkspaceRunMode,
} from "../workspace/permissions/run-mode.ts";
import { readOpencodeConfig } from "../workspace/records/engine-config-view.ts";
import { opencodeConfigPath } from "../workspace/records/files.ts";
import { resolveWorkspace } from "./resolve.ts";
import type { ServerServices } from "./services.ts";
import { beginWrite, recordWrite, requireFileApproval } from "./write-pattern.ts";

type PermissionServices = Pick<ServerServices, "engineMcpState" | "engineV2Preview">;

const ENGINE_READ_LIMIT_MS = 30_000;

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

export function registerPermissionRoutes(routes: Route[], options: PermissionServices): void {
  /** Conversations go to the second-generation engine, which knows no run mode. */
  const isV2ChatRouting = () => {
    const { chatRouting, running } = options.engineV2Preview.status();
    return chatRouting && running;
  };
  /** Files whose saved run mode no engine has confirmed yet. */
  const pendingRunModeRefresh = new Set<string>();

  const runModeState = async (workspace: WorkspaceInfo) => {
    const state = await readWorkspaceRunMode(workspace.path);
    const obstacle = isV2ChatRouting() ? "v2" : usesOwnDirectory(workspace) ? undefined : "directory";
    return obstacle ? { ...state, supported: false, reason: UNSUPPORTED[obstacle] } : state;
  };

  const requireSupported = async (workspace: WorkspaceInfo) => {
    const state = await runModeState(workspace);
    if (state.supported) return state;
    throw new ApiError(409, "workspace_run_mode_unsupported", state.reason ?? UNSUPPORTED.directory);
  };

  /** True when the engine runs with what the file says. */
  const refreshEngine = async (config: ServerConfig, workspace: WorkspaceInfo): Promise<boolean> => {
    if (isV2ChatRouting()) return false;
    try {
      await requireWorkspaceRunModeIdle(config, workspace);
      await reloadOpencodeEngineInPlace(config, workspace, options.engineMcpState, {
        awaitPostRefreshSync: false,
      });
      const snapshot = await readEngineSnapshot(config, workspace);
      const agent = snapshot && selectGoverningAgent(snapshot.agents, snapshot.defaultAgent);
      return Boolean(agent) && !isV2ChatRouting();
    } catch {
      return false;
    }
  };

  addRoute(routes, "GET", "/workspace/:id/permissions/mode", "client", async ({ config, params }) => {
    const state = await runModeState(await resolveWorkspace(config, params.id ?? ""));
    return jsonResponse({ ...state, refreshPending: pendingRunModeRefresh.has(state.path) });
  });

  addRoute(routes, "PUT", "/workspace/:id/permissions/mode", "client", async (context) => {
    const { config } = context;
    const workspace = await beginWrite(context);
    const mode = await readMode(context);
    const { path } = await requireSupported(workspace);
    await requireWorkspaceRunModeIdle(config, workspace);
    const action = "config.write";
    const summary = APPROVAL_SUMMARIES[mode];
    await requireFileApproval(context, workspace, { action, summary, path });

    return withEngineDirectoryFence(config, workspace, async () => {
      // The approval may have waited while a conversation began.
      await requireSupported(workspace);
      await requireWorkspaceRunModeIdle(config, workspace);
      const changed = await setWorkspaceRunMode(workspace.path, mode);
      if (changed) pendingRunModeRefresh.add(path);
      await recordWrite(context, workspace, {
        action,
        target: path,
        summary: `Set workspace run mode to ${mode}`,
        ...(changed && { reload: { reason: "config", trigger: buildConfigTrigger(path) } }),
      });
      const owed = pendingRunModeRefresh.has(path);
      const refreshed = owed && (await refreshEngine(config, workspace));
      if (refreshed) pendingRunModeRefresh.delete(path);
      const deferred = owed && !refreshed;
      return jsonResponse({
        ...(await runModeState(workspace)),
        changed,
        refresh: deferred ? "deferred" : refreshed ? "reloaded" : "skipped",
        refreshPending: deferred,
        ...(deferred && { reason: REFRESH_PENDING }),
      });
    });
  });

  addRoute(routes, "GET", "/workspace/:id/permissions/effective", "client", async ({ config, params }) => {
    const workspace = await resolveWorkspace(config, params.id ?? "");
    const { agents, defaultAgent } = await requireEngineSnapshot(config, workspace);
    const agent = selectGoverningAgent(agents, defaultAgent);
    if (!agent) {
      throw new ApiError(502, "opencode_agent_missing", "OpenCode reported no agent for this workspace", {
        workspaceId: workspace.id,
      });
    }
    const files = {
      workspace: opencodeConfigPath(workspace.path),
      global: resolveGlobalOpencodeConfigPath(),
    };
    const [own, global, injected] = await Promise.all([
      readOpencodeConfig(files.workspace),
      readOpencodeConfig(files.global),
      buildTidewellRuntimeConfigObject(config),
    ]);
    const layers = { global: global.permission, tidewell: injected.permission, workspace: own.permission };
    const rows = summarizeEffectivePermissions(agent.permission, layers);
    return jsonResponse({ agent: agent.name, rows, files });
  });
}

async function readMode({ request }: RouteContext): Promise<RunMode> {
  const { mode } = ensurePlainObject(await readJsonBody(request));
  if (mode === "default" || mode === "approve" || mode === "run-everything") return mode;
  throw new ApiError(400, "invalid_payload", 'mode must be "default", "approve", or "run-everything"');
}

function usesOwnDirectory(workspace: WorkspaceInfo): boolean {
  if (workspace.workspaceType === "remote") return false;
  return resolve(resolveOpencodeDirectory(workspace) ?? workspace.path) === resolve(workspace.path);
}

async function readEngineSnapshot(
  config: ServerConfig,
  workspace: WorkspaceInfo,
): Promise<EffectiveEngineSnapshot | null> {
  const fetch = createAgentDiagnosticsEngineFetch(loopbackFetch);
  const client = createWorkspaceOpencodeClient(config, workspace, { fetch });
  const read = async (path: string) => {
    const signal = deadlineSignal(ENGINE_READ_LIMIT_MS);
    return unwrapOpencodeResult(await client.get(path, { signal }), path);
  };
  const [engineConfig, agents] = await Promise.all([read("/config"), read("/agent")]);
  return validateEffectiveEngineSnapshot({ config: engineConfig, agents });
}

async function requireEngineSnapshot(
  config: ServerConfig,
  workspace: WorkspaceInfo,
): Promise<EffectiveEngineSnapshot> {
  const snapshot = await readEngineSnapshot(config, workspace);
  if (snapshot) return snapshot;
  throw new ApiError(502, "opencode_invalid_response", "OpenCode returned an unreadable agent list", {
    workspaceId: workspace.id,
  });
}
