// Reads the engine's static configuration: the user's global file, and what the workspace has of its own.

import { basename, dirname } from "node:path";
import { exists } from "@tidewell/base/own-files.ts";
import { ensurePlainObject, isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import { globalEngineConfigEnabled, resolveGlobalOpencodeConfigPath } from "@tidewell/paths";
import {
  folderSettingsFiles,
  readFolderSettings,
  readOpencodeConfig,
} from "../../workspace/records/engine-config-view.ts";
import { opencodeConfigPath } from "../../workspace/records/files.ts";

export interface ConfigLayers {
  project: JsonRecord;
  global: JsonRecord;
}

/** Reads both layers. A missing, damaged or unreadable file counts as empty, as a workspace may contain anything. */
export async function readConfigLayers(workspaceRoot: string): Promise<ConfigLayers> {
  const [project, global] = await Promise.all([
    globalEngineConfigEnabled() ? readFolderSettings(workspaceRoot) : readOwnFile(workspaceRoot),
    readOpencodeConfig(resolveGlobalOpenCodeConfigPath()),
  ]);
  return { project, global };
}

async function readOwnFile(workspaceRoot: string): Promise<JsonRecord> {
  const { project } = await configLayerPaths(workspaceRoot);
  return project === undefined ? {} : readOpencodeConfig(project);
}

/**
 * Returns the paths of the files. There is no project file if there is no folder. Beside one global file for all
 * workspaces, only a repository or a read-only folder has one.
 */
export async function configLayerPaths(
  workspaceRoot: string,
  global = resolveGlobalOpenCodeConfigPath(),
): Promise<{ project?: string; global: string }> {
  const project = workspaceRoot && (await projectFile(workspaceRoot));
  return { global, ...(project && project !== global && { project }) };
}

async function projectFile(workspaceRoot: string): Promise<string | undefined> {
  if (!globalEngineConfigEnabled()) return opencodeConfigPath(workspaceRoot);
  const kept = await folderSettingsFiles(workspaceRoot);
  const nearest = kept.filter((path) => basename(dirname(path)) !== ".opencode").reverse();
  const areThere = await Promise.all(nearest.map(exists));
  return nearest[areThere.indexOf(true)];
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
