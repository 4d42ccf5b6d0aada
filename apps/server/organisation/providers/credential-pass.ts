// Delivers or removes the credential of one provider at a time in an engine, and records which credentials this server
// has put there.
import { hashToken } from "@tidewell/base/digests.ts";
import { envNumber } from "@tidewell/base/env.ts";
import { errorMessage } from "@tidewell/base/errors.ts";
import type { Transport } from "@tidewell/base/transports.ts";
import type { JsonRecord } from "@tidewell/base/values.ts";
import { callEngine } from "../../engine/calls/call.ts";
import { isDiskFull, readSignInFile, requireRoomForSignIns } from "../../engine/calls/sign-in-files.ts";
import {
  filledNames,
  selectPrimaryCredentialEnvName,
  selectSingleKey,
} from "../../platform/model/credential-name.ts";
import { perConfigState } from "../../platform/model/per-config.ts";
import type { ServerConfig, WarnErrorLogger } from "../../platform/model/types.ts";
import type { EnvService } from "../../platform/store/env-store.ts";
import { readProviderEnvNames } from "./connection.ts";
import {
  type CredentialOwnership,
  readCredentialOwnership,
  writeCredentialOwnership,
} from "./credential-ownership.ts";
import {
  type EngineProcess,
  type ManagedProviderAuthTarget,
  resolveManagedProviderAuthTarget,
} from "./credential-target.ts";
import { coverOwnSignIn, forgetCovered, uncoverOwnSignIn } from "./own-sign-ins.ts";

export interface ManagedProviderAuthInput {
  config: ServerConfig;
  env: Pick<EnvService, "values"> & Partial<Pick<EnvService, "remindOthers">>;
  /** Replaces the direct connection to the engine. */
  fetchImpl?: Transport;
  logger?: WarnErrorLogger;
  /** Providers that have left the configuration, and whose credentials must be removed from the engine. */
  retiredProviderIds?: readonly string[];
  /**
   * True if another server has made a change. It may have removed credentials from the store that the engines share. So
   * all credentials are sent again, and those without a variable are removed.
   */
  isStoreShared?: boolean;
  /** An engine that does not serve yet. By default, the serving engine is used. */
  target?: EngineProcess;
}

/** The result, as lists of provider ids. A failed removal is repeated next time. */
export interface ManagedProviderAuthResult {
  delivered: string[];
  /** Providers among `delivered` whose value the engines have got only since the server's start. */
  rotated: string[];
  /** Providers whose present value the engine has already. */
  unchanged: string[];
  removed: string[];
  skipped: { providerId: string; reason: "no_env_names" | "no_stored_credential" }[];
  /** `status` is the engine's, or null when it did not answer. */
  failed: { providerId: string; status: number | null }[];
}

interface DeliveryState {
  epoch: number;
  /** The engine that `delivered` refers to. */
  scope: string;
  /** Digests of the delivered values, by provider id. */
  delivered: Map<string, string>;
  /** The same, but also for engines that were replaced since. It tells whether a delivered value is a new one. */
  lastDelivered: Map<string, string>;
  /** Providers whose credentials this server has put into the store that its engines share. */
  given: Set<string>;
  ownershipScope: string;
}

/** One pass through an engine's credentials. */
export interface Pass extends CredentialOwnership {
  input: ManagedProviderAuthInput;
  target: ManagedProviderAuthTarget;
  state: DeliveryState;
  isCurrent: () => boolean;
  result: ManagedProviderAuthResult;
  /** The first timeout. After it, the engine gets no further requests, as the waits for many providers would add up. */
  timeout?: Error;
}

const DEFAULT_TIMEOUT_MS = 10_000;
/** Stands for the engine's status if it wasn't asked: on a full disk, it would lose its file of credentials. */
export const DISK_FULL = 507;

let epoch = 0;
const states = perConfigState<DeliveryState>(freshState);

/**
 * Forgets all deliveries. Called at every start of a server: engines may have been replaced unnoticed, so every value
 * is sent again.
 */
export function resetManagedProviderAuthCache(): void {
  epoch += 1;
}

