// Writes the organisation's providers to every place that the engine reads, and removes them again. The server may be
// killed after any step. The ledger then still knows what to remove.

import type { Transport } from "@tidewell/base/transports.ts";
import type { JsonRecord } from "@tidewell/base/values.ts";
import { writeTidewellRuntimeConfigFile } from "../../engine/configuration/runtime-config-file.ts";
import { enginePoolForConfig } from "../../engine/process/pool/for-config.ts";
import { stableText } from "../../engine/sync/mcp/mcp-fingerprint.ts";
import type { ServerConfig, WarnErrorLogger } from "../../platform/model/types.ts";
import {
  readGlobalRuntimeOpencodeConfig,
  writeGlobalRuntimeOpencodeConfig,
} from "../../platform/store/engine-config.ts";
import { mergeRuntimeProviderUpdate, runtimeProviderMap } from "../../platform/store/engine-config-merge.ts";
import type { EnvService } from "../../platform/store/env-store.ts";
import { GATEWAY_PROVIDER_SOURCE } from "./connection.ts";
import { syncManagedProviderAuth } from "./credential-delivery.ts";
import type { ManagedProviderAuthResult } from "./credential-pass.ts";
import type { PreparedMaterialization } from "./materialization.ts";
import type { OwnershipLedger } from "./ownership-ledger.ts";
import { finishSignOuts, lenderId, readSignOuts } from "./sign-outs.ts";
import { cleanupWorkspaceTakeovers, removalOf } from "./workspace-takeovers.ts";

export interface ProviderWriter {
  config: ServerConfig;
  env: EnvService;
  ledger: OwnershipLedger;
  fetchImpl?: Transport;
  logger?: WarnErrorLogger;
}

export interface ProviderWrites {
  providerStateChanged: boolean;
  envUpserts: number;
  envDeletes: number;
  cleanupChanged: boolean;
  cleanupRuntimeChanged: boolean;
  fileChanged: boolean;
  /** True if the engine has used the earlier settings, so that it needs a reload. */
  reloadNeeded: boolean;
}

/** The beginning of keys for the product's own model service. No gateway provider may replace such a key. */
const MODELS_SERVICE_KEY_PREFIX = "tw_inf_";

export async function applyMaterialization(
  writer: ProviderWriter,
  prepared: PreparedMaterialization,
  contextHash: string,
): Promise<ProviderWrites> {
  const { config, env, ledger } = writer;
  const desired = new Map(
    prepared.providers.map((provider) => [provider.runtimeProviderId, provider.config]),
  );
  const current = await ownedEntries(writer);
  const retired = [...ledger.providerIds].filter((id) => !desired.has(id));
  const stored = await env.values();
  assertGatewayKeysOwned(prepared, stored, ledger);

  const wanted = new Set(prepared.envEntries.map(({ key }) => key));
  const leaving = ledger.valueNames.filter((key) => !wanted.has(key));
  await claim(ledger, prepared, stored, contextHash);

  const providerStateChanged = stableText(current) !== stableText(Object.fromEntries(desired));
  if (providerStateChanged) {
    const gone = Object.keys(current).filter((id) => !desired.has(id));
    await patchProviders(config, { ...removalOf(gone), ...Object.fromEntries(desired) });
  }
  const { envUpserts, envDeletes } = await writeVariables(writer, prepared, leaving);

  const cleanup = await cleanupWorkspaceTakeovers(config, ledger.providerIds);
  const fileChanged = await refreshEngineFile(config);
  const { rotated, removed } = await deliverProviderKeys(writer, retired);

  ledger.providerIds.clear();
  for (const id of desired.keys()) ledger.providerIds.add(id);
  ledger.contextHash = desired.size > 0 ? contextHash : null;
  await ledger.persist();
  return {
    providerStateChanged,
    envUpserts,
    envDeletes,
    cleanupChanged: cleanup.changed,
    cleanupRuntimeChanged: cleanup.runtimeChanged,
    fileChanged,
    reloadNeeded:
      providerStateChanged ||
      cleanup.runtimeChanged ||
      fileChanged ||
      rotated.length > 0 ||
      removed.length > 0,
  };
}

/** Stores the organisation's variables, and removes those in `leaving`. Returns the numbers of changed variables. */
async function writeVariables(
  writer: ProviderWriter,
  { envEntries, supersededEntries }: PreparedMaterialization,
  leaving: readonly string[],
): Promise<Pick<ProviderWrites, "envUpserts" | "envDeletes">> {
  const { config, env, ledger } = writer;
  const lender = await lenderId(config);
  const envUpserts = await env.lendMany(lender, envEntries, (key, value) => ledger.proves(key, value));
  ledger.settleValues();
  let envDeletes = await takeBackValues(writer, leaving);
  for (const { key, value } of supersededEntries) {
    if (await env.takeBack(lender, key, (current) => current === value)) envDeletes += 1;
  }
  if (envUpserts + envDeletes > 0) renewForVariables(config);
  return { envUpserts, envDeletes };
}

