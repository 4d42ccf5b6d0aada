// Turns the organisation's providers into entries for the engine's configuration and the env store. Also says which
// providers were left out, and why. Nothing is read or written here.

import { hashToken } from "@tidewell/base/digests.ts";
import { plainLine } from "@tidewell/base/plain-line.ts";
import { type JsonRecord, nonBlank } from "@tidewell/base/values.ts";
import type { RefusedValue } from "@tidewell/types/refused-settings.ts";
import {
  type AcceptedSettings,
  acceptedSettings,
  withoutForeignReads,
} from "../../engine/configuration/accepted-settings.ts";
import { stableText } from "../../engine/sync/mcp/mcp-fingerprint.ts";
import {
  isCredentialShaped,
  isOfPair,
  isSetUp,
  selectPrimaryCredentialEnvName,
} from "../../platform/model/credential-name.ts";
import { runtimeProviderMap } from "../../platform/store/engine-config-merge.ts";
import type { EnvEntry } from "../../platform/store/env-file.ts";
import { isReservedEnvKey, isValidEnvKey } from "../../platform/store/env-keys.ts";
import { GATEWAY_PROVIDER_SOURCE, type ProviderConnection, readProviderEnvNames } from "./connection.ts";
import { buildProviderConfig, compareIds, TIDEWELL_PROVIDER_SOURCE } from "./engine-entry.ts";
import { isProviderVariable } from "./provider-variables.ts";

export interface MaterializedProvider {
  provider: ProviderConnection;
  /** The key in the engine's map of providers. */
  runtimeProviderId: string;
  config: JsonRecord;
  /** The provider's own credentials and settings, without values that the user has set. */
  envEntries: EnvEntry[];
}

export type SkipReason =
  | "member_auth_required"
  | "needs_key"
  | "org_credential_missing"
  | "no_accessible_models"
  | "missing_credentials";

export interface SkippedCloudProvider {
  cloudProviderId: string;
  providerId: string;
  /** Only set for a credential set that the member still has to allow. */
  credentialSetId?: string;
  name: string;
  reason: SkipReason;
}

export interface PreparedMaterialization {
  /** A digest of all entries and credentials of the organisation. It reveals none of them. */
  fingerprint: string;
  /** The providers in the order of their runtime ids. */
  providers: MaterializedProvider[];
  envEntries: EnvEntry[];
  /** Plain names under which an earlier release stored the same values. */
  supersededEntries: EnvEntry[];
  skipped: SkippedCloudProvider[];
  refused: RefusedProviderValue[];
}

/** An organisation's setting that the engine would refuse. It is left out of the engine's file. */
export interface RefusedProviderValue extends RefusedValue {
  cloudProviderId: string;
  /** The provider's name. */
  name: string;
}

/**
 * Prepares all providers. `localEnvNames` are the user's own variables: they can make a provider usable, and are never
 * changed.
 */
export function prepareMaterialization(
  connections: readonly ProviderConnection[],
  localEnvNames: readonly string[],
): PreparedMaterialization {
  const storable = connections.filter((connection) => unstorableNames(connection).length === 0);
  const usable = storable
    .filter((connection) => !missingCondition(connection, localEnvNames))
    .map(materialize)
    .sort((a, b) => compareIds(a.runtimeProviderId, b.runtimeProviderId));
  const providers = usable.flatMap((one) => {
    const config = runtimeProviderMap(ownSettings(one).settings)[one.runtimeProviderId];
    return config ? [{ ...one, config }] : [];
  });
  const merged = mergeEnvEntries(providers);
  return {
    fingerprint: fingerprintOf(providers),
    providers,
    envEntries: entriesOf(merged),
    supersededEntries: supersededEntries(providers, merged),
    skipped: storable.flatMap((connection) => skipsOf(connection, localEnvNames)),
    refused: [...connections.flatMap(refusedNames), ...usable.flatMap(refusedOf)],
  };
}

export function runtimeProviderId({ id, source }: ProviderConnection): string {
  return source === TIDEWELL_PROVIDER_SOURCE ? "tidewell" : id;
}

