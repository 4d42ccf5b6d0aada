// The plugins of a workspace, with the files and entries of each. One document for each workspace.

import { ensurePlainObject, type JsonRecord, ownEntry, parseJsonOrNothing } from "@tidewell/base/values.ts";
import * as z from "zod";
import type { ServerConfig } from "../../platform/model/types.ts";
import { createWorkspaceKvStore } from "../../platform/store/kv-store.ts";
import { type InstalledCloudPlugin, installedCloudPluginSchema } from "./contracts.ts";
import type { Fingerprints } from "./mcp-servers.ts";

/** Imports from marketplaces. Each record has ids as its keys. */
export interface CloudImports {
  skills: JsonRecord;
  providers: JsonRecord;
  marketplaces: JsonRecord;
  plugins: JsonRecord;
}

/** What an installation creates. Stored before the first file is written. */
export interface InstallationTrace {
  /** Paths from the workspace's root, with "/" as separator. */
  paths: string[];
  /** Digests of the plugin's own texts for each file. With another digest, somebody else has changed the file. */
  texts: Fingerprints;
  /** Fingerprints of the MCP entries, by name. */
  mcp: Fingerprints;
  /** The process that runs the installation, until it is finished. */
  worker?: { pid: number; since: number };
}

export interface PluginRegistry extends CloudImports {
  /** Traces by plugin id. */
  traces: JsonRecord;
  /** Folders that were made for plugins. They are removed when they are empty. */
  madeFolders: string[];
}

const texts = z.array(z.string()).catch([]);
const workerSchema = z.object({ pid: z.number(), since: z.number() }).optional().catch(undefined);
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
  return installedCloudPluginSchema.safeParse(ownEntry(plugins, pluginId)).data;
}

export function installationTrace(registry: PluginRegistry, pluginId: string): InstallationTrace {
  const { paths, texts: written, mcp, worker } = ensurePlainObject(ownEntry(registry.traces, pluginId));
  return {
    paths: texts.parse(paths),
    texts: fingerprints(written),
    mcp: fingerprints(mcp),
    worker: workerSchema.parse(worker),
  };
}

/** Describes what is left of an unfinished installation. Only the places of its parts are known. */
export function unfinishedPlugin(
  registry: PluginRegistry,
  pluginId: string,
): InstalledCloudPlugin | undefined {
  if (!Object.hasOwn(registry.traces, pluginId)) return undefined;
  const { paths, mcp } = installationTrace(registry, pluginId);
  const part = (objectType: string, title: string, path: string | null) => {
    return { configObjectId: title, objectType, title, path, updatedAt: null };
  };
  const files = [
    ...paths.map((path) => part(typeOfFile(path), path, path)),
    ...Object.keys(mcp).map((name) => part("mcp", name, null)),
  ];
  return { pluginId, name: pluginId, marketplaceId: null, updatedAt: null, files };
}

/** Returns the kind of a file by its folder: ".opencode/skills/…" holds skills. */
function typeOfFile(path: string): string {
  return (path.split("/")[1] ?? "").replace(/s$/, "");
}

function fingerprints(value: unknown): Fingerprints {
  const entries = Object.entries(ensurePlainObject(value)).map(([name, known]) => [name, texts.parse(known)]);
  return Object.fromEntries(entries);
}

/**
 * Returns a copy of the map with the entry, or without it if `value` is undefined. Ids come from outside, so any text
 * must work as a key.
 */
export function withEntry(map: JsonRecord, id: string, value: unknown): JsonRecord {
  const others = Object.entries(map).filter(([key]) => key !== id);
  return Object.fromEntries(value === undefined ? others : [...others, [id, value]]);
}

function emptyRegistry(): PluginRegistry {
  return { skills: {}, providers: {}, marketplaces: {}, plugins: {}, traces: {}, madeFolders: [] };
}
