// Delivers the stored credentials of the managed providers to the engine, and removes those of providers that are gone.
// Deliver before a reload, as an engine keeps the credential with which it has built its client. `credential-pass.ts`
// does this for each provider.

import { KeyedChain } from "@tidewell/base/keyed-chain.ts";
import type { EngineStandbyTarget } from "../../engine/process/pool/types.ts";
import { createServerLogger, warnErrorLogger } from "../../platform/log/logger.ts";
import { filledNames, selectPrimaryCredentialEnvName } from "../../platform/model/credential-name.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { readGlobalRuntimeOpencodeConfig } from "../../platform/store/engine-config.ts";
import { runtimeProviderMap } from "../../platform/store/engine-config-merge.ts";
import { envServiceForConfig } from "../../platform/store/env-store.ts";
import { readProviderEnvNames } from "./connection.ts";
import { readCredentialOwnership } from "./credential-ownership.ts";
import {
  claim,
  DISK_FULL,
  deliverCredential,
  emptyResult,
  type ManagedProviderAuthInput,
  type ManagedProviderAuthResult,
  noteWithdrawn,
  openPass,
  removeCredential,
} from "./credential-pass.ts";
import { resolveManagedProviderAuthTarget } from "./credential-target.ts";

const passes = new KeyedChain<ServerConfig>();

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
    await noteWithdrawn(pass, bereft);
    for (const id of bereft) if (pass.isCurrent()) await removeCredential(pass, id);
    return {
      hasChanged: pass.result.removed.length > 0,
      isUnfinished: pass.withdrawn.size > 0 || bereft.some((id) => sourceOf(id, stored) !== undefined),
    };
  });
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
    await deliverCredential(pass, id, entry, stored);
  }
  for (const id of [...owned].filter((id) => !Object.hasOwn(providers, id))) {
    if (!isCurrent()) return result;
    await removeCredential(pass, id);
  }
  return result;
}