/** Prepares a delivery. Returns undefined without an engine. */
export async function openPass(input: ManagedProviderAuthInput): Promise<Pass | undefined> {
  const { config } = input;
  const target = resolveManagedProviderAuthTarget(config, input.target);
  if (!target) return undefined;
  const state = stateFor(config, target);
  const isCurrent = () => state.epoch === epoch && target.isCurrent();
  const ownership = await readCredentialOwnership(config, target);
  // Delivered credentials stay owned even if another server has removed them, as this engine uses them until a reload.
  for (const id of state.given) ownership.owned.add(id);
  return { input, target, state, ...ownership, isCurrent, result: emptyResult() };
}

export function emptyResult(): ManagedProviderAuthResult {
  return { delivered: [], rotated: [], unchanged: [], removed: [], skipped: [], failed: [] };
}

function freshState(): DeliveryState {
  return {
    epoch,
    scope: "",
    ownershipScope: "",
    delivered: new Map(),
    lastDelivered: new Map(),
    given: new Set(),
  };
}

function stateFor(config: ServerConfig, { scope, ownershipScope }: ManagedProviderAuthTarget): DeliveryState {
  const state = states(config);
  if (state.epoch !== epoch) Object.assign(state, freshState());
  if (state.scope !== scope) Object.assign(state, { scope, delivered: new Map() });
  if (state.ownershipScope !== ownershipScope) Object.assign(state, { ownershipScope, given: new Set() });
  return state;
}

/** Delivers the provider's key, unless the engine has it already. Without a key, removes what was delivered before. */
export async function deliverCredential(
  pass: Pass,
  providerId: string,
  entry: JsonRecord,
  stored: ReadonlyMap<string, string>,
): Promise<void> {
  const { input, target, state, owned, isCurrent, result } = pass;
  const envNames = readProviderEnvNames(entry);
  const key = selectSingleKey(envNames, stored);
  if (!key) return goWithoutKey(pass, providerId, envNames, stored);
  const digest = hashToken(key);
  if (state.delivered.get(providerId) === digest && !input.isStoreShared)
    return void result.unchanged.push(providerId);

  const isNew = !owned.has(providerId);
  // Record the provider before its credential is sent, so that it is found again if the server is killed in between.
  await claim(pass, [providerId]);
  if (target.isManaged && !(await coverOwnSignIn(input.config, providerId, key, !isNew))) {
    return void result.unchanged.push(providerId);
  }
  const isThere = target.isManaged && (await readSignInFile("auth.json")).get(providerId)?.key === key;
  const status = isThere
    ? 200
    : await send(pass, providerId, { method: "PUT", body: { type: "api", key } }, "delivery");
  if (!isCurrent()) return;
  if (isSuccess(status)) return noteDelivered(pass, providerId, digest);
  result.failed.push({ providerId, status });
  // Disown a refused credential: any other under this id is not ours. Without an answer, ours may have been stored.
  if (isNew && status !== null) await disclaim(pass, providerId);
}

/** Handles a provider without a stored key. A credential that the engine should no longer have is removed. */
async function goWithoutKey(
  pass: Pass,
  providerId: string,
  envNames: readonly string[],
  stored: ReadonlyMap<string, string>,
): Promise<void> {
  const { input, state, owned, withdrawn, result } = pass;
  forgetDelivery(state, providerId);
  const isOwed = withdrawn.has(providerId) || (input.isStoreShared && state.given.has(providerId));
  // One of two keys that work only together may have been delivered as the provider's only key once.
  const hasPair = selectPrimaryCredentialEnvName(envNames, filledNames(stored)) !== undefined;
  if (isOwed || (hasPair && owned.has(providerId))) return removeCredential(pass, providerId);
  if (envNames.length === 0) return void result.skipped.push({ providerId, reason: "no_env_names" });
  const details = { provider_id: providerId, env_names: envNames };
  input.logger?.warn("managed provider credential missing from env store", details);
  result.skipped.push({ providerId, reason: "no_stored_credential" });
}

