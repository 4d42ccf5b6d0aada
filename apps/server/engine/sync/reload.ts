// Brings the engine onto the current configuration. The engine keeps one instance for each folder. After an instance
// was disposed of, the next request rebuilds it from the files.
import { withDeadline } from "@tidewell/base/deadline.ts";
import { envNumber } from "@tidewell/base/env.ts";
import { ApiError, errorMessage } from "@tidewell/base/errors.ts";
import { createServerLogger } from "../../platform/log/logger.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { sanitizeDiagnosticString } from "../../platform/redaction/diagnostic-text.ts";
import { callEngine, type EngineAnswer, type EngineCall, errorBody } from "../calls/call.ts";
import { hasInstance } from "../calls/instances.ts";
import { duringInstanceDisposal } from "../process/instance-disposal.ts";
import { engineInstanceReaperForConfig } from "../process/instance-reaper.ts";
import { enginePoolForConfig } from "../process/pool/for-config.ts";
import type { RolloverOutcome } from "../process/pool/types.ts";
import { type EngineTarget, engineTarget } from "../proxy/connection.ts";
import { postEngineRefreshSync } from "./mcp/mcp-refresh-queue.ts";
import {
  activeEngineMcpServerState,
  type EngineMcpServerState,
  invalidateEngineMcpWorkspace,
} from "./mcp/mcp-state.ts";

export interface EngineReloadOptions {
  /** Label for the log; default "engine_reload". */
  reason?: string;
  /** Set if somebody asked for the reload. It isn't skipped then, even if the configuration file is unchanged. */
  manual?: boolean;
  /** Whether to wait until the fresh instance has its MCP entries again; default true. */
  awaitPostRefreshSync?: boolean;
  /** Set if something has changed that only a new engine process takes up. */
  forceStandby?: boolean;
}

/**
 * Reloads the engine. If the server owns the engine, this interrupts nothing that runs. `rolloverOutcomeApplied` tells
 * by the result whether the engine already reads the current configuration.
 */
export async function reloadOpencodeEngine(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  serverState?: EngineMcpServerState,
  options: EngineReloadOptions = {},
): Promise<RolloverOutcome> {
  const pool = enginePoolForConfig(config);
  if (pool) {
    const request = { reason: "engine_reload", workspace, ...options };
    return pool.requestRollover(request).catch((error) => Promise.reject(reloadFailure(error)));
  }
  await reloadOpencodeEngineInPlace(config, workspace, serverState, options);
  return { action: "reloaded_in_place" };
}

/**
 * Reloads the other workspaces after a change that holds in all of them. Only for an engine of our own, where a reload
 * interrupts nothing. Never fails: a folder may lie on a drive that isn't plugged in, and the rest must be reloaded all
 * the same.
 */
export async function reloadOtherWorkspaces(
  config: ServerConfig,
  { id: reloadedId }: Pick<WorkspaceInfo, "id">,
  reason: string,
): Promise<void> {
  if (!enginePoolForConfig(config)) return;
  const options = { reason, manual: true, awaitPostRefreshSync: false };
  const others = config.workspaces.filter((workspace) => {
    const target = workspace.workspaceType === "remote" ? null : engineTarget(config, workspace);
    // Skip folders that the engine doesn't know yet. It will read their current settings at their first use.
    return workspace.id !== reloadedId && target !== null && hasInstance(target.baseUrl, target.directory);
  });
  for (const workspace of others) {
    try {
      const { action } = await reloadOpencodeEngine(config, workspace, undefined, options);
      // A new process has read the settings of all workspaces.
      if (action === "rolled_over") return;
    } catch (error) {
      createServerLogger(config).log("warn", `Engine reload failed for workspace ${workspace.id}.`, {
        "workspace.id": workspace.id,
        "engine.reload.failure": errorMessage(error),
      });
    }
  }
}

/** Longer than a new process takes to start. */
const READ_AGAIN_MS = 20_000;

/**
 * Has the engine read a folder's files again after one has changed, as it reads them only once. Only for an engine of our
 * own, where this interrupts nothing. A busy engine takes up the change later. Never fails.
 */
export async function haveFilesReadAgain(config: ServerConfig, workspace: WorkspaceInfo): Promise<void> {
  if (!enginePoolForConfig(config)) return;
  const options = { reason: "files_changed", manual: true, awaitPostRefreshSync: false };
  const reload = () => reloadOpencodeEngine(config, workspace, undefined, options);
  await withDeadline(READ_AGAIN_MS, reload).catch(() => {});
}

