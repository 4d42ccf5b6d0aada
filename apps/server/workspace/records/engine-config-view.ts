// Reads the engine configuration of a workspace, as far as the server knows it.

import { dirname } from "node:path";
import { readJsoncFile } from "@tidewell/base/jsonc.ts";
import { parseJsonc } from "@tidewell/base/jsonc-text.ts";
import { exists } from "@tidewell/base/own-files.ts";
import { projectLevels } from "@tidewell/base/repository.ts";
import { isRecord, type JsonRecord, mergeConfigObjects } from "@tidewell/base/values.ts";
import { globalEngineConfigEnabled } from "@tidewell/paths";
import { conflictIn, type RefusedSettings } from "@tidewell/types/refused-settings.ts";
import { acceptedText, filesAnswer } from "../../engine/configuration/accepted-settings.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { readEffectiveRuntimeOpencodeConfig } from "../../platform/store/engine-config.ts";
import { mergeOpencodeConfigs } from "../../platform/store/engine-config-merge.ts";
import { keepsItsSettings } from "../trust/kept-settings.ts";
import { readRawOpencodeConfig, requireEngineConfigFile } from "./engine-config-file.ts";
import { foldersWithSettings, settingsFilesIn } from "./engine-settings-places.ts";
import { opencodeConfigPath } from "./files.ts";

/** Reads the files for the workspace, and adds the settings that the server manages. The managed ones take precedence. */
export async function readEffectiveOpencodeConfig(
  config: ServerConfig,
  workspace: WorkspaceInfo,
): Promise<JsonRecord> {
  const [file, runtime] = await Promise.all([
    readWorkspaceSettings(workspace.path),
    readEffectiveRuntimeOpencodeConfig(config, workspace.id),
  ]);
  return mergeOpencodeConfigs(file, runtime);
}

/** Reads a configuration file. A missing or damaged one counts as empty, so that a view never fails. */
export async function readOpencodeConfig(path: string): Promise<JsonRecord> {
  // Most of the places have no file, and following links there takes longer than all the rest.
  if (!(await exists(path))) return {};
  try {
    await requireEngineConfigFile(path);
    const { data, invalid } = await readJsoncFile(path, {}, { allowInvalid: true });
    return !invalid && isRecord(data) ? data : {};
  } catch {
    return {};
  }
}

/** Reads all settings files that hold for a workspace, as one configuration. */
export async function readWorkspaceSettings(workspaceRoot: string): Promise<JsonRecord> {
  const usual = await readOpencodeConfig(await opencodeConfigPath(workspaceRoot));
  return mergeConfigObjects(usual, await readFolderSettings(workspaceRoot));
}

/**
 * Reads the settings that hold for a folder in addition to the one file for all workspaces. Returns none if each
 * workspace has a file of its own instead.
 */
export async function readFolderSettings(workspaceRoot: string): Promise<JsonRecord> {
  const files = await Promise.all((await folderSettingsFiles(workspaceRoot)).map(readOpencodeConfig));
  return files.reduce(mergeConfigObjects, {});
}

/** Finds a file of a folder for which the engine would refuse the whole folder. */
export async function findRefusedSettings(workspaceRoot: string): Promise<RefusedSettings | undefined> {
  return refusedSettingsIn(await folderSettingsFiles(workspaceRoot));
}

export async function refusedSettingsIn(files: readonly string[]): Promise<RefusedSettings | undefined> {
  for (const file of files) {
    const { content } = await readRawOpencodeConfig(file);
    if (!content?.trim() || !(await filesAnswer(content, dirname(file)))) continue;
    if (!isRecord(parseJsonc(content).value)) return { file, place: conflictIn(content), keys: [] };
    const { refused } = acceptedText(content, dirname(file));
    if (refused.length > 0) return { file, place: refused.map(({ key }) => key).join(", "), keys: [] };
  }
  return undefined;
}

/**
 * Returns the places of settings that the engine reads for a folder beside the one file for all workspaces. Later ones
 * win.
 */
export async function folderSettingsFiles(workspaceRoot: string): Promise<string[]> {
  if (!globalEngineConfigEnabled() || !workspaceRoot) return [];
  const { levels } = await projectLevels(workspaceRoot);
  const folders = foldersWithSettings(levels);
  // Any other folder's own file is about to move into the one for all workspaces.
  const isKept = await keepsItsSettings(workspaceRoot);
  return folders.filter((folder) => isKept || folder !== levels[0]).flatMap(settingsFilesIn);
}
