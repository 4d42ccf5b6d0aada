// Installs a plugin into a workspace as one unit, and removes it again without a trace.
import { join } from "node:path";
import { askFolder } from "@tidewell/base/answering-folder.ts";
import { hashToken } from "@tidewell/base/digests.ts";
import { ApiError, errorMessage } from "@tidewell/base/errors.ts";
import { ranSince } from "@tidewell/base/process-alive.ts";
import { ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";
import { START_WAIT_MS } from "../../platform/model/silent-drive.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { withFileLock } from "../../platform/store/file-lock.ts";
import { runtimeStorageDir } from "../../platform/store/runtime-db.ts";
import { removeLeftOversBelow } from "../../workspace/files/left-over-files.ts";
import { type FilePlan, plainFiles, planFiles } from "./component-files.ts";
import type {
  CloudPluginResolved,
  InstalledCloudPlugin,
  InstalledCloudPluginFile,
  PluginMembership,
} from "./contracts.ts";
import {
  expectedFingerprints,
  type Fingerprints,
  type PluginPlace,
  planServers,
  replaceEntries,
  type ServerPlan,
} from "./mcp-servers.ts";
import {
  changedFiles,
  foldersOf,
  isThere,
  missingFolders,
  type PlacedFile,
  placeFiles,
  removeEmptyFolders,
  removeFiles,
} from "./placed-files.ts";
import {
  changePluginRegistry,
  type InstallationTrace,
  installationTrace,
  installedPlugin,
  type PluginRegistry,
  readPluginRegistry,
  unfinishedPlugin,
  withEntry,
} from "./registry.ts";

export interface Marketplace {
  id: string;
  name: string;
  updatedAt: string | null;
}

export interface PluginInstallation extends PluginPlace {
  marketplace?: Marketplace | null;
  resolved: CloudPluginResolved;
}

export interface InstallationResult {
  item: InstalledCloudPlugin;
  warnings: string[];
}

/** Runs installations and removals one after another, also those of other servers: they share folders and documents. */
function inTurn<T>(config: ServerConfig, work: () => Promise<T>): Promise<T> {
  return withFileLock(join(runtimeStorageDir(config), "plugins"), work);
}

/** Installs a plugin. It replaces an earlier version, and removes files that the new one lacks. */
export function installCloudPlugin(installation: PluginInstallation): Promise<InstallationResult> {
  return inTurn(installation.serverConfig, () => install(installation));
}

/** Removes a plugin. Throws if the workspace doesn't have it. */
export function removeCloudPlugin({
  pluginId,
  ...place
}: PluginPlace & { pluginId: string }): Promise<InstalledCloudPlugin> {
  const { serverConfig, workspaceId } = place;
  return inTurn(serverConfig, async () => {
    const item = await requireInstalledPlugin(serverConfig, workspaceId, pluginId);
    const trace = installationTrace(await readPluginRegistry(serverConfig, workspaceId), pluginId);
    await takeOut(place, pluginId, trace);
    return item;
  });
}

/** Returns a warning for each file that a removal has left, because somebody had changed it. */
export async function keptFilesWarnings(
  { workspaceRoot }: Pick<PluginPlace, "workspaceRoot">,
  { files }: InstalledCloudPlugin,
): Promise<string[]> {
  const warnings = files.map(async ({ path }) =>
    path !== null && (await isThere(workspaceRoot, path))
      ? [`${path} was changed since it was installed and stays as it is.`]
      : [],
  );
  return (await Promise.all(warnings)).flat();
}

export async function requireInstalledPlugin(
  config: ServerConfig,
  workspaceId: string,
  pluginId: string,
): Promise<InstalledCloudPlugin> {
  const registry = await readPluginRegistry(config, workspaceId);
  const item = installedPlugin(registry, pluginId) ?? unfinishedPlugin(registry, pluginId);
  if (item) return item;
  throw new ApiError(404, "cloud_plugin_not_found", "This plugin is not installed in the workspace");
}

/**
 * Undoes installations that a crash has cut short. An update that was cut short stays: the earlier version is listed,
 * and can be installed again or removed.
 */
export async function undoInterruptedInstallations(config: ServerConfig): Promise<void> {
  for (const { id: workspaceId, path: workspaceRoot, workspaceType } of config.workspaces) {
    if (workspaceType === "remote") continue;
    const place = { serverConfig: config, workspaceId, workspaceRoot };
    const registry = await readPluginRegistry(config, workspaceId);
    for (const pluginId of Object.keys(registry.traces)) {
      const trace = installationTrace(registry, pluginId);
      const isAtWork = trace.worker && ranSince(trace.worker.pid, trace.worker.since);
      if (Object.hasOwn(registry.plugins, pluginId) || isAtWork) continue;
      // Leave a folder that can't be looked into now to the next start.
      const { isSilent, foreignLink } = await askFolder(workspaceRoot, START_WAIT_MS);
      if (isSilent || foreignLink) break;
      // Temporary files would keep the plugin's folders from being removed as empty.
      await removeLeftOversBelow(join(workspaceRoot, ".opencode"));
      await inTurn(config, () => takeOut(place, pluginId, trace)).catch((error) => {
        console.warn(
          `[tidewell] ${pluginId} was installed in part and is still there: ${errorMessage(error)}`,
        );
      });
    }
  }
}

async function install(installation: PluginInstallation): Promise<InstallationResult> {
  const { serverConfig, workspaceId, workspaceRoot, resolved } = installation;
  const { id: pluginId } = resolved.plugin;
  const registry = await readPluginRegistry(serverConfig, workspaceId);
  const before = installationTrace(registry, pluginId);
  const copies = await findCopies(workspaceRoot, resolved, registry);
  const copied = new Set(copies.map(({ path }) => path));
  const files = await planFiles(workspaceRoot, resolved, new Set([...before.paths, ...copied]));
  const planned = [...files.files.values()];
  const folders = [...(await missingFolders(workspaceRoot, planned)), ...foldersOf(copies)];
  const servers = planAllServers(resolved.memberships);
  const added = planned.map(({ path }) => path).filter((path) => !copied.has(path));
  const trace = {
    // Leave out the files that came with a copied folder, so that they stay if the installation fails.
    paths: [...new Set([...before.paths, ...added])],
    texts: { ...before.texts, ...textsOf(planned, before.texts) },
    mcp: await expectedFingerprints(installation, entriesOf(servers), before.mcp),
    worker: { pid: process.pid, since: Date.now() },
  };

  // Stored before any file is written. If the installation is interrupted, the next one, a removal or the next start
  // finds its files by this.
  await changePluginRegistry(serverConfig, workspaceId, (current) => ({
    ...current,
    traces: withEntry(current.traces, pluginId, trace),
    madeFolders: [...new Set([...current.madeFolders, ...folders])],
  }));
  try {
    const changed = await changedFiles(workspaceRoot, { ...textsOf(copies), ...before.texts });
    return await carryOut(installation, { ...files, servers, changed }, trace);
  } catch (error) {
    // If there was an earlier version, it stays listed, so that it can be installed again or removed.
    const cleanUp = installedPlugin(registry, pluginId)
      ? changePluginRegistry(serverConfig, workspaceId, (current) => ({
          ...current,
          traces: withEntry(current.traces, pluginId, trace),
        }))
      : takeOut(installation, pluginId, trace);
    await cleanUp.catch(() => {});
    throw error;
  }
}

/**
 * Finds files of the plugin in a folder that was copied from another workspace, where the plugin was installed. If one
 * of them still has the plugin's own text, all count as the plugin's.
 */
async function findCopies(
  workspaceRoot: string,
  resolved: CloudPluginResolved,
  registry: PluginRegistry,
): Promise<PlacedFile[]> {
  const ids = Object.keys(registry.traces);
  if (ids.includes(resolved.plugin.id)) return [];
  const ofOthers = new Set(ids.flatMap((id) => installationTrace(registry, id).paths));
  const found: PlacedFile[] = [];
  for (const file of await plainFiles(resolved)) {
    if (!ofOthers.has(file.path) && (await isThere(workspaceRoot, file.path))) found.push(file);
  }
  const changed = await changedFiles(workspaceRoot, textsOf(found));
  return changed.size < found.length ? found : [];
}

interface Plan extends FilePlan {
  servers: PlannedServers;
  /** Files of the earlier version that somebody has changed since. */
  changed: ReadonlySet<string>;
}

/** Writes the files and entries. At every moment, the stored trace covers everything that exists of the plugin. */
async function carryOut(
  installation: PluginInstallation,
  { files, warnings, servers, changed }: Plan,
  trace: InstallationTrace,
): Promise<InstallationResult> {
  const { serverConfig, workspaceId, workspaceRoot, marketplace = null, resolved } = installation;
  const { id: pluginId, name, updatedAt } = resolved.plugin;
  const planned = [...files.values()];
  const fresh = planned.filter(({ path }) => !changed.has(path));
  await placeFiles(workspaceRoot, fresh);

  const replaced = await replaceEntries(installation, trace.mcp, entriesOf(servers));
  trace.mcp = replaced.fingerprints;

  const paths = planned.map(({ path }) => path);
  const outdated = trace.paths.filter((path) => !paths.includes(path) && !changed.has(path));
  await removeFiles(workspaceRoot, outdated);

  const installed = resolved.memberships.flatMap((membership) => {
    const path = files.get(membership)?.path;
    const names = [...(servers.get(membership)?.entries.keys() ?? [])];
    const isInstalled = path !== undefined || names.some((one) => Object.hasOwn(trace.mcp, one));
    return isInstalled ? [installedFile(membership, path ?? null)] : [];
  });
  const item = { pluginId, name, marketplaceId: marketplace?.id ?? null, updatedAt, files: installed };
  const kept = paths
    .filter((path) => changed.has(path))
    .map((path) => [path, trace.texts[path] ?? []] as const);
  const texts = { ...Object.fromEntries(kept), ...textsOf(fresh) };
  await changePluginRegistry(serverConfig, workspaceId, (current) => ({
    ...current,
    plugins: withEntry(current.plugins, pluginId, item),
    traces: withEntry(current.traces, pluginId, { paths, texts, mcp: trace.mcp }),
    marketplaces: withPlugin(current.marketplaces, pluginId, marketplace),
  }));
  await sweepFolders(installation);
  const ofServers = [...servers.values()].flatMap((plan) => plan.warnings);
  const ofChanged = [...changed].map((path) => {
    const way = paths.includes(path) ? " Delete it and install again to get the plugin's own." : "";
    return `${path} was changed since it was installed and stays as it is.${way}`;
  });
  return { item, warnings: [...warnings, ...ofChanged, ...ofServers, ...replaced.warnings] };
}

/**
 * Returns the digests that count as the plugin's own, by path. Until the new files are in place, the earlier texts
 * count too.
 */
function textsOf(files: readonly PlacedFile[], before: Fingerprints = {}): Fingerprints {
  return Object.fromEntries(
    files.map(({ path, content }) => [path, [...(before[path] ?? []), hashToken(content)]]),
  );
}

type PlannedServers = ReadonlyMap<PluginMembership, ServerPlan>;

function planAllServers(memberships: readonly PluginMembership[]): PlannedServers {
  const components = memberships.filter(({ configObject }) => configObject.objectType === "mcp");
  return new Map(components.map((membership) => [membership, planServers(membership)]));
}

function entriesOf(servers: PlannedServers): Map<string, JsonRecord> {
  return new Map([...servers.values()].flatMap((plan) => [...plan.entries]));
}

function installedFile(
  { configObjectId, configObject }: PluginMembership,
  path: string | null,
): InstalledCloudPluginFile {
  const { objectType, title, updatedAt } = configObject;
  return { configObjectId, objectType, title, path, updatedAt };
}

async function takeOut(place: PluginPlace, pluginId: string, trace: InstallationTrace): Promise<void> {
  const { serverConfig, workspaceId, workspaceRoot } = place;
  await replaceEntries(place, trace.mcp, new Map());
  // Keep a file that somebody has changed since: it is their work, like a changed MCP entry.
  const changed = await changedFiles(workspaceRoot, trace.texts);
  await removeFiles(
    workspaceRoot,
    trace.paths.filter((path) => !changed.has(path)),
  );
  await changePluginRegistry(serverConfig, workspaceId, (current) => ({
    ...current,
    plugins: withEntry(current.plugins, pluginId, undefined),
    traces: withEntry(current.traces, pluginId, undefined),
    marketplaces: withPlugin(current.marketplaces, pluginId, null),
  }));
  await sweepFolders(place);
}

/** Removes empty folders that were made for plugins. */
async function sweepFolders({ serverConfig, workspaceId, workspaceRoot }: PluginPlace): Promise<void> {
  const { madeFolders } = await readPluginRegistry(serverConfig, workspaceId);
  const used = await removeEmptyFolders(workspaceRoot, madeFolders);
  if (used.length === madeFolders.length) return;
  await changePluginRegistry(serverConfig, workspaceId, (current) => ({ ...current, madeFolders: used }));
}

/** Lists the plugin under this marketplace alone. A marketplace without plugins leaves the workspace's list. */
function withPlugin(marketplaces: JsonRecord, pluginId: string, marketplace: Marketplace | null): JsonRecord {
  const known = new Map<string, JsonRecord & { pluginIds: unknown[] }>(
    Object.entries(marketplaces).map(([id, value]) => {
      const entry = ensurePlainObject(value);
      const pluginIds: unknown[] = Array.isArray(entry.pluginIds) ? entry.pluginIds : [];
      return [id, { ...entry, pluginIds: pluginIds.filter((one) => one !== pluginId) }];
    }),
  );
  if (marketplace) {
    const { id, name, updatedAt } = marketplace;
    const pluginIds = [...(known.get(id)?.pluginIds ?? []), pluginId];
    known.set(id, { marketplaceId: id, name, updatedAt, pluginIds });
  }
  return Object.fromEntries([...known].filter(([, { pluginIds }]) => pluginIds.length > 0));
}