function materialize(provider: ProviderConnection): MaterializedProvider {
  return {
    provider,
    runtimeProviderId: runtimeProviderId(provider),
    config: buildProviderConfig(provider),
    envEntries: providerEnvEntries(provider),
  };
}

/** Removes settings that would read files or variables of this computer, except the provider's own variables. */
function ownSettings({
  provider,
  runtimeProviderId: id,
  config,
  envEntries,
}: MaterializedProvider): AcceptedSettings {
  // Leave out values that need an escape. The engine inserts them into the file's text unchanged, so a quote would end
  // the text there.
  const unfit = envEntries.filter(({ value }) => JSON.stringify(value) !== `"${value}"`);
  const variables = readProviderEnvNames(provider.providerConfig).filter(
    (name) => !unfit.some(({ key }) => key === name),
  );
  return withoutForeignReads({ provider: Object.fromEntries([[id, config]]) }, variables);
}

function refusedOf(materialized: MaterializedProvider): RefusedProviderValue[] {
  const { settings, refused } = ownSettings(materialized);
  const { provider, runtimeProviderId: id } = materialized;
  const { id: cloudProviderId, name } = provider;
  return [...refused, ...acceptedSettings(settings).refused].map(({ key, reason }) => ({
    cloudProviderId,
    name,
    key: key.replace(`provider.${id}.`, ""),
    reason,
  }));
}

/** Returns names that the store refuses. A single one would make it refuse the credentials of all providers. */
function unstorableNames(connection: ProviderConnection): string[] {
  const names = providerEnvEntries(connection).map(({ key }) => key);
  return names.filter((name) => !isValidEnvKey(name) || isReservedEnvKey(name));
}

function refusedNames(connection: ProviderConnection): RefusedProviderValue[] {
  const { id: cloudProviderId, name } = connection;
  const strange = sentEntries(connection).filter(({ key }) => !isProviderVariable(key, connection));
  const reasons = strange.map(
    ({ key }) => `names ${plainLine(key)}, which is no variable of a model provider`,
  );
  const [unfit] = unstorableNames(connection);
  if (unfit !== undefined) {
    reasons.push(isValidEnvKey(unfit) ? "has a name that this app keeps for itself" : "has no valid name");
  }
  return reasons.map((reason) => ({ cloudProviderId, name, key: "env", reason }));
}

/**
 * Returns the reason why a provider can't be used yet. "unlisted" means that its open authorisations already give the
 * reason.
 */
function missingCondition(
  connection: ProviderConnection,
  localEnvNames: readonly string[],
): SkipReason | "unlisted" | undefined {
  const { memberCredentialState, source, models, authorizationRequests = [], credentialStatus } = connection;
  if (memberCredentialState && memberCredentialState !== "active") return "needs_key";
  if (source === GATEWAY_PROVIDER_SOURCE && models.length === 0) {
    if (authorizationRequests.length > 0) return "unlisted";
    return !credentialStatus || credentialStatus === "ready" ? "no_accessible_models" : credentialStatus;
  }
  const envNames = readProviderEnvNames(connection.providerConfig);
  if (envNames.length === 0) return undefined;
  const available = [...providerEnvEntries(connection).map(({ key }) => key), ...localEnvNames];
  return isSetUp(envNames, available) ? undefined : "missing_credentials";
}

function skipsOf(connection: ProviderConnection, localEnvNames: readonly string[]): SkippedCloudProvider[] {
  const { id: cloudProviderId, name, authorizationRequests = [] } = connection;
  const skipped = { cloudProviderId, providerId: runtimeProviderId(connection) };
  const reason = missingCondition(connection, localEnvNames);
  return [
    ...authorizationRequests.map((request) => ({
      ...skipped,
      credentialSetId: request.credentialSetId,
      name: `${name} / ${request.name}`,
      reason: "member_auth_required" as const,
    })),
    ...(reason && reason !== "unlisted" ? [{ ...skipped, name, reason }] : []),
  ];
}

export function providerEnvEntries(connection: ProviderConnection): EnvEntry[] {
  return sentEntries(connection).filter(({ key }) => isProviderVariable(key, connection));
}

