// Brings the organisation's providers to every place that the engine reads, and takes them away again. Each step may
// be the last one before the server is killed; the ledger then still knows what to remove.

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
import { type ManagedProviderAuthResult, syncManagedProviderAuth } from "./credential-delivery.ts";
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
  /** The engine has built something with what was there before. */
  reloadNeeded: boolean;
}

/** A key of the product's own model service, which no gateway provider may take the place of. */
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
  const lender = await lenderId(config);
  const isKnown = (key: string, value: string) => ledger.proves(key, value);
  const envUpserts = await env.lendMany(lender, prepared.envEntries, isKnown);
  ledger.settleValues();
  let envDeletes = await takeBackValues(writer, leaving);
  for (const { key, value } of prepared.supersededEntries) {
    if (await env.takeBack(lender, key, (current) => current === value)) envDeletes += 1;
  }
  if (envUpserts + envDeletes > 0) renewForVariables(config);

  const cleanup = await cleanupWorkspaceTakeovers(config, ledger.providerIds);
  const fileChanged = await refreshEngineFile(config);
  const { rotated, removed } = await deliverCredentials(writer, retired);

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

export interface RemovalOptions {
  /** Another server may have done it since, and somebody may be signed in again. */
  forSignOut?: boolean;
}

/** Removes everything that the ledger names, and empties it. That finishes the sign-outs so far. */
export async function removeEverythingOwned(
  writer: ProviderWriter,
  { forSignOut = false }: RemovalOptions = {},
): Promise<Pick<ProviderWrites, "reloadNeeded">> {
  const { config, ledger } = writer;
  const { count, isUnfinished } = await readSignOuts(config);
  if (forSignOut && !isUnfinished) {
    const { delivered, removed } = await deliverCredentials(writer, [...ledger.providerIds]);
    return { reloadNeeded: delivered.length > 0 || removed.length > 0 };
  }
  await ledger.restore();
  const ids = [...ledger.providerIds];
  const providersChanged = ids.length > 0 && (await patchProviders(config, removalOf(ids))).changed;
  if ((await takeBackValues(writer, ledger.valueNames)) > 0) renewForVariables(config);
  await cleanupWorkspaceTakeovers(config, ledger.providerIds);
  const fileChanged = await refreshEngineFile(config);
  const { delivered, removed } = await deliverCredentials(writer, ids);
  await ledger.clear();
  if (isUnfinished) await finishSignOuts(config, count);
  return {
    reloadNeeded: providersChanged || fileChanged || delivered.length > 0 || removed.length > 0,
  };
}

/** An engine keeps the credential with which it has built its client, so this comes before every reload. */
export function deliverCredentials(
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

/** Old and new together: from here on both are the ledger's to remove. */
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

/** In the engine-global row. Of each provider the whole entry, or null to remove it. */
export function patchProviders(config: ServerConfig, patch: JsonRecord) {
  return writeGlobalRuntimeOpencodeConfig(config, (current) => ({
    ...current,
    provider: mergeRuntimeProviderUpdate(current.provider, patch),
  }));
}

/** The user may have stored a value of their own under a name: that stays. */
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

/** Not each of them is a credential that can be delivered: the engine has them in its environment, too. */
function renewForVariables(config: ServerConfig): void {
  enginePoolForConfig(config)?.renewSoon("variables");
}

/** Without a workspace there is no engine that reads it. */
async function refreshEngineFile(config: ServerConfig): Promise<boolean> {
  if (config.workspaces.length === 0) return false;
  return (await writeTidewellRuntimeConfigFile(config)).changed;
}