const MAX_REASON_CHARS = 4000;

/**
 * Makes the error for a failed reload. The reason may quote the output of an engine that didn't start, so it is cleaned
 * and cut.
 */
function reloadFailure(error: unknown): ApiError {
  if (error instanceof ApiError) return error;
  const cause = sanitizeDiagnosticString(errorMessage(error)).slice(0, MAX_REASON_CHARS);
  return new ApiError(502, "opencode_reload_failed", "OpenCode reload failed", { cause });
}

/**
 * How long a reload waits for the MCP entries. Most servers have started by then, and a prompt waits for the others
 * itself.
 */
const ENTRIES_MS = 2000;

/** Disposes of the instance for the workspace's folder, which ends everything that runs there. */
export async function reloadOpencodeEngineInPlace(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  serverState?: EngineMcpServerState,
  options: Pick<EngineReloadOptions, "awaitPostRefreshSync"> = {},
): Promise<void> {
  const state = activeEngineMcpServerState(config, serverState);
  const dispose = () => disposeForReload(config, workspace, state?.stopping.signal);
  const target = await withoutMcpEvidence(state, workspace.id, dispose);
  if (workspace.workspaceType !== "remote" && target.directory !== null) {
    const { directory, baseUrl: engineBaseUrl } = target;
    engineInstanceReaperForConfig(config)?.noteUsed({ directory, engineBaseUrl, workspaceId: workspace.id });
  }
  const refreshed = postEngineRefreshSync(config, workspace, serverState ?? state ?? null);
  // Don't call the reload unfinished because an MCP server hangs.
  if (options.awaitPostRefreshSync !== false) await withDeadline(ENTRIES_MS, () => refreshed).catch(() => {});
}

/**
 * Disposes of an instance, and forgets what was known of its MCP entries. Forgets it twice, as entries may be delivered
 * to the old instance during the disposal.
 */
export async function withoutMcpEvidence<T>(
  state: EngineMcpServerState | undefined,
  workspaceId: string,
  dispose: () => Promise<T>,
): Promise<T> {
  if (!state) return dispose();
  invalidateEngineMcpWorkspace(state, workspaceId);
  try {
    return await dispose();
  } finally {
    invalidateEngineMcpWorkspace(state, workspaceId);
  }
}

/** Resolves when the instance is gone, as the engine answers only then. */
export function disposeEngineInstance(
  config: ServerConfig,
  target: EngineTarget,
  options: Pick<EngineCall, "signal" | "onTimeout"> = {},
): Promise<EngineAnswer> {
  const timeoutMs = envNumber("TIDEWELL_ENGINE_DISPOSE_TIMEOUT_MS", 30_000);
  return duringInstanceDisposal(config, target.directory, () =>
    callEngine(target, "/instance/dispose", { method: "POST", timeoutMs, ...options }),
  );
}

async function disposeForReload(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  signal: AbortSignal | undefined,
): Promise<EngineTarget> {
  const target = engineTarget(config, workspace);
  if (!target) {
    throw new ApiError(400, "opencode_unconfigured", "OpenCode base URL is missing for this workspace");
  }
  const { baseUrl } = target;
  if (!URL.canParse(baseUrl)) throw new ApiError(400, "opencode_url_invalid", "OpenCode base URL is invalid");
  // Report a slow disposal with an error of its own. Clients would restart an engine that isn't reachable.
  const timedOut = () =>
    new ApiError(
      504,
      "opencode_reload_timeout",
      "OpenCode dispose did not complete in time; the reload stays pending",
      { baseUrl },
    );
  const answer = await disposeEngineInstance(config, target, { signal, onTimeout: timedOut }).catch(
    (error) => {
      if (error instanceof ApiError) throw error;
      const message = "OpenCode engine is not reachable; a full engine restart is required";
      throw new ApiError(503, "opencode_engine_unreachable", message, {
        baseUrl,
        cause: errorMessage(error),
      });
    },
  );
  if (!answer.ok) {
    const { status, text } = answer;
    throw new ApiError(502, "opencode_reload_failed", "OpenCode reload failed", {
      status,
      body: errorBody(text),
    });
  }
  return target;
}
