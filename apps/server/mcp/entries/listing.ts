// Lists the MCP servers of a workspace from all of the engine's configuration layers, each with the rules that hide its
// tools.

import type { JsonRecord } from "@tidewell/base/values.ts";
import { inspectEngineMcpRegistrationDetails } from "../../engine/sync/mcp/mcp-evidence.ts";
import type { EngineMcpStatus } from "../../engine/sync/mcp/mcp-state.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { redactManagedRuntimeValue } from "../../platform/redaction/redaction.ts";
import { type RuntimeOpencodeConfig, readRuntimeOpencodeConfig } from "../../platform/store/engine-config.ts";
import { mcpEntryOfFile, runtimeMcpMap } from "../../platform/store/engine-config-merge.ts";
import { readConfigLayers, staticMcpEntries } from "./config-layers.ts";
import { type McpToolDeny, toolDenyFinder } from "./tool-denies.ts";

export interface McpListItem {
  name: string;
  /** The entry as found, with its credentials. Use `shownMcpItems` before an item is put into an answer. */
  config: unknown;
  source: "config.global" | "config.project" | "config.remote";
  disabledByTools?: true;
  toolDenies?: McpToolDeny[];
  /** The engine's state of the server, if it is known. */
  engine?: { status: EngineMcpStatus; error: string | null };
}

/** Lists the workspace's servers. The account's own entries are left out, as they belong to no workspace. */
export async function listMcp(
  config: ServerConfig,
  workspaceId: string,
  workspaceRoot: string,
): Promise<McpListItem[]> {
  const runtimeConfig = await readRuntimeOpencodeConfig(config, workspaceId);
  const items = await listMcpFromRuntimeSnapshot(workspaceRoot, runtimeConfig);
  const workspace = config.workspaces.find(({ id }) => id === workspaceId);
  return workspace ? items.map((item) => withEngineWord(config, workspace, item)) : items;
}

function withEngineWord(config: ServerConfig, workspace: WorkspaceInfo, item: McpListItem): McpListItem {
  const { name, config: entry } = item;
  const { status, errorSummary } = inspectEngineMcpRegistrationDetails(config, workspace, name, entry);
  return status === "not-recorded" ? item : { ...item, engine: { status, error: errorSummary } };
}

/**
 * Lists each name once. The runtime's entry takes precedence over the project file's, and that over the global file's.
 * Only a server that the person has switched off in the global file stays off.
 */
export async function listMcpFromRuntimeSnapshot(
  workspaceRoot: string,
  runtimeConfig: RuntimeOpencodeConfig,
): Promise<McpListItem[]> {
  const files = await readConfigLayers(workspaceRoot);
  const global = staticMcpEntries(files.global);
  const project = staticMcpEntries(files.project);
  const runtime = new Map(Object.entries(runtimeMcpMap(runtimeConfig)));
  const denies = toolDenyFinder(files.project, files.global);

  const layer = (entries: Iterable<[string, unknown]>, source: McpListItem["source"]) =>
    [...entries].map(([name, config]) => describe({ name, config, source }, denies(name)));
  const ofFile = (entries: ReadonlyMap<string, JsonRecord>) =>
    [...without(entries, runtime)].map(([name, entry]): [string, unknown] => {
      const isOff = global.get(name)?.enabled === false;
      return [name, mcpEntryOfFile(runtimeConfig, name, isOff ? { ...entry, enabled: false } : entry)];
    });
  return [
    ...layer(ofFile(without(global, project)), "config.global"),
    ...layer(ofFile(project), "config.project"),
    ...layer(runtime, "config.remote"),
  ];
}

/** Removes credentials from all parts of the entries, so that clients can see them. */
export function shownMcpItems(items: readonly McpListItem[]): McpListItem[] {
  return items.map((item) => ({
    ...item,
    config: redactManagedRuntimeValue(item.config, ["mcp", item.name]),
  }));
}

function describe(item: McpListItem, toolDenies: McpToolDeny[]): McpListItem {
  return toolDenies.length > 0 ? { ...item, disabledByTools: true, toolDenies } : item;
}

function without(
  entries: ReadonlyMap<string, JsonRecord>,
  hidden: ReadonlyMap<string, unknown>,
): Map<string, JsonRecord> {
  return new Map([...entries].filter(([name]) => !hidden.has(name)));
}
