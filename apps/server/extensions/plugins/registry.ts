// Which plugins a workspace has, and what they have put where: one document for each workspace.
import { z } from "zod";
import { ensurePlainObject, type JsonRecord, parseJsonOrNothing } from "../../platform/base/util.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { createWorkspaceKvStore } from "../../platform/store/kv-store.ts";
import { type InstalledCloudPlugin, installedCloudPluginSchema } from "./contracts.ts";
import type { Fingerprints } from "./mcp-servers.ts";

/** By their ids. */
export interface CloudImports {
  skills: JsonRecord;
  providers: JsonRecord;
  marketplaces: JsonRecord;
  plugins: JsonRecord;
}

/** What an installation has brought into being; written down before it begins to. */
export interface InstallationTrace {
  /** From the workspace's root, with "/" as separator. */
  paths: string[];
  /** The fingerprints of the MCP entries, by name. */
  mcp: Fingerprints;
}

export interface PluginRegistry extends CloudImports {
  /** By plugin id. */
  traces: JsonRecord;
  /** Folders that were made for plugins; they go when they are empty. */
  madeFolders: string[];
}

const texts = z.array(z.string()).catch([]);
const documents = createWorkspaceKvStore<PluginRegistry>({
  tableName: "cloud_plugin_install_configs",
  valueColumn: "config_json",
  parse(text) {
    const stored = ensurePlainObject(parseJsonOrNothing(text));
    return {
      skills: ensurePlainObject(stored.skills),
      providers: ensurePlainObject(stored.providers),
      marketplaces: ensurePlainObject(stored.marketplaces),
      plugins: ensurePlainObject(stored.plugins),
      traces: ensurePlainObject(stored.traces),
      madeFolders: texts.parse(stored.madeFolders),
    };
  },
  serialize: (value) => JSON.stringify(value),
});

export async function readInstalledCloudPlugins(
  config: ServerConfig,
  workspaceId: string,
): Promise<CloudImports> {
  const { skills, providers, marketplaces, plugins } = await readPluginRegistry(config, workspaceId);
  return { skills, providers, marketplaces, plugins };
}

export async function readPluginRegistry(config: ServerConfig, workspaceId: string): Promise<PluginRegistry> {
  return (await documents.get(config, workspaceId)) ?? emptyRegistry();
}

export function changePluginRegistry(
  config: ServerConfig,
  workspaceId: string,
  change: (current: PluginRegistry) => PluginRegistry,
): Promise<void> {
  return documents.transact(config, (table) =>
    table.set(workspaceId, change(table.getRow(workspaceId)?.value ?? emptyRegistry())),
  );
}

export function installedPlugin(
  { plugins }: CloudImports,
  pluginId: string,
): InstalledCloudPlugin | undefined {
  return installedCloudPluginSchema.safeParse(entryOf(plugins, pluginId)).data;
}

export function installationTrace(registry: PluginRegistry, pluginId: string): InstallationTrace {
  const { paths, mcp } = ensurePlainObject(entryOf(registry.traces, pluginId));
  const fingerprints = Object.entries(ensurePlainObject(mcp)).map(([name, value]) => [
    name,
    texts.parse(value),
  ]);
  return { paths: texts.parse(paths), mcp: Object.fromEntries(fingerprints) };
}

/** A copy of the map with the entry, or without it. Ids come from outside: any of them must do as a key. */
export function withEntry(map: JsonRecord, id: string, value: unknown): JsonRecord {
  const others = Object.entries(map).filter(([key]) => key !== id);
  return Object.fromEntries(value === undefined ? others : [...others, [id, value]]);
}

function entryOf(map: JsonRecord, id: string): unknown {
  return Object.hasOwn(map, id) ? map[id] : undefined;
}

function emptyRegistry(): PluginRegistry {
  return { skills: {}, providers: {}, marketplaces: {}, plugins: {}, traces: {}, madeFolders: [] };
}
