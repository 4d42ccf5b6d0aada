// Finds installed cloud resources of a workspace that the organisation has changed since. The desktop posts the
// organisation's offers. The changes are stored in the workspace's document, for each member, until the desktop handles
// them.

import { ensurePlainObject, type JsonRecord, nonBlank } from "@tidewell/base/values.ts";
import type { PluginSnapshot, ResourceSnapshot } from "@tidewell/types";
import {
  type InstalledPlugin,
  normalizeResourceSnapshot,
  readEntries,
  readItems,
  readWorkspaceCloudImports,
  type WorkspaceCloudImports,
} from "./cloud-resources.ts";
import { readStringList } from "./connection.ts";

/**
 * These lists exist at run time too, because `readChange` checks stored text against them. A kind
 * that is missing here is dropped when the state is read.
 */
const CHANGE_KINDS = ["new", "modified", "removed"] as const;
const RESOURCE_KINDS = ["llmProvider", "marketplace", "plugin", "configItem"] as const;

export interface DesktopCloudSyncChange {
  id: string;
  /** "new": the resource was installed without a time stamp, and the organisation now has one. */
  kind: (typeof CHANGE_KINDS)[number];
  resourceKind: (typeof RESOURCE_KINDS)[number];
  marketplaceId?: string;
  pluginId?: string;
  /**
   * Null if the installation has recorded no time stamp.
   */
  previousLastUpdatedAt: string | null;
  /**
   * Null if the organisation doesn't offer the resource any more, which goes with the kind
   * "removed".
   */
  nextLastUpdatedAt: string | null;
  /**
   * The time of the run that found the change. A later run that finds the same resource changed
   * replaces it with its own time.
   */
  queuedAt: number;
}

/** The state for one member of one organisation. */
export interface DesktopCloudSyncEntry {
  contextKey: string;
  /**
   * The time of this member's last sync, which moves on even if that sync found no changes.
   */
  fetchedAt: number;
  organizationId: string;
  orgMemberId: string;
  pendingChanges: DesktopCloudSyncChange[];
  snapshot: ResourceSnapshot;
  teamIds: string[];
}

export interface DesktopCloudSyncState {
  version: 1;
  /** 0 before the first sync. */
  updatedAt: number;
  entries: Record<string, DesktopCloudSyncEntry>;
}

export interface DesktopCloudSyncResult {
  /** The changes that this run has found. */
  changes: DesktopCloudSyncChange[];
  /** The document, with the new state. */
  tidewell: JsonRecord;
  state: DesktopCloudSyncState;
}

/**
 * Compares the installed resources with the posted offers and returns a new document object, which
 * the caller has to store. `changes` holds only this run's findings, while the member's entry in
 * `state` also holds older ones that are still pending.
 */
export function syncDesktopCloudResources({
  tidewell,
  snapshot,
  now = Date.now(),
}: {
  tidewell: JsonRecord;
  snapshot: ResourceSnapshot;
  now?: number;
}): DesktopCloudSyncResult {
  const { organizationId, orgMemberId, teamIds } = snapshot;
  // For example "org::mem" for organisation "org" and member "mem". Members of the same workspace
  // thus have separate queues.
  const contextKey = `${organizationId}::${orgMemberId}`;
  const changes = changesSince(readWorkspaceCloudImports(tidewell), snapshot, now);
  // Starts from all stored entries, so that other members keep theirs. Entries that can't be read
  // are already gone here, and so vanish from the document with this write.
  const entries = new Map(Object.entries(readDesktopCloudSyncState(tidewell).entries));
  // The earlier pending changes are read from the map before this call replaces the entry, so they
  // are carried over.
  entries.set(contextKey, {
    contextKey,
    fetchedAt: now,
    organizationId,
    orgMemberId,
    pendingChanges: mergeChanges(entries.get(contextKey)?.pendingChanges ?? [], changes),
    snapshot,
    teamIds,
  });
  const state = { version: 1 as const, updatedAt: now, entries: Object.fromEntries(entries) };
  return { changes, tidewell: { ...tidewell, desktopCloudSync: state }, state };
}

