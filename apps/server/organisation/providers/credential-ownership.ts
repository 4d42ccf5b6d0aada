// Records which credentials in an engine this server may remove, even after a restart.
import type { ServerConfig } from "../../platform/model/types.ts";
import {
  readTidewellWorkspaceConfig,
  writeTidewellWorkspaceConfig,
} from "../../platform/store/workspace-config.ts";
import { readStringList } from "./connection.ts";
import type { ManagedProviderAuthTarget } from "./credential-target.ts";

/** Sets of provider ids. */
export interface CredentialOwnership {
  /** Providers whose credential this server has delivered, and the engine may still have. */
  owned: Set<string>;
  /** Owned providers whose stored credential the user has deleted since. */
  withdrawn: Set<string>;
}

export async function readCredentialOwnership(
  config: ServerConfig,
  target: ManagedProviderAuthTarget,
): Promise<CredentialOwnership> {
  const record = await readTidewellWorkspaceConfig(config, recordId(target));
  return {
    owned: new Set(readStringList(record.providerIds)),
    withdrawn: new Set(readStringList(record.withdrawnIds)),
  };
}

export async function writeCredentialOwnership(
  config: ServerConfig,
  target: ManagedProviderAuthTarget,
  { owned, withdrawn }: CredentialOwnership,
): Promise<void> {
  await writeTidewellWorkspaceConfig(config, recordId(target), () => ({
    providerIds: [...owned],
    ...(withdrawn.size > 0 && { withdrawnIds: [...withdrawn] }),
  }));
}

/** Returns the record's id among the documents of workspaces. No workspace has this id. */
function recordId({ ownershipScope }: ManagedProviderAuthTarget): string {
  return `__managed_provider_auth__:${ownershipScope}`;
}
