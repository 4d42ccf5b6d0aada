// Delivers a workspace's MCP entries to an engine that is already running.
import { isDeepStrictEqual } from "node:util";
import { MAX_TIMER_MS, sleep, withDeadline } from "@tidewell/base/deadline.ts";
import { envNumber } from "@tidewell/base/env.ts";
import { ApiError, errorMessage } from "@tidewell/base/errors.ts";
import { ensurePlainObject } from "@tidewell/base/values.ts";
import { createServerLogger } from "../../../platform/log/logger.ts";
import { CONNECT_MCP_SERVER_NAME_PREFIX } from "../../../platform/model/cloud-names.ts";
import type { ServerConfig, WorkspaceInfo } from "../../../platform/model/types.ts";
import { readEffectiveRuntimeOpencodeConfig } from "../../../platform/store/engine-config.ts";
import { mcpEntryOfFile, runtimeMcpMap } from "../../../platform/store/engine-config-merge.ts";
import { callEngine, errorBody, readEngineJson } from "../../calls/call.ts";
import { withEngineDirectoryFence } from "../../process/engine-directory-fence.ts";
import { enginePoolForConfig } from "../../process/pool/for-config.ts";
import { type EngineTarget, engineTarget } from "../../proxy/connection.ts";
import { heldBackServers, startsByItself } from "./held-back-servers.ts";
import { accepted, registerRuntimeMcpEntry } from "./mcp-entry-registration.ts";
import {
  type EngineMcpStanding,
  keepEngineMcpEntries,
  readEngineMcpStanding,
  recordEngineMcpRegistration,
} from "./mcp-evidence.ts";
import { mcpRegistrationFingerprint } from "./mcp-fingerprint.ts";
import {
  activeEngineMcpServerState,
  cancelDeferredEngineMcpSync,
  type EngineMcpEntryRegistration,
  type EngineMcpServerState,
  type EngineMcpSyncFailure,
  reconcileEngineMcpWorkspaceIdentity,
  type StartingMcpEntry,
  type WorkspaceMcpEvidence,
} from "./mcp-state.ts";
import { blankMcpEntry, mayReceiveMcpEntries } from "./other-computers.ts";

