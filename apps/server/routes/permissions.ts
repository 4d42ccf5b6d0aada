// How freely the agent may act in a workspace: its run mode, and the rules that are in effect.
import { resolve } from "node:path";
import { resolveGlobalOpencodeConfigPath } from "@tidewell/paths";
import { addRoute, type Route, type RouteContext } from "../core/route-table.ts";
import {
  type EffectiveEngineSnapshot,
  validateEffectiveEngineSnapshot,
} from "../diagnostics/evidence/agent-context-engine-inspection.ts";
import { effectiveEngineReader } from "../diagnostics/evidence/effective-engine-reader.ts";
import { buildTidewellRuntimeConfigObject } from "../engine/configuration/runtime-config-file.ts";
import { withEngineDirectoryFence } from "../engine/process/engine-directory-fence.ts";
import { requireWorkspaceRunModeIdle } from "../engine/sync/activity.ts";
import { reloadOpencodeEngineInPlace } from "../engine/sync/reload.ts";
import { deadlineSignal } from "../platform/base/deadline.ts";
import { ApiError } from "../platform/base/errors.ts";
import { ensurePlainObject } from "../platform/base/util.ts";
import { jsonResponse, readJsonBody } from "../platform/http/http.ts";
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

const ACTION = "config.write";
/**
 * Thirty seconds, counted afresh for each reading of the engine's snapshot.
 */
const ENGINE_READ_LIMIT_MS = 30_000;

const APPROVAL_SUMMARIES: Record<RunMode, string> = {
  "run-everything": "Allow tools by default in this workspace, keeping narrower permission rules",
  approve: "Ask before tools by default in this workspace, keeping narrower permission rules",
  default: "Remove this workspace's permission catch-all, keeping narrower rules and inherited permissions",
};

/**
 * The keys are the obstacles that runModeState can find, which picks the text by them.
 */
const UNSUPPORTED = {
  v2: "Workspace run modes are unavailable while OpenCode v2 chat routing is enabled.",
  directory: "Workspace run modes require an engine using this local workspace directory.",
};

const REFRESH_PENDING =
  "Saved to the workspace config; engine refresh is pending. Wait for idle sessions and retry, or reload the workspace.";

interface RunModes extends PermissionServices {
  /** Files whose saved run mode no engine has confirmed yet. */
  unconfirmed: Set<string>;
}

export function registerPermissionRoutes(routes: Route[], services: PermissionServices): void {
  // One set is shared by the reading and the changing route, so that a change left unconfirmed
  // shows up in later readings. It lives in memory alone: after a restart no file counts as
  // pending.
  const runModes: RunModes = { ...services, unconfirmed: new Set() };
  addRoute(routes, "GET", "/workspace/:id/permissions/mode", "client", (context) =>
    showRunMode(context, runModes),
  );
  addRoute(routes, "PUT", "/workspace/:id/permissions/mode", "client", (context) =>
    changeRunMode(context, runModes),
  );
  addRoute(routes, "GET", "/workspace/:id/permissions/effective", "client", showEffectivePermissions);
}

async function showRunMode({ config, params }: RouteContext, runModes: RunModes): Promise<Response> {
  const state = await runModeState(await resolveWorkspace(config, params.id ?? ""), runModes);
  // Reading only reports the pending state and doesn't try to clear it. That takes another change
  // request, even one that sets the same mode.
  return jsonResponse({ ...state, refreshPending: runModes.unconfirmed.has(state.path) });
}

/**
 * The order matters: the mode is validated and the workspace checked before anyone is asked, the
 * checks are repeated after the approval, and the file is saved before the engine is refreshed.
 * Once saved, a failed refresh is reported as pending and the mode stays in the file.
 */
async function changeRunMode(context: RouteContext, runModes: RunModes): Promise<Response> {
  const { config } = context;
  const workspace = await beginWrite(context);
  const mode = await readMode(context);
  const { path } = await requireChangeable(config, workspace, runModes);
  const summary = APPROVAL_SUMMARIES[mode];
  await requireFileApproval(context, workspace, { action: ACTION, summary, path });

  return withEngineDirectoryFence(config, workspace, async () => {
    // The approval may have waited while a conversation began.
    await requireChangeable(config, workspace, runModes);
    const changed = await saveRunMode(context, workspace, mode, path);
    // Marked only if the file changed. Without a change, confirmRunMode answers "skipped", unless
    // an earlier change of this file is still unconfirmed.
    if (changed) runModes.unconfirmed.add(path);
    const refresh = await confirmRunMode(config, workspace, runModes, path);
    const deferred = refresh === "deferred";
    // The state is read again, so the answer shows what the file now holds. The pending text comes
    // last and thereby replaces a reason that the state may carry.
    return jsonResponse({
      ...(await runModeState(workspace, runModes)),
      changed,
      refresh,
      refreshPending: deferred,
      ...(deferred && { reason: REFRESH_PENDING }),
    });
  });
}

/**
 * Adds to the saved mode whether it can take effect here. The mode is read even where it is
 * unsupported, so clients still get it along with the reason.
 */
