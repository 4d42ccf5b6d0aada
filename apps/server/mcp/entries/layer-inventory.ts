// Lists every MCP entry of every configuration layer, for diagnostics. The engine isn't asked, so the list doesn't say
// which of several entries with one name is in force.

import { readJsoncFile } from "@tidewell/base/jsonc.ts";
import { ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import type { RuntimeOpencodeConfig } from "../../platform/store/engine-config.ts";
import { runtimeMcpMap } from "../../platform/store/engine-config-merge.ts";
import { configLayerPaths, staticMcpEntries } from "./config-layers.ts";
import { deniedToolIds, isValidLayer, mcpDenial } from "./static-tool-policy.ts";

export type McpLayerSource = "config.global" | "config.remote" | "config.project";
/**
 * An "invalid" layer still contributes the entries that could be read, an "unreadable" one
 * contributes none.
 */
export type McpLayerStatus = "available" | "missing" | "invalid" | "unreadable";

export interface McpLayerInventory {
  items: McpLayerItem[];
  layerStatus: { project: McpLayerStatus; global: McpLayerStatus };
  toolPolicy: {
    scope: "passive-static-subset";
    /**
     * Available only with a query and with both files usable. Otherwise `deniedToolIds` is empty,
     * which then doesn't mean that every tool is allowed.
     */
    status: "available" | "unavailable";
    inspectedToolIds: string[];
    deniedToolIds: string[];
  };
  collisions: { name: string; sources: McpLayerSource[] }[];
}

export interface McpLayerItem {
  name: string;
  /** The entry as found, with its credentials. */
  config: unknown;
  source: McpLayerSource;
  /**
   * Left out when no rule applies, never false.
   */
  disabledByTools?: true;
}

export interface McpToolPolicyQuery {
  agentName: string;
  mcpName: string;
  toolIds: readonly string[];
}

export interface McpLayerInventoryOptions {
  globalConfigPath?: string;
  /** The limit for each static file. */
  maxConfigBytes?: number;
  signal?: AbortSignal;
  toolPolicy?: McpToolPolicyQuery;
}

const DEFAULT_MAX_CONFIG_BYTES = 1024 * 1024;

/** Lists the entries. Only throws when the signal fires, with the signal's reason. */
export async function inspectMcpLayersFromRuntimeSnapshot(
  workspaceRoot: string,
  runtimeConfig: RuntimeOpencodeConfig,
  options: McpLayerInventoryOptions = {},
): Promise<McpLayerInventory> {
  const paths = await configLayerPaths(workspaceRoot, options.globalConfigPath);
  const [project, global] = await Promise.all([
    readStaticLayer(paths.project, options),
    readStaticLayer(paths.global, options),
  ]);
  // A signal can fire after the reads have succeeded, or when no path led to a read, so neither
  // read would have thrown for it.
  options.signal?.throwIfAborted();

  const query = options.toolPolicy;
  // A missing file holds no rules and so hides none. An invalid or unreadable one might, so no
  // verdict on the tools is given.
  const isUsable = [project, global].every(({ status }) => status === "available" || status === "missing");
  const inspected = [...new Set(query?.toolIds)];
  // Global comes first, so that the project's rules count as the later ones.
  const files = [global.config, project.config];
  const denied = query && isUsable ? deniedToolIds(files, query.agentName, inspected) : [];

  const denials = files.map(mcpDenial);
  // The queried server is judged by its exact tool ids, and isn't marked when the policy is
  // unavailable. Other servers are marked as soon as either file denies them.
  const isDisabled = (name: string) =>
    name === query?.mcpName ? denied.length > 0 : denials.some((denies) => denies(name));
  // This order is also that of the items and of the sources in a collision. A name found in
  // several layers stays in the list once for each.
  const found: [string, unknown, McpLayerSource][] = [
    ...entriesOf(staticMcpEntries(global.config), "config.global"),
    ...entriesOf(Object.entries(runtimeMcpMap(runtimeConfig)), "config.remote"),
    ...entriesOf(staticMcpEntries(project.config), "config.project"),
  ];
  return {
    items: found.map(([name, config, source]) => ({
      name,
      config,
      source,
      ...(isDisabled(name) && { disabledByTools: true }),
    })),
    layerStatus: { project: project.status, global: global.status },
    toolPolicy: {
      scope: "passive-static-subset",
      status: query && isUsable ? "available" : "unavailable",
      inspectedToolIds: inspected,
      deniedToolIds: denied,
    },
    collisions: collisionsIn(found),
  };
}

interface StaticLayer {
  status: McpLayerStatus;
  config: JsonRecord;
}

async function readStaticLayer(
  path: string | undefined,
  options: McpLayerInventoryOptions,
): Promise<StaticLayer> {
  const { maxConfigBytes = DEFAULT_MAX_CONFIG_BYTES, signal } = options;
  if (path === undefined) return { status: "missing", config: {} };
  try {
    // Broken text is reported through `invalid` rather than as a failure, so its readable entries
    // can still be listed.
    const limits = { allowInvalid: true, maxBytes: maxConfigBytes, signal };
    const { data, invalid, missing } = await readJsoncFile(path, {}, limits);
    const config = ensurePlainObject(data);
    // The raw data is tested, as `config` is a plain object whatever the file held. This comes
    // before `missing`: the fallback {} of an absent file must pass as a valid layer.
    if (invalid || !isRecord(data) || !isValidLayer(config)) return { status: "invalid", config };
    return { status: missing ? "missing" : "available", config };
  } catch {
    // Without this, an aborted read would be taken for an unreadable file.
    signal?.throwIfAborted();
    return { status: "unreadable", config: {} };
  }
}

function entriesOf(
  entries: Iterable<[string, unknown]>,
  source: McpLayerSource,
): [string, unknown, McpLayerSource][] {
  return [...entries].map(([name, config]) => [name, config, source]);
}

function collisionsIn(found: readonly [string, unknown, McpLayerSource][]): McpLayerInventory["collisions"] {
  const sources = new Map<string, McpLayerSource[]>();
  // A layer holds a name at most once, so two sources mean two layers. With "shared" in all three,
  // the list grows to global, remote, project, and the filter below keeps it.
  for (const [name, , source] of found) sources.set(name, [...(sources.get(name) ?? []), source]);
  return [...sources].filter(([, all]) => all.length > 1).map(([name, all]) => ({ name, sources: all }));
}