export interface RuntimeMcpSyncOptions {
  /** The names of the entries to deliver. Default: all entries of the workspace. */
  onlyNames?: string[];
  /** Default true. */
  throwOnFailure?: boolean;
  /** The server for which the outcome is kept. Default: the one that runs now. Null means nobody. */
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
/** How long a delivery waits for the engine's answers. Most servers have their tools by then. */
const ANSWER_WAIT_MS = 15_000;
/** The limits for reading the engine's settings. The engine has to build the folder's instance first. */
const SETTINGS = { timeoutMs: 60_000, maxBytes: 8 * 1024 * 1024 };
const SETTINGS_READS = 8;
const SETTINGS_PAUSE_MS = 250;

interface Pass {
  config: ServerConfig;
  workspace: WorkspaceInfo;
  onlyNames?: string[] | undefined;
  /** The server that keeps the outcome. Undefined if nobody does. */
  recording: EngineMcpServerState | undefined;
  /** True if an earlier pass had failed, and scheduled this one. */
  deferred: boolean;
  signal?: AbortSignal;
}

/**
 * Delivers the entries, and waits a while for the engine's answers. A server that is still starting then goes on doing
 * so.
 */
export async function syncRuntimeMcpToOpencodeEngine(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  options: RuntimeMcpSyncOptions = {},
): Promise<RuntimeMcpSyncResult> {
  const { onlyNames, serverState, throwOnFailure = true } = options;
  const recording = activeEngineMcpServerState(config, serverState);
  // Cancel what was put off, as a pass over all entries makes up for it.
  if (recording && !onlyNames) cancelDeferredEngineMcpSync(recording, workspace.id);
  const signal = (serverState ?? activeEngineMcpServerState(config))?.stopping.signal;
  const result = await runPass({ config, workspace, onlyNames, recording, deferred: false, signal });
  if (result.status === "failed" && throwOnFailure) {
    const message = `Failed to register MCPs with the engine: ${namesOf(result.failures)}`;
    throw new ApiError(502, "opencode_mcp_sync_failed", message, { failures: result.failures });
  }
  return result;
}

/** Delivers all entries without waiting for any answer. Failures show only in the workspace's record. */
export async function handOverRuntimeMcp(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  recording: EngineMcpServerState,
): Promise<void> {
  const pass = { config, workspace, recording, deferred: false, signal: recording.stopping.signal };
  await inTurn(pass, () => handOver(pass));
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

async function runPass(pass: Pass): Promise<RuntimeMcpSyncResult> {
  const { config, workspace, deferred, signal } = pass;
  const { entries, dropped } = await inTurn(pass, () => handOver(pass));
  const registrations = await answersInTime(entries, dropped ?? signal);
  if (signal?.aborted || entries.length === 0) return SKIPPED;

  const failures = registrations.flatMap(({ failure }) => failure ?? []);
  // Warn only once about entries that a busy session holds back, which can last for hours.
  if (
    failures.length > 0 &&
    !(deferred && failures.every(({ deferredForActivity }) => deferredForActivity))
  ) {
    const message = `Engine MCP sync failed for workspace ${workspace.id}: ${namesOf(failures)}`;
    createServerLogger(config).log("warn", message, {
      "workspace.id": workspace.id,
      "mcp.failed": namesOf(failures),
    });
  }
  const syncedNames = entries.map(({ name }) => name);
  return { status: failures.length > 0 ? "failed" : "ok", syncedNames, failures };
}

/**
 * Runs the workspace's deliveries one after another. Always uses the chain of the running server, even if the outcome
 * is kept for nobody.
 */
function inTurn<T>({ config, workspace }: Pass, work: () => Promise<T>): Promise<T> {
  const state = activeEngineMcpServerState(config);
  return state ? state.registrationChain.run(workspace.id, work) : work();
}

interface HandedOver {
  entries: StartingMcpEntry[];
  /** Fires when the engine or its instance has been replaced. Whoever replaced it also sees to a new delivery. */
  dropped?: AbortSignal;
}

/** Sends all entries at once, without waiting for answers. A server that hangs then holds up nobody. */
async function handOver(pass: Pass): Promise<HandedOver> {
  const { config, workspace, onlyNames, recording, signal } = pass;
  const isMeant = workspace.workspaceType !== "remote" || onlyNames !== undefined;
  if (signal?.aborted || !isMeant || !mayReceiveMcpEntries(config, workspace)) return { entries: [] };
  const start = recording && readEngineMcpStanding(config, recording, workspace);
  const target = engineTarget(config, workspace);
  if (!target || !URL.canParse(target.baseUrl)) return { entries: [] };

  const evidence = start?.evidence;
  if (evidence && !onlyNames) evidence.ofFiles ??= await serversOfFiles(config, target, signal);
  const selected = await runtimeMcpEntries(config, workspace, onlyNames);
  if (evidence && !onlyNames) keepEngineMcpEntries(evidence, new Set(selected.map(([name]) => name)));
  const entries = await withEngineDirectoryFence(config, workspace, async () =>
    selected.map(([name, mcpConfig]) => deliver(pass, start, target, name, mcpConfig)),
  );
  if (evidence?.ofFiles && !onlyNames) evidence.isHandedOver = true;
  return { entries, dropped: evidence?.dropped.signal };
}

/**
 * Returns the held back servers of the engine's files. Undefined if the engine doesn't tell: the next delivery asks
 * again.
 */
async function serversOfFiles(
  config: ServerConfig,
  target: EngineTarget,
  signal: AbortSignal | undefined,
): Promise<WorkspaceMcpEvidence["ofFiles"]> {
  // Ask only an engine of our own. No other engine has the plugin that holds servers back.
  if (!enginePoolForConfig(config)) return new Map();
  const read = () => readEngineJson(target, "/config", { ...SETTINGS, signal });
  let settings = await read().catch(() => undefined);
  // Ask again if the engine answers without its plugins. It does so while the programs of a disposed instance are
  // ending.
  for (let again = 1; again < SETTINGS_READS && startsByItself(settings); again += 1) {
    await sleep(SETTINGS_PAUSE_MS, signal);
    settings = await read().catch(() => undefined);
  }
  return settings === undefined ? undefined : heldBackServers(settings);
}

/**
 * Returns the workspace's entries, with those for all workspaces and those of the engine's files. An entry of a file
 * gives way to any other one of the same name.
 */
export async function runtimeMcpEntries(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  onlyNames?: string[],
): Promise<[string, unknown][]> {
  // Read the evidence first, as the instance may be replaced while the store is read.
  const { ofFiles = [] } = activeEngineMcpServerState(config)?.evidenceByWorkspace.get(workspace.id) ?? {};
  const runtime = await readEffectiveRuntimeOpencodeConfig(config, workspace.id);
  const found = [...ofFiles]
    .map(([name, entry]) => [name, mcpEntryOfFile(runtime, name, entry)] as const)
    // The engine starts none of them by itself, so it is told of one that is off only when the person has switched it.
    .filter(([, entry]) => onlyNames !== undefined || ensurePlainObject(entry).enabled !== false);
  return [...new Map([...found, ...Object.entries(runtimeMcpMap(runtime))])].filter(
    ([name]) =>
      !name.startsWith(CONNECT_MCP_SERVER_NAME_PREFIX) &&
      (onlyNames === undefined || onlyNames.includes(name)),
  );
}

function deliver(
  pass: Pass,
  start: EngineMcpStanding | undefined,
  target: EngineTarget,
  name: string,
  mcpConfig: unknown,
): StartingMcpEntry {
  const { config, workspace } = pass;
  const { starting, dropped } = start?.evidence ?? {};
  const earlier = starting?.get(name);
  // Join the delivery of an equal entry. A changed entry doesn't wait for the earlier one, which may hang for minutes.
  if (earlier && isDeepStrictEqual(earlier.mcpConfig, mcpConfig)) return earlier;
  let givenAt: number | undefined;
  const onGiven = () => {
    givenAt ??= performance.now();
  };
  // Stop trying when the instance is replaced. A later attempt would replace the server that the new instance was
  // given.
  const signal = dropped?.signal ?? pass.signal;
  const isLatest = () => !starting || starting.get(name) === entry;
  const delivery = { config, workspace, target, name, mcpConfig, signal, onGiven, isLatest };
  const answer = registerRuntimeMcpEntry(delivery).then(async (registration) => {
    const { next } = await inTurn(pass, () => {
      if (isLatest()) starting?.delete(name);
      return conclude(pass, start, target, registration);
    });
    return next?.answer ?? registration;
  });
  // Ignore a failure here. Only the store can fail, and the next pass reads it again.
  answer.catch(() => {});
  const entry = { name, mcpConfig, answer, givenAt: () => givenAt };
  starting?.set(name, entry);
  return entry;
}

/** Records the engine's answer, and makes up for changes of the entry since it was sent. */
async function conclude(
  pass: Pass,
  start: EngineMcpStanding | undefined,
  target: EngineTarget,
  registration: EngineMcpEntryRegistration,
): Promise<{ next?: StartingMcpEntry }> {
  const { config, workspace, recording: state, signal } = pass;
  const { name, mcpConfig } = registration;
  if (signal?.aborted) return {};
  // Ignore a server of the engine's files if the engine or its instance was replaced. The files are then read anew.
  const { ofFiles, dropped } = start?.evidence ?? {};
  if (dropped?.signal.aborted && ofFiles?.has(name)) return {};
  const [stored] = await runtimeMcpEntries(config, workspace, [name]);
  // Disconnect a removed entry again. The engine ignores a disconnect while the server is still starting.
  if (!stored) await disconnectMcpFromOpencodeEngine(config, workspace, name).catch(() => {});
  const serving = engineTarget(config, workspace);
  if (stored && registration.failure && serving && serving.baseUrl !== target.baseUrl) {
    const standing = state && readEngineMcpStanding(config, state, workspace);
    return { next: deliver(pass, standing, serving, name, stored[1]) };
  }
  // Record nothing for a rebuilt instance, which has been given its own entries.
  if (!stored || !state || !start || state.evidenceByWorkspace.get(workspace.id) !== start.evidence)
    return {};
  recordEngineMcpRegistration(config, state, workspace, start, registration);
  if (registration.status === "connected") state.hanging.delete(mcpRegistrationFingerprint(mcpConfig) ?? "");
  // Send a changed entry again. Of two starts, the one that ends last stays in the engine.
  if (!isDeepStrictEqual(stored[1], mcpConfig)) {
    return { next: deliver(pass, start, target, name, stored[1]) };
  }
  if (worthAnotherPass(registration, pass.deferred)) scheduleDeferredEngineMcpSync(pass, state, name);
  return {};
}

/**
 * Waits a while for all answers. An entry whose server is still starting counts as accepted, and its outcome is
 * recorded later.
 */
async function answersInTime(
  entries: StartingMcpEntry[],
  signal: AbortSignal | undefined,
): Promise<EngineMcpEntryRegistration[]> {
  const answers = new Map<string, EngineMcpEntryRegistration>();
  const all = () => Promise.all(entries.map(async ({ name, answer }) => answers.set(name, await answer)));
  await withDeadline(ANSWER_WAIT_MS, all, { signal }).catch(() => {});
  return entries.map((entry) => answers.get(entry.name) ?? accepted(entry));
}

/**
 * Whether to try an entry again later. If a busy session holds it back, or the engine waits for another server, it is
 * tried until that is over. If the engine failed or could not be reached, it is tried once more.
 */
function worthAnotherPass(
  { failure, isEngineWaiting = false }: EngineMcpEntryRegistration,
  deferred: boolean,
): boolean {
  if (!failure) return false;
  if (deferred) return failure.deferredForActivity ?? isEngineWaiting;
  return failure.status === undefined || failure.status >= 500;
}

/** Schedules a further pass, one for each workspace. A new pass includes the entries of the one that it replaces. */
function scheduleDeferredEngineMcpSync(pass: Pass, state: EngineMcpServerState, name: string): void {
  const { config, workspace } = pass;
  // Schedule nothing if the server has been stopped or restarted since the pass began.
  if (activeEngineMcpServerState(config, state) === undefined) return;
  const evidence = reconcileEngineMcpWorkspaceIdentity(config, state, workspace);
  if (!evidence) return;

  const onlyNames = [...new Set([...(evidence.deferredSync?.onlyNames ?? []), name])];
  cancelDeferredEngineMcpSync(state, workspace.id);
  const delayMs = envNumber("TIDEWELL_MCP_SYNC_DEFERRED_DELAY_MS", 12_000, { allowZero: true });
  const timer = setTimeout(
    () => {
      // Check whether the engine's address has changed, which happens without notice. Nothing else can have changed, as
      // dropped evidence takes its timer with it.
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
  runPass({ ...pass, deferred: true }).catch((error) => {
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
