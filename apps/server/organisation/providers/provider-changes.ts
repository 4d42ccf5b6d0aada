// Makes the host's own changes of the engine's providers, which don't come from the organisation.

import { ApiError } from "@tidewell/base/errors.ts";
import { assertSettingDepth } from "@tidewell/base/json-depth.ts";
import { ensurePlainObject, isRecord, type JsonRecord, nonBlank } from "@tidewell/base/values.ts";
import { requireAcceptedSettings } from "../../engine/configuration/accepted-settings.ts";
import {
  tidewellRuntimeConfigFilePath,
  writeTidewellRuntimeConfigFile,
} from "../../engine/configuration/runtime-config-file.ts";
import { isEngineExpected } from "../../engine/process/expected-engine.ts";
import { enginePoolForConfig } from "../../engine/process/pool/for-config.ts";
import { type ServerLogger, warnErrorLogger } from "../../platform/log/logger.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { runtimeProviderMap } from "../../platform/store/engine-config-merge.ts";
import type { EnvService } from "../../platform/store/env-store.ts";
import { syncManagedProviderAuth, withdrawCredential } from "./credential-delivery.ts";
import type { ManagedProviderAuthInput } from "./credential-pass.ts";
import type { CloudProviderSync } from "./provider-sync.ts";
import { patchProviders } from "./provider-writes.ts";

export interface ProviderChangeServices {
  config: ServerConfig;
  env: EnvService;
  logger: ServerLogger;
}

/** Changes the providers. Resolves when the engine has read everything, unless it is busy or nothing changed for it. */
export async function patchRuntimeProviders(
  services: ProviderChangeServices,
  sync: CloudProviderSync,
  patch: JsonRecord,
) {
  const { config } = services;
  const { config: row, changed } = await patchProviders(config, patch);
  const file = await writeTidewellRuntimeConfigFile(config);
  const credentials = await deliverStoredCredentials(services);
  // Include earlier changes: if their reload failed, the host tries again.
  const isNeeded = changed || file.changed || credentials.hasChanged || sync.status().reloadPending;
  return {
    ok: true,
    changed,
    provider: runtimeProviderMap(row),
    runtimeConfigPath: tidewellRuntimeConfigFilePath(config),
    reload: isNeeded ? await sync.applyManagedProviderReload() : "skipped",
  };
}

/** Delivers changed variables. Some may be credentials, and all may be in the engine's environment. */
export async function bringVariablesToEngine(
  services: ProviderChangeServices,
  sync: CloudProviderSync,
  options?: Pick<ManagedProviderAuthInput, "isStoreShared">,
): Promise<void> {
  const { hasChanged } = await deliverStoredCredentials(services, options).finally(() =>
    // Wait a moment, as a provider often follows its new key.
    enginePoolForConfig(services.config)?.renewSoon("variables"),
  );
  if (hasChanged) await sync.applyManagedProviderReload();
  // Reload later, as an engine that is just starting may have read the older variables.
  else if (isEngineExpected(services.config)) sync.markReloadPending();
}

/**
 * Removes a deleted variable. It may have been a credential, and may be in the engine's environment. No other
 * credential is delivered.
 */
export async function takeVariableFromEngine(
  { config, env, logger }: ProviderChangeServices,
  sync: CloudProviderSync,
  key: string,
): Promise<void> {
  const input = { config, env, logger: warnErrorLogger(logger) };
  try {
    const { hasChanged, isUnfinished } = await withdrawCredential(input, key);
    try {
      if (hasChanged) await sync.applyManagedProviderReload();
    } finally {
      if (isUnfinished) sync.markReloadPending();
    }
  } finally {
    await enginePoolForConfig(config)?.renew("variables");
  }
}

/** Delivers the credentials. `hasChanged` is true when the engine now has different ones. */
export async function deliverStoredCredentials(
  { config, env, logger }: ProviderChangeServices,
  { isStoreShared }: Pick<ManagedProviderAuthInput, "isStoreShared"> = {},
): Promise<{ hasChanged: boolean }> {
  const input = { config, env, logger: warnErrorLogger(logger), isStoreShared };
  const { delivered, rotated, removed } = await syncManagedProviderAuth(input);
  return { hasChanged: (isStoreShared ? rotated : delivered).length > 0 || removed.length > 0 };
}

/** Reads a patch. For each provider it holds the whole entry, or null to remove the provider. */
export function parseRuntimeProviderPatchPayload(body: unknown): JsonRecord {
  const { provider } = ensurePlainObject(body);
  if (!isRecord(provider)) throw invalid("provider must be an object");
  for (const [id, value] of Object.entries(provider)) {
    if (!nonBlank(id)) throw invalid("provider keys must be non-empty strings");
    if (value !== null && !isRecord(value)) throw invalid("provider values must be objects or null");
  }
  assertSettingDepth({ provider });
  requireAcceptedProviders(provider);
  return provider;
}

/** Checks the entries. Other values are skipped, as they only remove a provider, or change nothing. */
export function requireAcceptedProviders(patch: JsonRecord): void {
  requireAcceptedSettings({
    provider: Object.fromEntries(Object.entries(patch).filter(([, entry]) => isRecord(entry))),
  });
}

export function parseDisabledProvidersPayload(value: unknown): string[] {
  const ids = Array.isArray(value) ? value.map(nonBlank) : [undefined];
  const known = ids.filter((id) => id !== undefined);
  if (known.length < ids.length) throw invalid("providers must be an array of non-empty strings");
  return [...new Set(known)];
}

function invalid(message: string): ApiError {
  return new ApiError(400, "invalid_payload", message);
}
