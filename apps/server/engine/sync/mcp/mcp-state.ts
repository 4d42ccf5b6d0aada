// Holds what a running server knows about the MCP servers in its engine: what was delivered, what the engine said of
// each server, and which engine process that was. All of this stays in memory.
import { setMaxListeners } from "node:events";
import { hashToken } from "@tidewell/base/digests.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import type { JsonRecord } from "@tidewell/base/values.ts";
import { perConfig } from "../../../platform/model/per-config.ts";
import type { ServerConfig, WorkspaceInfo } from "../../../platform/model/types.ts";
import { engineCallUrl } from "../../calls/call.ts";
import type { TrustedEngine } from "../../process/pool/types.ts";
import { engineTarget } from "../../proxy/connection.ts";
import { LatestTrailingWorkQueue } from "./latest-trailing-work-queue.ts";

export type EngineMcpStatus =
  "connected" | "disabled" | "failed" | "needs-auth" | "needs-client-registration";

/** An entry that did not reach the engine. Clients see this, so it never contains the engine's own words. */
export interface EngineMcpSyncFailure {
  name: string;
  /** The status of the engine's refusal, or 503 if the server held the entry back. */
  status?: number;
  registrationStatus?: "failed";
  message: string;
  deferredForActivity?: true;
}

/** The outcome of handing one entry to the engine. */
export interface EngineMcpEntryRegistration {
  name: string;
  /** The entry itself, as stored. */
  mcpConfig: unknown;
  /** Null when the engine took the entry without saying how it is. */
  status: EngineMcpStatus | null;
  source: "engine_status" | "transport_failure";
  errorSummary: string | null;
  failure: EngineMcpSyncFailure | null;
  /** True if the engine didn't answer in time. It tells no status while a server of its own files is starting. */
  isEngineWaiting?: boolean;
}

/** The outcome of the last delivery to a workspace's engine. */
export interface EngineMcpSyncState {
  status: "ok" | "failed";
  at: number;
  failures: EngineMcpSyncFailure[];
}

/** What the engine said of one entry, and when. */
export interface EngineMcpRegistrationRecord {
  /** The fingerprint of the entry that the engine spoke of. */
  fingerprint: string;
  /** Whether exactly this entry was handed to the engine. The status alone doesn't prove that. */
  configDelivered: boolean;
  status: EngineMcpStatus;
  source: "engine_status" | "transport_failure";
  errorSummary: string | null;
  registrationIdentity: string;
  recordedAt: number;
}

/** What is known of one engine connection. Another connection, or a rebuilt instance, gets a fresh record. */
export interface WorkspaceMcpEvidence {
  connectionIdentity: string;
  sync: EngineMcpSyncState | null;
  registrations: Map<string, EngineMcpRegistrationRecord>;
  /** The servers of the engine's files, by name. They are the same for as long as the folder's instance lasts. */
  ofFiles?: ReadonlyMap<string, JsonRecord>;
  /** Whether every entry has been sent to this engine. Some answers may still be missing. */
  isHandedOver: boolean;
  /** Entries that the engine has been given and has not answered for yet. */
  starting: Map<string, StartingMcpEntry>;
  /** Names of servers whose tools have changed since the last turn: they may have ended. */
  changed: Set<string>;
  /** When changed servers were last looked at, by `performance.now()`. */
  lookedAt: number;
  /** When failed servers were last started again, by `performance.now()`. */
  triedAgainAt: number;
  /** Names of servers that are being started once more. */
  restarting: Set<string>;
  /** Fires when the record is dropped. Nobody has to wait for this engine's answers any more. */
  dropped: AbortController;
  deferredSync?: DeferredEngineMcpSync;
}

export interface StartingMcpEntry {
  name: string;
  mcpConfig: unknown;
  answer: Promise<EngineMcpEntryRegistration>;
  /** Returns when the engine got the entry. Until then, it may still be building the folder's instance. */
  givenAt: () => number | undefined;
}

