// Which credentials in an engine are the server's to remove, also after a restart.
import type { ServerConfig } from "../../platform/model/types.ts";
import {
  readTidewellWorkspaceConfig,
  writeTidewellWorkspaceConfig,
} from "../../platform/store/workspace-config.ts";
import { readStringList } from "./connection.ts";
import type { ManagedProviderAuthTarget } from "./credential-target.ts";

/** Provider ids. */
export interface CredentialOwnership {
  /** The engine may hold a credential that this server has delivered. */
  owned: Set<string>;
  /** Those of them whose stored credential the user has deleted since. */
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

/** Beside the documents of workspaces, under an id that no workspace has. */
function recordId({ ownershipScope }: ManagedProviderAuthTarget): string {
  return `__managed_provider_auth__:${ownershipScope}`;
}