export interface RemovalOptions {
  /** True for a sign-out. Another server may have finished it already, and a person may be signed in again. */
  forSignOut?: boolean;
}

/** Removes everything that the ledger names, and clears the ledger. All sign-outs so far are then finished. */
export async function removeEverythingOwned(
  writer: ProviderWriter,
  { forSignOut = false }: RemovalOptions = {},
): Promise<Pick<ProviderWrites, "reloadNeeded">> {
  const { config, ledger } = writer;
  const { count, isUnfinished } = await readSignOuts(config);
  if (forSignOut && !isUnfinished) {
    const { delivered, removed } = await deliverProviderKeys(writer, [...ledger.providerIds]);
    return { reloadNeeded: delivered.length > 0 || removed.length > 0 };
  }
  await ledger.restore();
  const ids = [...ledger.providerIds];
  const providersChanged = ids.length > 0 && (await patchProviders(config, removalOf(ids))).changed;
  if ((await takeBackValues(writer, ledger.valueNames)) > 0) renewForVariables(config);
  await cleanupWorkspaceTakeovers(config, ledger.providerIds);
  const fileChanged = await refreshEngineFile(config);
  const { delivered, removed } = await deliverProviderKeys(writer, ids);
  await ledger.clear();
  if (isUnfinished) await finishSignOuts(config, count);
  return {
    reloadNeeded: providersChanged || fileChanged || delivered.length > 0 || removed.length > 0,
  };
}

/**
 * Delivers the credentials. Call this before every reload, as an engine keeps the credential with which it has built
 * its client.
 */
export function deliverProviderKeys(
  { config, env, fetchImpl, logger }: ProviderWriter,
  retiredProviderIds: readonly string[] = [],
): Promise<ManagedProviderAuthResult> {
  return syncManagedProviderAuth({ config, env, fetchImpl, logger, retiredProviderIds });
}

async function ownedEntries({ config, ledger }: ProviderWriter): Promise<JsonRecord> {
  const entries = Object.entries(runtimeProviderMap(await readGlobalRuntimeOpencodeConfig(config)));
  return Object.fromEntries(entries.filter(([id]) => ledger.providerIds.has(id)));
}

function assertGatewayKeysOwned(
  { providers }: PreparedMaterialization,
  stored: ReadonlyMap<string, string>,
  ledger: OwnershipLedger,
): void {
  const gateway = providers.filter(({ provider }) => provider.source === GATEWAY_PROVIDER_SOURCE);
  const isForeign = (providerId: string, key: string) => {
    const value = stored.get(key);
    if (!value?.startsWith(MODELS_SERVICE_KEY_PREFIX)) return false;
    return !ledger.providerIds.has(providerId) || !ledger.proves(key, value);
  };
  if (
    !gateway.some(({ provider, envEntries }) => envEntries.some(({ key }) => isForeign(provider.id, key)))
  ) {
    return;
  }
  throw new Error(
    "gateway_credential_ownership_conflict: Existing key is not a proven Gateway-owned binding; reconnect this provider without changing TideWell Models credentials.",
  );
}

/** Records old and new entries together, so that the ledger can remove both from now on. */
async function claim(
  ledger: OwnershipLedger,
  prepared: PreparedMaterialization,
  stored: ReadonlyMap<string, string>,
  contextHash: string,
): Promise<void> {
  for (const { runtimeProviderId } of prepared.providers) ledger.providerIds.add(runtimeProviderId);
  for (const { key, value } of prepared.envEntries) ledger.claimValue(key, value, stored);
  if (ledger.contextHash !== contextHash) ledger.contextHash = null;
  await ledger.persist();
}

/**
 * Changes providers in the engine-global row. For each provider the patch holds the whole entry, or null to remove it.
 */
export function patchProviders(config: ServerConfig, patch: JsonRecord) {
  return writeGlobalRuntimeOpencodeConfig(config, (current) => ({
    ...current,
    provider: mergeRuntimeProviderUpdate(current.provider, patch),
  }));
}

/** Removes the sync's variables. If the user has stored a value of their own under a name, that value stays. */
async function takeBackValues(
  { config, env, ledger }: ProviderWriter,
  names: readonly string[],
): Promise<number> {
  if (names.length === 0) return 0;
  const lender = await lenderId(config);
  let removed = 0;
  for (const key of names) {
    if (await env.takeBack(lender, key, (value) => ledger.proves(key, value))) removed += 1;
    ledger.disownValue(key);
  }
  return removed;
}

/**
 * Renews the engine. Some variables are no credentials that can be delivered, and the engine only gets them with its
 * environment.
 */
function renewForVariables(config: ServerConfig): void {
  enginePoolForConfig(config)?.renewSoon("variables");
}

/** Writes the engine's file. Without a workspace no engine reads it. */
async function refreshEngineFile(config: ServerConfig): Promise<boolean> {
  if (config.workspaces.length === 0) return false;
  return (await writeTidewellRuntimeConfigFile(config)).changed;
}
