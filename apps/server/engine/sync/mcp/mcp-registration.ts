// Brings the MCP entries that the server keeps for a workspace into the engine that is already running.
import { isDeepStrictEqual } from "node:util";
import { MAX_TIMER_MS } from "@tidewell/base/deadline.ts";
import { envNumber } from "@tidewell/base/env.ts";
import { ApiError, errorMessage } from "@tidewell/base/errors.ts";
import { createServerLogger } from "../../../platform/log/logger.ts";
import { CONNECT_MCP_SERVER_NAME_PREFIX } from "../../../platform/model/cloud-names.ts";
import type { ServerConfig, WorkspaceInfo } from "../../../platform/model/types.ts";
import { readEffectiveRuntimeOpencodeConfig } from "../../../platform/store/engine-config.ts";
import { runtimeMcpMap } from "../../../platform/store/engine-config-merge.ts";
import { callEngine, errorBody } from "../../calls/call.ts";
import { withEngineDirectoryFence } from "../../process/engine-directory-fence.ts";
import { type EngineTarget, engineTarget } from "../../proxy/connection.ts";
import { type McpEntryDelivery, registerRuntimeMcpEntry } from "./mcp-entry-registration.ts";
import {
  type EngineMcpEntryRegistration,
  type EngineMcpStanding,
  readEngineMcpStanding,
  recordEngineMcpSyncResult,
} from "./mcp-evidence.ts";
import {
  activeEngineMcpServerState,
  cancelDeferredEngineMcpSync,
  type EngineMcpServerState,
  type EngineMcpSyncFailure,
  reconcileEngineMcpWorkspaceIdentity,
} from "./mcp-state.ts";
import { blankMcpEntry, mayReceiveMcpEntries } from "./other-computers.ts";

export interface RuntimeMcpSyncOptions {
  /** Absent for all entries of the workspace. */
  onlyNames?: string[];
  /** Default true. */
  throwOnFailure?: boolean;
  /** On whose behalf the outcome is kept; absent for the server that runs now, null for nobody. */
  serverState?: EngineMcpServerState | null;
}

export interface RuntimeMcpSyncResult {
  status: "ok" | "failed" | "skipped";
  /** Every entry that was tried, failed ones included. */
  syncedNames: string[];
  failures: EngineMcpSyncFailure[];
}

const SKIPPED: RuntimeMcpSyncResult = { status: "skipped", syncedNames: [], failures: [] };
const DISCONNECT_TIMEOUT_MS = 15_000;

interface Pass {
  config: ServerConfig;
  workspace: WorkspaceInfo;
  onlyNames?: string[];
  /** Absent when nobody keeps the outcome. */
  recording: EngineMcpServerState | undefined;
  /** This pass was scheduled by one that had failed. */
  deferred: boolean;
  signal?: AbortSignal;
}

/** Passes for one workspace run one after another. */
export async function syncRuntimeMcpToOpencodeEngine(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  options: RuntimeMcpSyncOptions = {},
): Promise<RuntimeMcpSyncResult> {
  const { onlyNames, serverState, throwOnFailure = true } = options;
  const recording = activeEngineMcpServerState(config, serverState);
  // A pass over all entries makes up for whatever was put off.
  if (recording && !onlyNames) cancelDeferredEngineMcpSync(recording, workspace.id);
  const signal = serverState?.stopping.signal;
  const result = await runInTurn({ config, workspace, onlyNames, recording, deferred: false, signal });
  if (result.status === "failed" && throwOnFailure) {
    const message = `Failed to register MCPs with the engine: ${namesOf(result.failures)}`;
    throw new ApiError(502, "opencode_mcp_sync_failed", message, { failures: result.failures });
  }
  return result;
}

/** Has the engine drop the client of an entry that was removed. */
export async function disconnectMcpFromOpencodeEngine(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  name: string,
): Promise<void> {
  const target = mayReceiveMcpEntries(config, workspace) ? engineTarget(config, workspace) : null;
  if (!target) return;
  if (workspace.workspaceType === "remote") await blankMcpEntry(target, name, DISCONNECT_TIMEOUT_MS);
  const path = `/mcp/${encodeURIComponent(name)}/disconnect`;
  const { ok, status, text } = await callEngine(target, path, {
    method: "POST",
    timeoutMs: DISCONNECT_TIMEOUT_MS,
  });
  if (ok) return;
  const message = `Failed to disconnect MCP ${name} from the engine`;
  throw new ApiError(502, "opencode_mcp_disconnect_failed", message, { status, body: errorBody(text) });
}