export interface DeferredEngineMcpSync {
  timer: NodeJS.Timeout;
  onlyNames: string[];
}

export interface EngineMcpServerState {
  evidenceByWorkspace: Map<string, WorkspaceMcpEvidence>;
  /** Queues whole refreshes, by workspace. */
  refreshSyncQueue: LatestTrailingWorkQueue;
  /**
   * Orders the work that hands entries to an engine or takes them away, by workspace. Such work never waits for an MCP
   * server.
   */
  registrationChain: KeyedChain;
  /** Fingerprints of entries whose server was waited for in vain and has not connected since. */
  hanging: Set<string>;
  /** Ends what is under way when the server stops. */
  stopping: AbortController;
}

interface TrustedOpencodeProcess {
  endpoint: string;
  identityHash: string;
  /** Tells two registrations of the same identity apart if there was another one in between. */
  generation: number;
  isAlive: () => boolean;
}

const states = perConfig<EngineMcpServerState>();
const trustedProcesses = perConfig<TrustedOpencodeProcess>();
let trustedGeneration = 0;

/**
 * Makes the state for a server that starts. Running work of the state before goes on, and new work queues behind it.
 */
export function beginEngineMcpServerState(config: ServerConfig): EngineMcpServerState {
  const previous = states.get(config);
  if (previous) clearEngineMcpServerEvidence(previous);
  const stopping = new AbortController();
  // Allow any number of listeners. Node would take those of many workspaces for a leak.
  setMaxListeners(Infinity, stopping.signal);
  const state: EngineMcpServerState = {
    refreshSyncQueue: new LatestTrailingWorkQueue(),
    registrationChain: new KeyedChain(),
    hanging: new Set(),
    stopping,
    ...previous,
    evidenceByWorkspace: new Map(),
  };
  states.set(config, state);
  return state;
}

/** Drops the state when its server stops, or has failed to start. Nothing that was begun for the state outlives it. */
export function invalidateEngineMcpServerState(config: ServerConfig, state: EngineMcpServerState): void {
  clearEngineMcpServerEvidence(state);
  if (states.get(config) !== state) return;
  states.delete(config);
  state.stopping.abort(new Error("The server is stopping"));
}

/**
 * Returns the current state if the caller names this state, or none. Returns undefined if the caller's state has been
 * replaced, or if the caller wants no state (null).
 */
export function activeEngineMcpServerState(
  config: ServerConfig,
  candidate?: EngineMcpServerState | null,
): EngineMcpServerState | undefined {
  const current = states.get(config);
  return candidate === undefined || candidate === current ? current : undefined;
}

export function invalidateEngineMcpWorkspace(state: EngineMcpServerState, workspaceId: string): void {
  cancelDeferredEngineMcpSync(state, workspaceId);
  state.evidenceByWorkspace.get(workspaceId)?.dropped.abort();
  state.evidenceByWorkspace.delete(workspaceId);
}

export function cancelDeferredEngineMcpSync(state: EngineMcpServerState, workspaceId: string): void {
  const evidence = state.evidenceByWorkspace.get(workspaceId);
  clearTimeout(evidence?.deferredSync?.timer);
  delete evidence?.deferredSync;
}

/**
 * Returns the evidence for the engine that the workspace reaches now, or undefined without an engine. Evidence for
 * another engine, folder or credential is dropped for good.
 */
export function reconcileEngineMcpWorkspaceIdentity(
  config: ServerConfig,
  state: EngineMcpServerState,
  workspace: WorkspaceInfo,
): WorkspaceMcpEvidence | undefined {
  const connectionIdentity = engineMcpConnectionIdentity(config, workspace);
  const known = state.evidenceByWorkspace.get(workspace.id);
  if (known && known.connectionIdentity === connectionIdentity) return known;
  invalidateEngineMcpWorkspace(state, workspace.id);
  if (connectionIdentity === null) return undefined;
  const fresh: WorkspaceMcpEvidence = {
    connectionIdentity,
    sync: null,
    registrations: new Map(),
    isHandedOver: false,
    starting: new Map(),
    changed: new Set(),
    lookedAt: Number.NEGATIVE_INFINITY,
    triedAgainAt: Number.NEGATIVE_INFINITY,
    restarting: new Set(),
    dropped: new AbortController(),
  };
  state.evidenceByWorkspace.set(workspace.id, fresh);
  return fresh;
}

