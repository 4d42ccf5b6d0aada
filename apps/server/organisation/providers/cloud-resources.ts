// Reads the organisation's offers to a member, and the list of those that a workspace has installed. Both come from
// outside, so invalid entries are left out.

import { ensurePlainObject, isRecord, type JsonRecord, nonBlank } from "@tidewell/base/values.ts";
import type { MarketplaceSnapshot, PluginSnapshot, ResourceSnapshot } from "@tidewell/types";
import { readStringList } from "./connection.ts";

/** A resource that was installed from the cloud. Without `updatedAt`, its version is unknown. */
export interface InstalledResource {
  id: string;
  updatedAt?: string;
}

export interface InstalledPlugin extends InstalledResource {
  marketplaceId?: string;
  files: InstalledResource[];
}

/** The installed resources by their ids. */
export interface WorkspaceCloudImports {
  providers: ReadonlyMap<string, InstalledResource>;
  marketplaces: ReadonlyMap<string, InstalledResource>;
  plugins: ReadonlyMap<string, InstalledPlugin>;
}

/** Reads a snapshot. Returns null if it doesn't name its organisation and member, or has no resources. */
export function normalizeResourceSnapshot(value: unknown): ResourceSnapshot | null {
  if (!isRecord(value) || !isRecord(value.resources)) return null;
  const organizationId = nonBlank(value.organizationId);
  const orgMemberId = nonBlank(value.orgMemberId);
  if (!organizationId || !orgMemberId) return null;
  const { llmProviders, marketplaces } = value.resources;
  return {
    organizationId,
    orgMemberId,
    teamIds: readStringList(value.teamIds),
    resources: {
      llmProviders: Object.fromEntries(readEntries(llmProviders, nonBlank)),
      marketplaces: Object.fromEntries(readEntries(marketplaces, readMarketplace)),
    },
  };
}

/** Reads the `cloudImports` of a workspace's document. */
export function readWorkspaceCloudImports(document: JsonRecord): WorkspaceCloudImports {
  const { providers, marketplaces, plugins } = ensurePlainObject(document.cloudImports);
  return {
    providers: installedById(providers, "cloudProviderId", readInstalled),
    marketplaces: installedById(marketplaces, "marketplaceId", readInstalled),
    plugins: installedById(plugins, "pluginId", (id, entry) => ({
      ...readInstalled(id, entry),
      marketplaceId: nonBlank(entry.marketplaceId),
      files: readItems(entry.files, (file) => {
        const fileId = nonBlank(file.configObjectId);
        return fileId && readInstalled(fileId, file);
      }),
    })),
  };
}

/** Reads the entries of an object by their trimmed keys. If two keys are equal then, the last value counts. */
export function readEntries<T>(value: unknown, read: (entry: unknown) => T | undefined): Map<string, T> {
  const entries = new Map<string, T>();
  for (const [key, entry] of Object.entries(ensurePlainObject(value))) {
    const name = key.trim();
    const content = read(entry);
    if (name && content !== undefined) entries.set(name, content);
  }
  return entries;
}

/** Reads the objects in a list, and leaves out invalid ones. */
export function readItems<T extends object>(
  value: unknown,
  read: (item: JsonRecord) => T | "" | undefined,
): T[] {
  if (!Array.isArray(value)) return [];
  return value.filter(isRecord).flatMap((item) => read(item) || []);
}

function readMarketplace(value: unknown): MarketplaceSnapshot | undefined {
  const { lastUpdatedAt: stamp, plugins } = ensurePlainObject(value);
  const lastUpdatedAt = nonBlank(stamp);
  return lastUpdatedAt ? { lastUpdatedAt, plugins: readItems(plugins, readPlugin) } : undefined;
}

function readPlugin(value: JsonRecord): PluginSnapshot | undefined {
  const pluginId = nonBlank(value.pluginId);
  const lastUpdatedAt = nonBlank(value.lastUpdatedAt);
  if (!pluginId || !lastUpdatedAt) return undefined;
  const configItems = readItems(value.configItems, (item) => {
    const configItemId = nonBlank(item.configItemId);
    const itemUpdatedAt = nonBlank(item.lastUpdatedAt);
    return configItemId && itemUpdatedAt ? { configItemId, lastUpdatedAt: itemUpdatedAt } : undefined;
  });
  return { pluginId, lastUpdatedAt, configItems };
}

function installedById<T>(
  value: unknown,
  idField: string,
  read: (id: string, entry: JsonRecord) => T,
): Map<string, T> {
  const found = Object.entries(ensurePlainObject(value)).flatMap(([key, entry]): [string, T][] => {
    if (!isRecord(entry)) return [];
    const id = nonBlank(entry[idField]) ?? key.trim();
    return id ? [[id, read(id, entry)]] : [];
  });
  return new Map(found);
}

function readInstalled(id: string, entry: JsonRecord): InstalledResource {
  return { id, updatedAt: nonBlank(entry.updatedAt) };
}
