// Records what the engine said of the MCP entries that it was given.
import { envNumber } from "@tidewell/base/env.ts";
import type { ServerConfig, WorkspaceInfo } from "../../../platform/model/types.ts";
import { normalizeEngineMcpRegistrationStatus, summarizeEngineMcpError } from "./mcp-engine-status.ts";
import { mcpRegistrationFingerprint } from "./mcp-fingerprint.ts";
import {
  activeEngineMcpServerState,
  type EngineMcpEntryRegistration,
  type EngineMcpRegistrationRecord,
  type EngineMcpServerState,
  type EngineMcpStatus,
  type EngineMcpSyncFailure,
  type EngineMcpSyncState,
  engineMcpRegistrationIdentity,
  reconcileEngineMcpWorkspaceIdentity,
  type WorkspaceMcpEvidence,
} from "./mcp-state.ts";

export interface EngineMcpRegistrationInspection {
  status: EngineMcpStatus | "not-recorded";
  source: "engine_status" | "transport_failure" | null;
  recordAgeMs: number | null;
  errorSummary: string | null;
}

/**
 * What is known when a delivery begins. If the engine is replaced meanwhile, the outcome proves nothing about the new
 * one.
 */
export interface EngineMcpStanding {
  evidence: WorkspaceMcpEvidence | undefined;
  registrationIdentity: string | null;
}

const MAX_AGE_MS = 15 * 60_000;

const NOT_RECORDED: EngineMcpRegistrationInspection = {
  status: "not-recorded",
  source: null,
  recordAgeMs: null,
  errorSummary: null,
};

/** How long a record is valid. The environment can only shorten this time. */
export function engineMcpRegistrationMaxAgeMs(): number {
  const chosen = Math.round(envNumber("TIDEWELL_MCP_REGISTRATION_MAX_AGE_MS", MAX_AGE_MS));
  return Math.min(chosen || MAX_AGE_MS, MAX_AGE_MS);
}

export function readEngineMcpStanding(
  config: ServerConfig,
  state: EngineMcpServerState,
  workspace: WorkspaceInfo,
): EngineMcpStanding {
  // Read the identity first. This drops all evidence if the engine turns out to be dead.
  const registrationIdentity = engineMcpRegistrationIdentity(config, workspace);
  return { evidence: reconcileEngineMcpWorkspaceIdentity(config, state, workspace), registrationIdentity };
}

/** Forgets all entries but the named ones. A delivery of all entries shows which ones have been removed. */
export function keepEngineMcpEntries(evidence: WorkspaceMcpEvidence, names: ReadonlySet<string>): void {
  const failures = (evidence.sync?.failures ?? []).filter(({ name }) => names.has(name));
  evidence.sync = syncState(failures);
  for (const name of evidence.registrations.keys()) if (!names.has(name)) evidence.registrations.delete(name);
}

/** Records the outcome of a delivery, unless the engine or its instance has been replaced since. */
export function recordEngineMcpRegistration(
  config: ServerConfig,
  serverState: EngineMcpServerState,
  workspace: WorkspaceInfo,
  start: EngineMcpStanding,
  registration: EngineMcpEntryRegistration,
): void {
  const state = activeEngineMcpServerState(config, serverState);
  if (!state) return;
  const { evidence, registrationIdentity } = readEngineMcpStanding(config, state, workspace);
  if (!evidence || evidence !== start.evidence || registrationIdentity !== start.registrationIdentity) return;

  const { name, mcpConfig, status, source, errorSummary, failure } = registration;
  const others = (evidence.sync?.failures ?? []).filter((one) => one.name !== name);
  evidence.sync = syncState(failure ? [...others, failure] : others);

  const fingerprint = mcpRegistrationFingerprint(mcpConfig);
  if (registrationIdentity === null || fingerprint === null || status === null) {
    evidence.registrations.delete(name);
    return;
  }
  // An entry that was held back has changed nothing in the engine.
  const heldBack = failure !== null && failure.registrationStatus === undefined;
  const previous = evidence.registrations.get(name);
  const configDelivered =
    failure === null || (heldBack && isDelivered(previous, fingerprint, registrationIdentity));
  const record = { fingerprint, configDelivered, status, source, errorSummary };
  evidence.registrations.set(name, { ...record, registrationIdentity, recordedAt: Date.now() });
}

function syncState(failures: EngineMcpSyncFailure[]): EngineMcpSyncState {
  return { status: failures.length > 0 ? "failed" : "ok", at: Date.now(), failures };
}

