// Brings the engine onto the current configuration. The engine keeps one instance for each folder; an instance
// that is disposed of is rebuilt from the files at the next request.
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
  /** Somebody asked for it: not skipped when the configuration file is unchanged. */
  manual?: boolean;
  /** Whether to wait until the fresh instance has its MCP entries again; default true. */
  awaitPostRefreshSync?: boolean;
  /** Something changed that only a new engine process takes up. */
  forceStandby?: boolean;
}

/**
 * Interrupts nothing that runs when the server owns the engine. `rolloverOutcomeApplied` tells whether the engine
 * reads the current configuration already.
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
 * For what holds in every workspace: besides the one that is reloaded already, all others read the configuration
 * again. Only with an engine of our own, for that interrupts nothing. Never fails: a folder may lie on a drive that is
 * not plugged in, which must not keep the rest from it.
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
    // A folder that the engine doesn't know yet will be read as it is then.
    return workspace.id !== reloadedId && target !== null && hasInstance(target.baseUrl, target.directory);
  });
  for (const workspace of others) {
    try {
      const { action } = await reloadOpencodeEngine(config, workspace, undefined, options);
      // A new process has read everything.
      if (action === "rolled_over") return;
    } catch (error) {
      createServerLogger(config).log("warn", `Engine reload failed for workspace ${workspace.id}.`, {
        "workspace.id": workspace.id,
        "engine.reload.failure": errorMessage(error),
      });
    }
  }
}

const READ_AGAIN_MS = 2000;

/**
 * After a skill or command was saved: the engine reads them once for each folder. Only with an engine of our own, for
 * that interrupts nothing; a busy one takes the change up later. Never fails.
 */
export async function haveFilesReadAgain(config: ServerConfig, workspace: WorkspaceInfo): Promise<void> {
  if (!enginePoolForConfig(config)) return;
  const options = { reason: "files_saved", manual: true, awaitPostRefreshSync: false };
  const reload = () => reloadOpencodeEngine(config, workspace, undefined, options);
  await withDeadline(READ_AGAIN_MS, reload).catch(() => {});
}

const MAX_REASON_CHARS = 4000;

/** The reason may quote what an engine printed that could not be started, so it is cleaned and cut. */
function reloadFailure(error: unknown): ApiError {
  if (error instanceof ApiError) return error;
  const cause = sanitizeDiagnosticString(errorMessage(error)).slice(0, MAX_REASON_CHARS);
  return new ApiError(502, "opencode_reload_failed", "OpenCode reload failed", { cause });
}

/** Most servers have started by then, and a prompt waits by itself. */
const ENTRIES_MS = 2000;

/** Ends what runs in the workspace's folder. */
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
  // A server that hangs is no reason to call the reload unfinished.
  if (options.awaitPostRefreshSync !== false) await withDeadline(ENTRIES_MS, () => refreshed).catch(() => {});
}

/**
 * What was known of an instance's MCP entries ends with it. Cleared a second time, since entries may have been
 * delivered to the old instance while it was being torn down.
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

/** The engine answers once the instance is gone. */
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
  // Clients restart an engine that is not reachable; one that is still tearing down must not be taken for that.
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