async function runModeState(workspace: WorkspaceInfo, runModes: RunModes) {
  const state = await readWorkspaceRunMode(workspace.path);
  // The v2 routing is tested first, so its text wins if both obstacles apply.
  const obstacle = isV2ChatRouting(runModes) ? "v2" : usesOwnDirectory(workspace) ? undefined : "directory";
  return obstacle ? { ...state, supported: false, reason: UNSUPPORTED[obstacle] } : state;
}

/** Conversations go to the second-generation engine, which knows no run mode. */
function isV2ChatRouting({ engineV2Preview }: RunModes): boolean {
  // Both are needed: routing that is switched on while the v2 engine isn't running leaves run
  // modes available.
  const { chatRouting, running } = engineV2Preview.status();
  return chatRouting && running;
}

/**
 * Refuses with 409 where run modes have no effect, and then requires an idle workspace. It returns
 * the state so that the caller learns the file's path without a second reading.
 */
async function requireChangeable(config: ServerConfig, workspace: WorkspaceInfo, runModes: RunModes) {
  const state = await runModeState(workspace, runModes);
  if (!state.supported) {
    throw new ApiError(409, "workspace_run_mode_unsupported", state.reason ?? UNSUPPORTED.directory);
  }
  await requireWorkspaceRunModeIdle(config, workspace);
  return state;
}

/**
 * Records the write even if the mode was already set, but announces a reload only for a real
 * change. Spreading false adds no member, so the entry then has no reload at all.
 */
async function saveRunMode(
  context: RouteContext,
  workspace: WorkspaceInfo,
  mode: RunMode,
  path: string,
): Promise<boolean> {
  const changed = await setWorkspaceRunMode(workspace.path, mode);
  await recordWrite(context, workspace, {
    action: ACTION,
    target: path,
    summary: `Set workspace run mode to ${mode}`,
    ...(changed && { reload: { reason: "config", trigger: buildConfigTrigger(path) } }),
  });
  return changed;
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
  // Taken off the list only after a successful refresh. A deferred one leaves the path in place,
  // and the next change request tries again.
  runModes.unconfirmed.delete(path);
  return "reloaded";
}

/** True when the engine runs with what the file says. */
async function refreshEngine(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  runModes: RunModes,
): Promise<boolean> {
  if (isV2ChatRouting(runModes)) return false;
  try {
    // Throws if the workspace is busy, which the catch below turns into false, so a busy workspace
    // defers the refresh.
    await requireWorkspaceRunModeIdle(config, workspace);
    await reloadOpencodeEngineInPlace(config, workspace, runModes.engineMcpState, {
      awaitPostRefreshSync: false,
    });
    // A finished reload isn't enough. The engine must also return a readable snapshot with a
    // governing agent before the file counts as confirmed.
    const snapshot = await readEngineSnapshot(config, workspace);
    const agent = snapshot && selectGoverningAgent(snapshot.agents, snapshot.defaultAgent);
    // The routing is looked at again, because it may have switched to v2 during the awaits above.
    return Boolean(agent) && !isV2ChatRouting(runModes);
  } catch {
    // Any failure counts as "not yet". The mode is already saved at this point, so an error would
    // wrongly suggest that nothing was changed.
    return false;
  }
}

async function showEffectivePermissions({ config, params }: RouteContext): Promise<Response> {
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
  // Keeps the three sources apart by name, next to the agent's own permissions as the engine
  // reports them, so that the summary can relate each row to them.
  const layers = { global: global.permission, tidewell: injected.permission, workspace: own.permission };
  return jsonResponse({
    agent: agent.name,
    rows: summarizeEffectivePermissions(agent.permission, layers),
    files,
  });
}

async function readMode({ request }: RouteContext): Promise<RunMode> {
  // Throws for a body that isn't an object, before the mode is compared. The comparisons below
  // also narrow the type to RunMode without a cast.
  const { mode } = ensurePlainObject(await readJsonBody(request));
  if (mode === "default" || mode === "approve" || mode === "run-everything") return mode;
  throw new ApiError(400, "invalid_payload", 'mode must be "default", "approve", or "run-everything"');
}

function usesOwnDirectory(workspace: WorkspaceInfo): boolean {
  if (workspace.workspaceType === "remote") return false;
  // Both sides are resolved, so that spelling doesn't matter: /w/app/ and /w/app count as the same
  // directory. A workspace without an engine directory falls back to its own path and passes.
  return resolve(resolveOpencodeDirectory(workspace) ?? workspace.path) === resolve(workspace.path);
}

async function readEngineSnapshot(
  config: ServerConfig,
  workspace: WorkspaceInfo,
): Promise<EffectiveEngineSnapshot | null> {
  const read = effectiveEngineReader(config, workspace);
  return validateEffectiveEngineSnapshot(await read(deadlineSignal(ENGINE_READ_LIMIT_MS)));
}

/**
 * For callers that can't go on without a snapshot: an unreadable one becomes a 502 here, whereas
 * refreshEngine merely takes it as unconfirmed.
 */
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
