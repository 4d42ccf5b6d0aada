// Delivers the stored credentials of the managed providers to the engine, and removes those of providers that are gone.
// Deliver before a reload, as an engine keeps the credential with which it has built its client.

import { hashToken } from "@tidewell/base/digests.ts";
import { envNumber } from "@tidewell/base/env.ts";
import { errorMessage } from "@tidewell/base/errors.ts";
import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import type { Transport } from "@tidewell/base/transports.ts";
import type { JsonRecord } from "@tidewell/base/values.ts";
import { callEngine } from "../../engine/calls/call.ts";
import { isDiskFull, readSignInFile, requireRoomForSignIns } from "../../engine/calls/sign-in-files.ts";
import type { EngineStandbyTarget } from "../../engine/process/pool/types.ts";
import { createServerLogger, warnErrorLogger } from "../../platform/log/logger.ts";
import {
  filledNames,
  selectPrimaryCredentialEnvName,
  selectSingleKey,
} from "../../platform/model/credential-name.ts";
import { perConfigState } from "../../platform/model/per-config.ts";
import type { ServerConfig, WarnErrorLogger } from "../../platform/model/types.ts";
import { readGlobalRuntimeOpencodeConfig } from "../../platform/store/engine-config.ts";
import { runtimeProviderMap } from "../../platform/store/engine-config-merge.ts";
import { type EnvService, envServiceForConfig } from "../../platform/store/env-store.ts";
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
  lastDelivered: Map<string, string>;
  /** Providers whose credentials this server has put into the store that its engines share. */
  given: Set<string>;
  ownershipScope: string;
}

interface Pass extends CredentialOwnership {
  input: ManagedProviderAuthInput;
  target: ManagedProviderAuthTarget;
  state: DeliveryState;
  isCurrent: () => boolean;
  result: ManagedProviderAuthResult;
  /** The first timeout. After it, the engine gets no further requests, as the waits for many providers would add up. */
  timeout?: Error;
}

const DEFAULT_TIMEOUT_MS = 10_000;
/** Stands for the engine's status if it was not asked, as its file of credentials would be lost. */
const DISK_FULL = 507;

const passes = new KeyedChain<ServerConfig>();
let epoch = 0;
const states = perConfigState<DeliveryState>(freshState);

/** Delivers the credentials. Only one delivery runs at a time; a failed one does not stop the next. */
export async function syncManagedProviderAuth(
  input: ManagedProviderAuthInput,
): Promise<ManagedProviderAuthResult> {
  const result = await passes.run(input.config, () => reconcileManagedProviderAuth(input));
  // Remind other servers, whose engines share the store of credentials, and may need one that was just removed.
  if (result.removed.length > 0) await input.env.remindOthers?.();
  return result;
}

/** Whether the engine still has the credential of a removed provider. */
export async function hasCredentialsLeft(config: ServerConfig): Promise<boolean> {
  const target = resolveManagedProviderAuthTarget(config);
  if (!target) return false;
  const providers = runtimeProviderMap(await readGlobalRuntimeOpencodeConfig(config));
  const { owned, withdrawn } = await readCredentialOwnership(config, target);
  return withdrawn.size > 0 || [...owned].some((id) => !Object.hasOwn(providers, id));
}

export interface CredentialWithdrawal {
  /** True if a credential was removed from the engine. */
  hasChanged: boolean;
  /** True if the engine has not answered, or another stored credential could replace the removed one. */
  isUnfinished: boolean;
}

