// Removes the organisation's providers from single workspaces, so that only the engine-global row has them. Workspaces
// hold neither entries of their own nor records of earlier imports.
import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { readRuntimeOpencodeConfig, writeRuntimeOpencodeConfig } from "../../platform/store/engine-config.ts";
import { mergeRuntimeProviderUpdate } from "../../platform/store/engine-config-merge.ts";
import {
  hasTidewellWorkspaceConfig,
  readTidewellWorkspaceConfig,
  writeTidewellWorkspaceConfig,
} from "../../platform/store/workspace-config.ts";
import { readTidewellConfigForStatus } from "../../workspace/records/tidewell-document.ts";

/**
 * `changed` covers both kinds of cleanup. A run that only empties import records gives `changed`
 * true and `runtimeChanged` false.
 */
export interface TakeoverCleanup {
  changed: boolean;
  /** True if an entry was removed that an engine may have read. */
  runtimeChanged: boolean;
}

/**
 * Handles one workspace after another. If a read or write fails, the call rejects: workspaces
 * before it stay cleaned, and those after it are untouched.
 */
export async function cleanupWorkspaceTakeovers(
  config: ServerConfig,
  ownedProviderIds: ReadonlySet<string>,
): Promise<TakeoverCleanup> {
  let changed = false;
  let runtimeChanged = false;
  // Loops over a copy, as the list could change during the awaits.
  for (const workspace of [...config.workspaces]) {
    if (await removeProviders(config, workspace, ownedProviderIds)) runtimeChanged = true;
    if (await emptyImportBaselines(config, workspace)) changed = true;
  }
  return { changed: changed || runtimeChanged, runtimeChanged };
}

async function removeProviders(
  config: ServerConfig,
  { id }: WorkspaceInfo,
  ownedProviderIds: ReadonlySet<string>,
): Promise<boolean> {
  // This read only decides whether a write is needed, so a workspace without owned providers costs
  // none.
  const row = await readRuntimeOpencodeConfig(config, id);
  const taken = Object.keys(row.provider ?? {}).filter((providerId) => ownedProviderIds.has(providerId));
  if (taken.length === 0) return false;
  // The patch is merged into the row as it is at the time of writing and names only the ids in
  // `taken`, so other entries written since the read survive.
  const { changed } = await writeRuntimeOpencodeConfig(config, id, (current) => ({
    ...current,
    provider: mergeRuntimeProviderUpdate(current.provider, removalOf(taken)),
  }));
  return changed;
}

/** Makes a patch for `mergeRuntimeProviderUpdate` that removes providers. */
export function removalOf(providerIds: Iterable<string>): JsonRecord {
  // The ids "a" and "b" give { a: null, b: null }.
  return Object.fromEntries([...providerIds].map((id) => [id, null]));
}

async function emptyImportBaselines(config: ServerConfig, workspace: WorkspaceInfo): Promise<boolean> {
  const { id, path, workspaceType } = workspace;
  const isStored = await hasTidewellWorkspaceConfig(config, id);
  const hasFolder = workspaceType !== "remote" && path.trim() !== "";
  // Without a stored document or a local folder there is nothing to read.
  if (!isStored && !hasFolder) return false;
  const document = isStored
    ? await readTidewellWorkspaceConfig(config, id)
    : (await readTidewellConfigForStatus(path)).data;
  // Only a test here: the result is dropped, and the removal is done again below on the document
  // being written.
  if (!removeCloudProviderImportBaselines(document)) return false;
  await writeTidewellWorkspaceConfig(config, id, (current) => {
    // A document from the folder is the base only while the store is still empty. If another
    // writer has stored one since the check, that one wins.
    const latest = isStored || Object.keys(current).length > 0 ? current : document;
    return removeCloudProviderImportBaselines(latest) ?? latest;
  });
  return true;
}

/** Returns the document without records of earlier imports, or undefined if it has none. */
function removeCloudProviderImportBaselines(document: JsonRecord): JsonRecord | undefined {
  const { cloudImports } = document;
  if (!isRecord(cloudImports) || !isRecord(cloudImports.providers)) return undefined;
  // An emptied map counts as nothing to remove, so a second run doesn't write again.
  if (Object.keys(cloudImports.providers).length === 0) return undefined;
  return { ...document, cloudImports: { ...cloudImports, providers: {} } };
}