function runInTurn(pass: Pass): Promise<RuntimeMcpSyncResult> {
  // The chain is the running server's even if the outcome is kept for nobody.
  const state = activeEngineMcpServerState(pass.config);
  if (!state) return runPass(pass);
  const signal = pass.signal ?? state.stopping.signal;
  return state.registrationChain.run(pass.workspace.id, () => runPass({ ...pass, signal }));
}

async function runPass(pass: Pass): Promise<RuntimeMcpSyncResult> {
  const { config, workspace, onlyNames, recording, signal } = pass;
  if (signal?.aborted) return SKIPPED;
  const isMeant = workspace.workspaceType !== "remote" || onlyNames !== undefined;
  if (!isMeant || !mayReceiveMcpEntries(config, workspace)) return SKIPPED;
  const start = recording && readEngineMcpStanding(config, recording, workspace);
  const target = engineTarget(config, workspace);
  if (!target || !URL.canParse(target.baseUrl)) return SKIPPED;

  const entries = await selectEntries(config, workspace, onlyNames);
  const registrations = await registerEntries(pass, target, entries, start?.evidence?.starting);
  if (signal?.aborted) return SKIPPED;
  for (const { name, later } of registrations) if (later && start) awaitStart(pass, start, name, later);
  if (recording && start && (entries.length > 0 || !onlyNames)) {
    recordEngineMcpSyncResult(config, recording, workspace, start, registrations, !onlyNames);
  }
  if (entries.length === 0) return SKIPPED;

  const failures = registrations.flatMap(({ failure }) => failure ?? []);
  if (failures.length > 0) {
    if (worthAnotherPass(registrations, pass.deferred)) scheduleDeferredEngineMcpSync(pass);
    // A busy session can hold entries back for hours: that is said once, not at every try.
    if (!pass.deferred || failures.some(({ deferredForActivity }) => !deferredForActivity)) {
      const message = `Engine MCP sync failed for workspace ${workspace.id}: ${namesOf(failures)}`;
      createServerLogger(config).log("warn", message, {
        "workspace.id": workspace.id,
        "mcp.failed": namesOf(failures),
      });
    }
  }
  const syncedNames = entries.map(([name]) => name);
  return { status: failures.length > 0 ? "failed" : "ok", syncedNames, failures };
}

async function selectEntries(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  onlyNames: string[] | undefined,
): Promise<[string, unknown][]> {
  const entries = runtimeMcpMap(await readEffectiveRuntimeOpencodeConfig(config, workspace.id));
  return Object.entries(entries).filter(
    ([name]) =>
      !name.startsWith(CONNECT_MCP_SERVER_NAME_PREFIX) &&
      (onlyNames === undefined || onlyNames.includes(name)),
  );
}

/** One at a time, so that other maintenance of the folder can come in between. */
async function registerEntries(
  pass: Pass,
  target: EngineTarget,
  entries: [string, unknown][],
  starting: Set<string> | undefined,
): Promise<EngineMcpEntryRegistration[]> {
  const { config, workspace, signal } = pass;
  const registrations: EngineMcpEntryRegistration[] = [];
  for (const [name, mcpConfig] of entries) {
    if (signal?.aborted) break;
    const delivery = { config, workspace, name, mcpConfig, starting, signal };
    const register = () => registerWithServingEngine(target, delivery);
    registrations.push(await withEngineDirectoryFence(config, workspace, register));
    await dropIfRemoved(pass, name);
  }
  return registrations;
}

/** The engine ignores the disconnect of a server that is still starting. */
async function dropIfRemoved({ config, workspace, signal }: Pass, name: string): Promise<void> {
  if (signal?.aborted || (await selectEntries(config, workspace, [name])).length > 0) return;
  await disconnectMcpFromOpencodeEngine(config, workspace, name).catch(() => {});
}