/** Removes a credential from the engine after the stored variable was deleted. */
export function withdrawCredential(
  input: ManagedProviderAuthInput,
  deletedKey: string,
): Promise<CredentialWithdrawal> {
  return passes.run(input.config, async () => {
    const { config, env } = input;
    const stored = filledNames(await env.values());
    const providers = runtimeProviderMap(await readGlobalRuntimeOpencodeConfig(config));
    const pass = await openPass(input);
    if (!pass) return { hasChanged: false, isUnfinished: false };
    const sourceOf = (id: string, available: string[]) =>
      selectPrimaryCredentialEnvName(readProviderEnvNames(providers[id] ?? {}), available);
    const bereft = [...pass.owned].filter((id) => sourceOf(id, [...stored, deletedKey]) === deletedKey);
    if (bereft.length === 0) return { hasChanged: false, isUnfinished: false };
    // Record the removals first, so that they are repeated if the engine can't be reached.
    for (const id of bereft) {
      pass.withdrawn.add(id);
      forgetDelivery(pass.state, id);
    }
    await writeOwnership(pass);
    for (const id of bereft) if (pass.isCurrent()) await remove(pass, id);
    return {
      hasChanged: pass.result.removed.length > 0,
      isUnfinished: pass.withdrawn.size > 0 || bereft.some((id) => sourceOf(id, stored) !== undefined),
    };
  });
}

/**
 * Forgets all deliveries. Called at every start of a server: engines may have been replaced unnoticed, so every value
 * is sent again.
 */
export function resetManagedProviderAuthCache(): void {
  epoch += 1;
}

/** Delivers all credentials to an engine before it serves. Throws unless the engine has accepted or refused each. */
export async function seedEngineCredentials(
  config: ServerConfig,
  engine: EngineStandbyTarget,
): Promise<void> {
  const env = envServiceForConfig(config);
  if (!env) return;
  const logger = createServerLogger(config);
  const stored = { values: () => env.usableValues() };
  const input = { config, env: stored, logger: warnErrorLogger(logger), target: engine };
  const { delivered, skipped, failed } = await syncManagedProviderAuth(input);
  if (delivered.length + skipped.length + failed.length === 0) return;
  logger.log("info", "Engine standby seeded with managed provider credentials.", {
    "engine.rollover.generation": engine.generationId,
    "provider.auth.delivered": delivered.length,
    "provider.auth.skipped": skipped.length,
    "provider.auth.failed": failed.length,
  });
  // Ignore refused keys, as the engine can still serve the other providers.
  const unanswered = failed.filter(
    ({ status }) => status === null || (status >= 500 && status !== DISK_FULL),
  );
  if (unanswered.length === 0) return;
  const ids = unanswered.map(({ providerId }) => providerId).join(", ");
  throw new Error(`Managed provider credential seed failed for ${ids}`);
}

async function reconcileManagedProviderAuth(
  input: ManagedProviderAuthInput,
): Promise<ManagedProviderAuthResult> {
  const { config, env, retiredProviderIds = [] } = input;
  const providers = runtimeProviderMap(await readGlobalRuntimeOpencodeConfig(config));
  const stored = await env.values();
  const pass = await openPass(input);
  if (!pass) return emptyResult();
  const { owned, isCurrent, result } = pass;
  // Record these providers first, as the caller may forget them afterwards.
  await claim(pass, retiredProviderIds);

  for (const [id, entry] of Object.entries(providers)) {
    if (!isCurrent()) return result;
    await deliver(pass, id, entry, stored);
  }
  for (const id of [...owned].filter((id) => !Object.hasOwn(providers, id))) {
    if (!isCurrent()) return result;
    await remove(pass, id);
  }
  return result;
}

/** Prepares a delivery. Returns undefined without an engine. */
async function openPass(input: ManagedProviderAuthInput): Promise<Pass | undefined> {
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

function emptyResult(): ManagedProviderAuthResult {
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

async function deliver(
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
  if (isOwed || (hasPair && owned.has(providerId))) return remove(pass, providerId);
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

async function remove(pass: Pass, providerId: string): Promise<void> {
  const { config } = pass.input;
  // This matters only if no key of the app is noted. If this server has delivered one, it was noted, so another server
  // has put the person's own sign-in back since.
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

async function claim(pass: Pass, providerIds: readonly string[]): Promise<void> {
  const added = providerIds.filter((id) => !pass.owned.has(id));
  if (added.length === 0) return;
  for (const id of added) pass.owned.add(id);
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