/** Records a status that somebody has read from the engine. The status renews the record, but proves no delivery. */
export function refreshEngineMcpRegistrationFromLiveStatus(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  name: string,
  mcpConfig: unknown,
  liveStatus: unknown,
  liveError: unknown = null,
): boolean {
  const status = normalizeEngineMcpRegistrationStatus(liveStatus);
  const state = activeEngineMcpServerState(config);
  if (!status || !state) return false;
  const { evidence, registrationIdentity } = readEngineMcpStanding(config, state, workspace);
  const fingerprint = mcpRegistrationFingerprint(mcpConfig);
  if (!evidence || registrationIdentity === null || fingerprint === null) return false;

  evidence.registrations.set(name, {
    fingerprint,
    configDelivered: isDelivered(evidence.registrations.get(name), fingerprint, registrationIdentity),
    status,
    source: "engine_status",
    errorSummary: summarizeEngineMcpError(status, liveError, mcpConfig),
    registrationIdentity,
    recordedAt: Date.now(),
  });
  return true;
}

/** Returns what the engine said of exactly this entry, if that is recent and the engine still the same. */
export function inspectEngineMcpRegistrationInState(
  config: ServerConfig,
  serverState: EngineMcpServerState | undefined,
  workspace: WorkspaceInfo,
  name: string,
  mcpConfig: unknown,
): EngineMcpRegistrationInspection {
  const record = standingRecord(config, serverState, workspace, name, mcpConfig);
  if (!record) return NOT_RECORDED;
  const recordAgeMs = Date.now() - record.recordedAt;
  if (recordAgeMs < 0 || recordAgeMs > engineMcpRegistrationMaxAgeMs()) return NOT_RECORDED;
  const { status, source, errorSummary } = record;
  return { status, source, recordAgeMs, errorSummary };
}

export function inspectEngineMcpRegistrationDetails(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  name: string,
  mcpConfig: unknown,
): EngineMcpRegistrationInspection {
  return inspectEngineMcpRegistrationInState(config, undefined, workspace, name, mcpConfig);
}

export function inspectEngineMcpRegistration(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  name: string,
  mcpConfig: unknown,
): EngineMcpRegistrationInspection["status"] {
  return inspectEngineMcpRegistrationDetails(config, workspace, name, mcpConfig).status;
}

/**
 * Whether the running engine was given exactly this entry. This holds however long ago it was, as the process is still
 * the same.
 */
export function engineHasMcpEntry(
  config: ServerConfig,
  workspace: WorkspaceInfo,
  name: string,
  mcpConfig: unknown,
): boolean {
  return standingRecord(config, undefined, workspace, name, mcpConfig)?.configDelivered ?? false;
}

/** Forgets an entry that has been removed. */
export function deleteEngineMcpRegistration(
  config: ServerConfig,
  serverState: EngineMcpServerState | undefined,
  workspace: WorkspaceInfo,
  name: string,
): void {
  const state = activeEngineMcpServerState(config, serverState);
  if (state) reconcileEngineMcpWorkspaceIdentity(config, state, workspace)?.registrations.delete(name);
}

export function engineMcpSyncStateInState(
  config: ServerConfig,
  serverState: EngineMcpServerState | undefined,
  workspace: WorkspaceInfo,
): EngineMcpSyncState | null {
  const state = activeEngineMcpServerState(config, serverState);
  return (state && reconcileEngineMcpWorkspaceIdentity(config, state, workspace)?.sync) ?? null;
}

function standingRecord(
  config: ServerConfig,
  serverState: EngineMcpServerState | undefined,
  workspace: WorkspaceInfo,
  name: string,
  mcpConfig: unknown,
): EngineMcpRegistrationRecord | undefined {
  const state = activeEngineMcpServerState(config, serverState);
  if (!state) return undefined;
  const { evidence, registrationIdentity } = readEngineMcpStanding(config, state, workspace);
  const record = evidence?.registrations.get(name);
  if (!record || record.registrationIdentity !== registrationIdentity) return undefined;
  return record.fingerprint === mcpRegistrationFingerprint(mcpConfig) ? record : undefined;
}

function isDelivered(
  record: EngineMcpRegistrationRecord | undefined,
  fingerprint: string,
  registrationIdentity: string,
): boolean {
  if (!record?.configDelivered) return false;
  return record.fingerprint === fingerprint && record.registrationIdentity === registrationIdentity;
}