/**
 * Reads the stored state and tolerates damaged parts: an unreadable entry is left out, and an
 * unreadable time becomes 0. The version is set to 1 whatever the document says.
 */
export function readDesktopCloudSyncState(document: JsonRecord): DesktopCloudSyncState {
  const { updatedAt, entries } = ensurePlainObject(document.desktopCloudSync);
  // The context key comes from the entry's place in the record, not from a field inside it, so the
  // two can't disagree.
  const known = [...readEntries(entries, readEntry)].map(([contextKey, entry]) => [
    contextKey,
    { contextKey, ...entry },
  ]);
  return { version: 1, updatedAt: finiteOr(updatedAt, 0), entries: Object.fromEntries(known) };
}

/**
 * An entry is worth nothing without a valid snapshot and is then dropped. Other fields have
 * fallbacks, such as the snapshot's own ids for the organisation and the member.
 */
function readEntry(value: unknown): Omit<DesktopCloudSyncEntry, "contextKey"> | undefined {
  const entry = ensurePlainObject(value);
  const snapshot = normalizeResourceSnapshot(entry.snapshot);
  if (!snapshot) return undefined;
  return {
    fetchedAt: finiteOr(entry.fetchedAt, 0),
    organizationId: nonBlank(entry.organizationId) ?? snapshot.organizationId,
    orgMemberId: nonBlank(entry.orgMemberId) ?? snapshot.orgMemberId,
    pendingChanges: readItems(entry.pendingChanges, readChange),
    snapshot,
    teamIds: readStringList(entry.teamIds),
  };
}

function readChange(value: JsonRecord): DesktopCloudSyncChange | undefined {
  const id = nonBlank(value.id);
  const kind = CHANGE_KINDS.find((known) => known === value.kind);
  const resourceKind = RESOURCE_KINDS.find((known) => known === value.resourceKind);
  // Without these three a change can't be matched or handled, so it is left out. The remaining
  // fields may be absent.
  if (!id || !kind || !resourceKind) return undefined;
  return {
    id,
    kind,
    resourceKind,
    marketplaceId: nonBlank(value.marketplaceId),
    pluginId: nonBlank(value.pluginId),
    previousLastUpdatedAt: nonBlank(value.previousLastUpdatedAt) ?? null,
    nextLastUpdatedAt: nonBlank(value.nextLastUpdatedAt) ?? null,
    queuedAt: finiteOr(value.queuedAt, Date.now()),
  };
}