/**
 * Notes the engine process that this server launched itself. `identity` is unique to one run of the process. Evidence
 * is kept only of what such an engine says.
 */
export function registerTrustedOpencodeProcess(config: ServerConfig, engine: TrustedEngine): void {
  const endpoint = processEndpoint(engine.baseUrl);
  const identity = engine.identity.trim();
  if (!endpoint || !identity) {
    clearTrustedOpencodeProcess(config);
    return;
  }

  const identityHash = hashToken(identity);
  const { isAlive } = engine;
  const known = trustedProcesses.get(config);
  if (known?.endpoint === endpoint && known.identityHash === identityHash) {
    trustedProcesses.set(config, { ...known, isAlive });
    return;
  }
  trustedGeneration += 1;
  trustedProcesses.set(config, { endpoint, identityHash, generation: trustedGeneration, isAlive });
  clearCurrentEvidence(config);
}

/**
 * Forgets the noted process. With an identity, only if it is still that process, as a later one may have taken its
 * place.
 */
export function clearTrustedOpencodeProcess(config: ServerConfig, expectedIdentity?: string): void {
  const known = trustedProcesses.get(config);
  if (!known) return;
  if (expectedIdentity !== undefined && hashToken(expectedIdentity.trim()) !== known.identityHash) return;
  trustedProcesses.delete(config);
  clearCurrentEvidence(config);
}

/** Identifies the engine's address, the workspace's folder and the credentials. Changes with any of them. */
export function engineMcpConnectionIdentity(config: ServerConfig, workspace: WorkspaceInfo): string | null {
  const target = engineTarget(config, workspace);
  if (!target || !URL.canParse(target.baseUrl)) return null;
  return hashToken(JSON.stringify([engineCallUrl(target, "/mcp"), target.authHeader ?? null]));
}

/** Identifies the engine process, too. Returns null unless this server launched the process, and it is alive. */
export function engineMcpRegistrationIdentity(config: ServerConfig, workspace: WorkspaceInfo): string | null {
  const process = liveTrustedProcess(config);
  const connectionIdentity = engineMcpConnectionIdentity(config, workspace);
  if (!process || !connectionIdentity) return null;
  if (processEndpoint(engineTarget(config, workspace)?.baseUrl) !== process.endpoint) return null;
  return hashToken(JSON.stringify([connectionIdentity, process.generation, process.identityHash]));
}

/** Returns the noted process if it is alive. A dead engine takes all evidence with it. */
function liveTrustedProcess(config: ServerConfig): TrustedOpencodeProcess | undefined {
  const known = trustedProcesses.get(config);
  if (!known) return undefined;
  try {
    if (known.isAlive()) return known;
  } catch {
    // Treat the process as dead.
  }
  clearTrustedOpencodeProcess(config);
  return undefined;
}

function processEndpoint(baseUrl: string | undefined): string | undefined {
  if (!baseUrl || !URL.canParse(baseUrl)) return undefined;
  const url = new URL(baseUrl);
  return `${url.protocol}//${url.username}:${url.password}@${url.host}`;
}

function clearCurrentEvidence(config: ServerConfig): void {
  const state = states.get(config);
  if (state) clearEngineMcpServerEvidence(state);
}

function clearEngineMcpServerEvidence(state: EngineMcpServerState): void {
  for (const workspaceId of [...state.evidenceByWorkspace.keys()]) {
    invalidateEngineMcpWorkspace(state, workspaceId);
  }
}