/** Keeps what the engine says at last of a slow server, and makes up for what became of its entry meanwhile. */
function awaitStart(
  pass: Pass,
  start: EngineMcpStanding,
  name: string,
  later: Promise<EngineMcpEntryRegistration>,
): void {
  const { config, workspace, recording: state } = pass;
  const { evidence } = start;
  if (!state || !evidence) return;
  evidence.starting.add(name);
  const conclude = async (registration: EngineMcpEntryRegistration) => {
    evidence.starting.delete(name);
    if (pass.signal?.aborted) return;
    const [entry] = await selectEntries(config, workspace, [name]);
    if (!entry) return dropIfRemoved(pass, name);
    // A rebuilt instance has been given its own entries.
    if (state.evidenceByWorkspace.get(workspace.id) !== evidence) return;
    const again = { ...pass, onlyNames: [name] };
    recordEngineMcpSyncResult(config, state, workspace, start, [registration], false);
    if (!isDeepStrictEqual(entry[1], registration.mcpConfig)) await runPass(again);
    else if (worthAnotherPass([registration], pass.deferred)) scheduleDeferredEngineMcpSync(again);
  };
  later
    .then((registration) => state.registrationChain.run(workspace.id, () => conclude(registration)))
    // Only the store can fail here, and the next pass reads it again.
    .catch(() => {});
}

/** What failed because another engine was taking over is tried with that one. */
async function registerWithServingEngine(
  known: EngineTarget,
  delivery: Omit<McpEntryDelivery, "target">,
): Promise<EngineMcpEntryRegistration> {
  const { config, workspace, signal } = delivery;
  const target = engineTarget(config, workspace) ?? known;
  const registration = await registerRuntimeMcpEntry({ ...delivery, target });
  const isReplaced = engineTarget(config, workspace)?.baseUrl !== target.baseUrl;
  if (!registration.failure || !isReplaced || signal?.aborted) return registration;
  return registerWithServingEngine(target, delivery);
}

/**
 * Entries held back for a busy session are tried until it is idle, and likewise while the engine waits for another
 * server; an engine that could not be reached, or failed, gets one more chance.
 */
function worthAnotherPass(registrations: EngineMcpEntryRegistration[], deferred: boolean): boolean {
  return registrations.some(({ failure, isEngineWaiting }) => {
    if (!failure) return false;
    if (deferred) return failure.deferredForActivity || isEngineWaiting;
    return failure.status === undefined || failure.status >= 500;
  });
}

/** One for each workspace: what it was to cover before is covered by the new one. */
function scheduleDeferredEngineMcpSync(pass: Pass): void {
  const { config, workspace, recording: state } = pass;
  // The server may have been stopped, or restarted, since the pass began.
  if (!state || activeEngineMcpServerState(config, state) === undefined) return;
  const evidence = reconcileEngineMcpWorkspaceIdentity(config, state, workspace);
  if (!evidence) return;

  const pending = evidence.deferredSync;
  const coversAll = !pass.onlyNames || (pending && !pending.onlyNames);
  const names = [...(pending?.onlyNames ?? []), ...(pass.onlyNames ?? [])];
  const onlyNames = coversAll ? undefined : [...new Set(names)];
  cancelDeferredEngineMcpSync(state, workspace.id);
  const delayMs = envNumber("TIDEWELL_MCP_SYNC_DEFERRED_DELAY_MS", 12_000, { allowZero: true });
  const timer = setTimeout(
    () => {
      // Evidence that is dropped takes its timer with it, so this is still the server and the record it was
      // set for; only the engine's address may have changed without notice.
      delete evidence.deferredSync;
      if (reconcileEngineMcpWorkspaceIdentity(config, state, workspace) !== evidence) return;
      if (evidence.sync?.status !== "ok") runDeferredSync({ ...pass, onlyNames });
    },
    Math.min(delayMs, MAX_TIMER_MS),
  ).unref();
  evidence.deferredSync = { timer, onlyNames };
}

function runDeferredSync(pass: Pass): void {
  const { config, workspace } = pass;
  const logger = createServerLogger(config);
  const attributes = { "workspace.id": workspace.id };
  if (!pass.deferred) {
    logger.log("info", `Running deferred engine MCP sync for workspace ${workspace.id}.`, attributes);
  }
  runInTurn({ ...pass, deferred: true }).catch((error) => {
    logger.log("warn", `Deferred engine MCP sync failed for workspace ${workspace.id}.`, {
      ...attributes,
      "mcp.failure.code": "deferred_runtime_mcp_sync_failed",
      "mcp.failure.message": errorMessage(error),
    });
  });
}

function namesOf(failures: EngineMcpSyncFailure[]): string {
  return failures.map(({ name }) => name).join(", ");
}
