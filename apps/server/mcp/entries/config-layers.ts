// Reads the engine's two static configuration files: the user's global one and the workspace's own.

import { ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { resolveGlobalOpencodeConfigPath } from "@tidewell/paths";
import { readOpencodeConfig } from "../../workspace/records/engine-config-view.ts";
import { opencodeConfigPath } from "../../workspace/records/files.ts";

export interface ConfigLayers {
  project: JsonRecord;
  global: JsonRecord;
}

/** Reads both files. A missing, damaged or unreadable file counts as empty, as a workspace may contain anything. */
export async function readConfigLayers(workspaceRoot: string): Promise<ConfigLayers> {
  const paths = await configLayerPaths(workspaceRoot);
  const [project, global] = await Promise.all([
    paths.project === undefined ? {} : readOpencodeConfig(paths.project),
    readOpencodeConfig(paths.global),
  ]);
  return { project, global };
}

/**
 * Returns the paths of the files. There is no project file if there is no folder, or if one global file serves all
 * workspaces.
 */
export async function configLayerPaths(
  workspaceRoot: string,
  global = resolveGlobalOpenCodeConfigPath(),
): Promise<{ project?: string; global: string }> {
  const project = workspaceRoot && (await opencodeConfigPath(workspaceRoot));
  return { global, ...(project && project !== global && { project }) };
}

export interface GlobalConfigFolders {
  opencodeConfigDir?: string;
  xdgConfigHome?: string;
  homeDir?: string;
}

/** Finds the user's global file. Each given folder replaces that of the process, even if it is an empty text. */
export function resolveGlobalOpenCodeConfigPath(folders: GlobalConfigFolders = {}): string {
  const { opencodeConfigDir, xdgConfigHome, homeDir } = folders;
  return resolveGlobalOpencodeConfigPath({
    env: {
      ...process.env,
      ...(opencodeConfigDir !== undefined && { OPENCODE_CONFIG_DIR: opencodeConfigDir }),
      ...(xdgConfigHome !== undefined && { XDG_CONFIG_HOME: xdgConfigHome }),
    },
    ...(homeDir !== undefined && { homeDir }),
  });
}

/** Returns the MCP entries of a static file. Values that are no objects are ignored. */
export function staticMcpEntries(config: JsonRecord): Map<string, JsonRecord> {
  const entries = Object.entries(ensurePlainObject(config.mcp));
  return new Map(entries.filter((entry): entry is [string, JsonRecord] => isRecord(entry[1])));
}