/** Returns all that the organisation has sent, whatever its names. */
function sentEntries(connection: ProviderConnection): EnvEntry[] {
  const { apiKeys = new Map<string, string>(), source, providerConfig } = connection;
  const envNames = readProviderEnvNames(providerConfig);
  const apiKey = nonBlank(connection.apiKey);
  const entries = new Map<string, string>();
  for (const name of new Set([...envNames.filter((name) => apiKeys.has(name)), ...apiKeys.keys()])) {
    upsertEnvEntry(entries, name, apiKeys.get(name));
  }
  upsertEnvEntry(entries, keyVariable(envNames), apiKey);
  if (source === TIDEWELL_PROVIDER_SOURCE) {
    const [firstValue] = entries.values();
    const primary = apiKey ?? firstValue;
    upsertEnvEntry(entries, "TIDEWELL_API_KEY", primary);
    if (primary) {
      upsertEnvEntry(entries, "TIDEWELL_INFERENCE_BASE_URL", readTideWellInferenceBaseUrl(providerConfig));
    }
  }
  return entriesOf(entries);
}

/**
 * Returns the variable for a provider's only key. That is usually the first one, unless it names a region or another
 * setting.
 */
function keyVariable(envNames: readonly string[]): string | undefined {
  const single = envNames.filter((name) => !isOfPair(name));
  const [first] = single;
  return first && isCredentialShaped(first) ? first : selectPrimaryCredentialEnvName(envNames, single);
}

function readTideWellInferenceBaseUrl({ options, api }: JsonRecord): string | undefined {
  const baseUrl =
    typeof options === "object" && options && "baseURL" in options ? options.baseURL : undefined;
  return (nonBlank(baseUrl) ?? nonBlank(api))?.replace(/\/api\/v1\/?$/, "");
}

/**
 * Merges the variables of all providers. A gateway credential may belong to one provider only. For other variables the
 * last value counts.
 */
function mergeEnvEntries(providers: readonly MaterializedProvider[]): Map<string, string> {
  const gatewayKeys = new Set(
    providers
      .filter(({ provider }) => provider.source === GATEWAY_PROVIDER_SOURCE)
      .flatMap(({ envEntries }) => envEntries.map(({ key }) => key)),
  );
  const merged = new Map<string, string>();
  for (const { key, value } of providers.flatMap(({ envEntries }) => envEntries)) {
    if (gatewayKeys.has(key) && merged.has(key)) throw new Error("orvik_inference_provider_env_collision");
    merged.set(key, value);
  }
  return merged;
}

/** Finds plain names that earlier releases used. The names in the list and in the connection have the same order. */
function supersededEntries(
  providers: readonly MaterializedProvider[],
  merged: ReadonlyMap<string, string>,
): EnvEntry[] {
  const superseded = new Map<string, string>();
  for (const { provider, envEntries } of providers) {
    const own = new Map(envEntries.map(({ key, value }) => [key, value]));
    readProviderEnvNames(provider.providerConfig).forEach((name, index) => {
      const plainName = provider.declaredEnvNames[index];
      if (plainName === undefined || plainName === name || merged.has(plainName)) return;
      upsertEnvEntry(superseded, plainName, own.get(name));
    });
  }
  return entriesOf(superseded);
}

function fingerprintOf(providers: readonly MaterializedProvider[]): string {
  const payload = providers.map(({ provider, runtimeProviderId, config, envEntries }) => ({
    id: provider.id,
    runtimeProviderId,
    source: provider.source ?? null,
    providerId: provider.providerId,
    config,
    keyHashes: envEntries
      .map(({ key, value }) => ({ key, hash: hashToken(value) }))
      .sort((a, b) => compareIds(a.key, b.key)),
  }));
  return `twp:v1:${hashToken(stableText(payload))}`;
}

/** Adds a variable. Name and value are trimmed; blank ones are ignored. */
function upsertEnvEntry(
  entries: Map<string, string>,
  key: string | undefined,
  value: string | undefined,
): void {
  const name = nonBlank(key);
  const text = nonBlank(value);
  if (name && text) entries.set(name, text);
}

function entriesOf(entries: ReadonlyMap<string, string>): EnvEntry[] {
  return [...entries].map(([key, value]) => ({ key, value }));
}
