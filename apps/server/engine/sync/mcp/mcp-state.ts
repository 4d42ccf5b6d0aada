// What one running server knows about the MCP servers in its engine: what was delivered, what the engine said
// of each, and which engine process that was. All of it in memory only, and never told to anybody.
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

/** An entry that did not reach the engine. The engine's own words never stand here: clients see this. */
export interface EngineMcpSyncFailure {
  name: string;
  /** That of the engine's refusal, or 503 when the server held the entry back. */
  status?: number;
  registrationStatus?: "failed";
  message: string;
  deferredForActivity?: true;
}

/** How handing one entry to the engine went. */
export interface EngineMcpEntryRegistration {
  name: string;
  /** The entry itself, as stored. */
  mcpConfig: unknown;
  /** Null when the engine took the entry without saying how it is. */
  status: EngineMcpStatus | null;
  source: "engine_status" | "transport_failure";
  errorSummary: string | null;
  failure: EngineMcpSyncFailure | null;
  /** The engine tells no status while a server of its own files is starting. */
  isEngineWaiting?: boolean;
}

/** How the last delivery to a workspace's engine went. */
export interface EngineMcpSyncState {
  status: "ok" | "failed";
  at: number;
  failures: EngineMcpSyncFailure[];
}

/** What the engine said of one entry, and when. */
export interface EngineMcpRegistrationRecord {
  /** Of the entry that it was said of. */
  fingerprint: string;
  /** Whether exactly this entry was handed to the engine; its status alone does not prove that. */
  configDelivered: boolean;
  status: EngineMcpStatus;
  source: "engine_status" | "transport_failure";
  errorSummary: string | null;
  registrationIdentity: string;
  recordedAt: number;
}

/** Holds for one engine connection; a different one, or a rebuilt instance, gets a fresh record. */
export interface WorkspaceMcpEvidence {
  connectionIdentity: string;
  sync: EngineMcpSyncState | null;
  registrations: Map<string, EngineMcpRegistrationRecord>;
  /** By name, the servers of the engine's files, which it has for as long as the folder's instance lasts. */
  ofFiles?: ReadonlyMap<string, JsonRecord>;
  /** Every entry has been on its way to this engine; the answers may be to come. */
  isHandedOver: boolean;
  /** Entries that the engine has been given and has not answered for yet. */
  starting: Map<string, StartingMcpEntry>;
  /** Names of servers whose tools have changed since the last turn: they may have ended. */
  changed: Set<string>;
  /** When it was last seen to them, by `performance.now()`. */
  lookedAt: number;
  /** Fires when the record is dropped: nobody need wait for this engine's answers any more. */
  dropped: AbortController;
  deferredSync?: DeferredEngineMcpSync;
}

export interface StartingMcpEntry {
  name: string;
  mcpConfig: unknown;
  answer: Promise<EngineMcpEntryRegistration>;
  /** When the engine got it; before that it may still be building the folder's instance. */
  givenAt: () => number | undefined;
}

export interface DeferredEngineMcpSync {
  timer: NodeJS.Timeout;
  onlyNames: string[];
}

export interface EngineMcpServerState {
  evidenceByWorkspace: Map<string, WorkspaceMcpEvidence>;
  /** Whole refreshes, by workspace. */
  refreshSyncQueue: LatestTrailingWorkQueue;
  /** What hands entries to an engine or takes them away, by workspace. Nothing there waits for an MCP server. */
  registrationChain: KeyedChain;
  /** Fingerprints of entries whose server was waited for in vain and has not connected since. */
  hanging: Set<string>;
  /** Ends what is under way when the server stops. */
  stopping: AbortController;
}

interface TrustedOpencodeProcess {
  endpoint: string;
  identityHash: string;
  /** Tells two registrations of the same identity apart when there was another one in between. */
  generation: number;
  isAlive: () => boolean;
}

const states = perConfig<EngineMcpServerState>();
const trustedProcesses = perConfig<TrustedOpencodeProcess>();
let trustedGeneration = 0;

/** For the start of a server. Work that a replaced state has under way goes on, and new work queues behind it. */
export function beginEngineMcpServerState(config: ServerConfig): EngineMcpServerState {
  const previous = states.get(config);
  if (previous) clearEngineMcpServerEvidence(previous);
  const stopping = new AbortController();
  // Many workspaces may be served at a time; Node would take their listeners for a leak.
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

/** For the stop of a server, or a start that failed: nothing that was begun for the state outlives it. */
export function invalidateEngineMcpServerState(config: ServerConfig, state: EngineMcpServerState): void {
  clearEngineMcpServerEvidence(state);
  if (states.get(config) !== state) return;
  states.delete(config);
  state.stopping.abort(new Error("The server is stopping"));
}

/**
 * The current state: also for a caller that names none, but not for one whose state has been replaced, nor for
 * one that wants none (null).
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
 * The evidence for the engine that the workspace reaches now; what belongs to another engine, folder or
 * credential is dropped for good. Returns undefined without an engine.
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
    dropped: new AbortController(),
  };
  state.evidenceByWorkspace.set(workspace.id, fresh);
  return fresh;
}

/**
 * The engine process that this server launched itself. `identity` is unique to one run of it. Only what such an
 * engine says is kept as evidence.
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

/** With an identity, only if it is still that process: a later one may have taken its place. */
export function clearTrustedOpencodeProcess(config: ServerConfig, expectedIdentity?: string): void {
  const known = trustedProcesses.get(config);
  if (!known) return;
  if (expectedIdentity !== undefined && hashToken(expectedIdentity.trim()) !== known.identityHash) return;
  trustedProcesses.delete(config);
  clearCurrentEvidence(config);
}

/** Changes with the engine's address, the workspace's folder and the credentials. */
export function engineMcpConnectionIdentity(config: ServerConfig, workspace: WorkspaceInfo): string | null {
  const target = engineTarget(config, workspace);
  if (!target || !URL.canParse(target.baseUrl)) return null;
  return hashToken(JSON.stringify([engineCallUrl(target, "/mcp"), target.authHeader ?? null]));
}

/** Changes, too, with the engine process. Null unless that is alive and one of this server's own. */
export function engineMcpRegistrationIdentity(config: ServerConfig, workspace: WorkspaceInfo): string | null {
  const process = liveTrustedProcess(config);
  const connectionIdentity = engineMcpConnectionIdentity(config, workspace);
  if (!process || !connectionIdentity) return null;
  if (processEndpoint(engineTarget(config, workspace)?.baseUrl) !== process.endpoint) return null;
  return hashToken(JSON.stringify([connectionIdentity, process.generation, process.identityHash]));
}

/** A dead engine takes all evidence with it. */
function liveTrustedProcess(config: ServerConfig): TrustedOpencodeProcess | undefined {
  const known = trustedProcesses.get(config);
  if (!known) return undefined;
  try {
    if (known.isAlive()) return known;
  } catch {
    // Then it counts as dead.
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