async function noteDelivered(pass: Pass, providerId: string, digest: string): Promise<void> {
  const { state, withdrawn, result } = pass;
  state.delivered.set(providerId, digest);
  state.given.add(providerId);
  result.delivered.push(providerId);
  if (state.lastDelivered.get(providerId) !== digest) result.rotated.push(providerId);
  state.lastDelivered.set(providerId, digest);
  if (withdrawn.delete(providerId)) await writeOwnership(pass);
}

/**
 * Forgets a delivery after the stored value was removed. The engine may have lost the credential as well, as other
 * servers' engines share its store. If the same value returns, it is sent again, and counts as a change.
 */
function forgetDelivery({ delivered, lastDelivered }: DeliveryState, providerId: string): void {
  delivered.delete(providerId);
  lastDelivered.delete(providerId);
}

/** Removes the provider's credential from the engine, or puts the person's own sign-in back. */
export async function removeCredential(pass: Pass, providerId: string): Promise<void> {
  const { config } = pass.input;
  // Decides only if no key of the app is noted any more. Each delivery notes its key. So if this server has delivered
  // one, another server has removed it since, and what lies there now is the person's own.
  const wasOurs = !pass.state.given.has(providerId);
  const next = pass.target.isManaged ? await uncoverOwnSignIn(config, providerId, wasOurs) : "remove";
  if (next !== "leave") {
    const call = next === "remove" ? { method: "DELETE" } : { method: "PUT", body: next.putBack };
    const status = await send(pass, providerId, call, "removal");
    if (!pass.isCurrent() || !isSuccess(status)) return;
  }
  pass.state.delivered.delete(providerId);
  pass.state.given.delete(providerId);
  await disclaim(pass, providerId);
  pass.result.removed.push(providerId);
}

/**
 * Sends a request, and returns the engine's status, or null when it did not answer. Logs a failure, but never the
 * value.
 */
async function send(
  pass: Pass,
  providerId: string,
  call: { method: string; body?: unknown },
  what: "delivery" | "removal",
): Promise<number | null> {
  const { target, isCurrent } = pass;
  const { fetchImpl, logger } = pass.input;
  const timeoutMs = envNumber("TIDEWELL_PROVIDER_AUTH_TIMEOUT_MS", DEFAULT_TIMEOUT_MS);
  const path = `/auth/${encodeURIComponent(providerId)}`;
  const log = (outcome: string, details: JsonRecord) => {
    if (isCurrent())
      logger?.error(`managed provider auth ${what} ${outcome}`, { provider_id: providerId, ...details });
  };
  try {
    if (pass.timeout) throw pass.timeout;
    if (target.isManaged) await requireRoomForSignIns("auth.json");
    const { status } = await callEngine(target.address, path, { ...call, timeoutMs, fetch: fetchImpl });
    if (!isSuccess(status)) log("rejected by engine", { status });
    return status;
  } catch (error) {
    if (error instanceof Error && error.name === "TimeoutError") pass.timeout = error;
    log("failed", { message: error instanceof Error ? errorMessage(error) : "unknown_error" });
    return isDiskFull(error) ? DISK_FULL : null;
  }
}

function isSuccess(status: number | null): boolean {
  return status !== null && status >= 200 && status < 300;
}

/** Records that this server may remove the credentials of these providers. */
export async function claim(pass: Pass, providerIds: readonly string[]): Promise<void> {
  const added = providerIds.filter((id) => !pass.owned.has(id));
  if (added.length === 0) return;
  for (const id of added) pass.owned.add(id);
  await writeOwnership(pass);
}

/** Records that the stored credentials of these providers were deleted, and must leave the engine as well. */
export async function noteWithdrawn(pass: Pass, providerIds: readonly string[]): Promise<void> {
  for (const id of providerIds) {
    pass.withdrawn.add(id);
    forgetDelivery(pass.state, id);
  }
  await writeOwnership(pass);
}

async function disclaim(pass: Pass, providerId: string): Promise<void> {
  pass.owned.delete(providerId);
  pass.withdrawn.delete(providerId);
  await writeOwnership(pass);
  if (pass.target.isManaged) await forgetCovered(pass.input.config, providerId);
}

function writeOwnership({ input: { config }, target, owned, withdrawn }: Pass): Promise<void> {
  return writeCredentialOwnership(config, target, { owned, withdrawn });
}