/** Finds the changes. Resources that the workspace has not installed are ignored. */
function changesSince(
  installed: WorkspaceCloudImports,
  { resources }: ResourceSnapshot,
  queuedAt: number,
): DesktopCloudSyncChange[] {
  const changes: DesktopCloudSyncChange[] = [];
  // Adds a change unless both stamps are present and equal. Stamps are only compared for equality,
  // so an older offered stamp counts as "modified" too.
  const compare = (
    resource: Pick<DesktopCloudSyncChange, "id" | "resourceKind" | "marketplaceId" | "pluginId">,
    previous: string | undefined,
    next: string | undefined,
  ) => {
    if (next !== undefined && previous === next) return;
    // The order matters: a missing offer means "removed" even if the installation has no stamp
    // either. From "1" to "2" is "modified", and from nothing to "3" is "new".
    const kind = next === undefined ? "removed" : previous === undefined ? "new" : "modified";
    changes.push({
      ...resource,
      kind,
      previousLastUpdatedAt: previous ?? null,
      nextLastUpdatedAt: next ?? null,
      queuedAt,
    });
  };

  // A map finds only ids that were really offered. Looking up an id such as "constructor" on the
  // plain object would find an inherited property.
  const stamps = new Map(Object.entries(resources.llmProviders));
  for (const [id, { updatedAt }] of installed.providers) {
    compare({ id, resourceKind: "llmProvider" }, updatedAt, stamps.get(id));
  }
  const marketplaces = new Map(Object.entries(resources.marketplaces));
  for (const [id, { updatedAt }] of installed.marketplaces) {
    compare({ id, resourceKind: "marketplace" }, updatedAt, marketplaces.get(id)?.lastUpdatedAt);
  }
  const locate = pluginLocator(resources);
  for (const [id, plugin] of installed.plugins) {
    const offered = locate(plugin);
    // Prefers the marketplace that offers the plugin now. A plugin that is offered nowhere keeps
    // the installed one, so its removal can still be attributed.
    const marketplaceId = offered?.marketplaceId ?? plugin.marketplaceId;
    compare({ id, resourceKind: "plugin", marketplaceId }, plugin.updatedAt, offered?.plugin.lastUpdatedAt);
    // Without an offer this map is empty, so each installed file is reported as removed together
    // with its plugin.
    const items = new Map(offered?.plugin.configItems.map((item) => [item.configItemId, item.lastUpdatedAt]));
    for (const file of plugin.files) {
      // `pluginId` tells apart files with the same id in different plugins, which would otherwise
      // replace each other in the queue.
      const item = { id: file.id, resourceKind: "configItem" as const, marketplaceId, pluginId: id };
      compare(item, file.updatedAt, items.get(file.id));
    }
  }
  return changes;
}

interface OfferedPlugin {
  marketplaceId: string;
  plugin: PluginSnapshot;
}

/**
 * Returns a function that finds a plugin: in the marketplace that the installed plugin names, else in the first one
 * that has it.
 */
function pluginLocator({
  marketplaces,
}: ResourceSnapshot["resources"]): (plugin: InstalledPlugin) => OfferedPlugin | undefined {
  // Both indexes are built once, so that each installed plugin needs only lookups and no search
  // through all marketplaces.
  const anywhere = new Map<string, OfferedPlugin>();
  const byMarketplace = new Map<string, Map<string, OfferedPlugin>>();
  for (const [marketplaceId, { plugins }] of Object.entries(marketplaces)) {
    const here = new Map<string, OfferedPlugin>();
    for (const plugin of plugins) {
      const offered = { marketplaceId, plugin };
      // Keeps the first of several plugins with the same id, here within one marketplace and below
      // across all of them.
      if (!here.has(plugin.pluginId)) here.set(plugin.pluginId, offered);
      if (!anywhere.has(plugin.pluginId)) anywhere.set(plugin.pluginId, offered);
    }
    byMarketplace.set(marketplaceId, here);
  }
  return ({ id, marketplaceId = "" }) => byMarketplace.get(marketplaceId)?.get(id) ?? anywhere.get(id);
}

/** Merges changes. A new one replaces an older one of the same resource. */
function mergeChanges(
  pending: DesktopCloudSyncChange[],
  changes: readonly DesktopCloudSyncChange[],
): DesktopCloudSyncChange[] {
  const replaced = new Set(changes.map(changeKey));
  // Older changes come first, and a replaced one moves to the end: with `a` and `b` pending, a new
  // change of `a` gives `b`, `a`.
  return [...pending.filter((change) => !replaced.has(changeKey(change))), ...changes];
}

/**
 * Identifies the resource regardless of kind and stamps, so "removed" can replace "modified".
 * Absent ids count as empty text: provider "a" gives "llmProvider::::::a". The marketplace is part
 * of the key, so the same plugin under another marketplace is queued separately.
 */
function changeKey({ resourceKind, marketplaceId = "", pluginId = "", id }: DesktopCloudSyncChange): string {
  return [resourceKind, marketplaceId, pluginId, id].join("::");
}

function finiteOr(value: unknown, fallback: number): number {
  // `Number.isFinite` also rejects NaN and the infinities, which JSON can't represent and would
  // store as null.
  return typeof value === "number" && Number.isFinite(value) ? value : fallback;
}
