// Reads the engine configuration of a workspace, as far as the server knows it.

import { readJsoncFile } from "@tidewell/base/jsonc.ts";
import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { readEffectiveRuntimeOpencodeConfig } from "../../platform/store/engine-config.ts";
import { mergeOpencodeConfigs } from "../../platform/store/engine-config-merge.ts";
import { requireEngineConfigFile } from "./engine-config-file.ts";
import { opencodeConfigPath } from "./files.ts";

/** Reads the workspace's own file, and adds the settings that the server manages. The managed ones take precedence. */
export async function readEffectiveOpencodeConfig(
  config: ServerConfig,
  workspace: WorkspaceInfo,
): Promise<JsonRecord> {
  const [file, runtime] = await Promise.all([
    opencodeConfigPath(workspace.path).then(readOpencodeConfig),
    readEffectiveRuntimeOpencodeConfig(config, workspace.id),
  ]);
  return mergeOpencodeConfigs(file, runtime);
}

/** Reads a configuration file. A missing or damaged one counts as empty, so that a view never fails. */
export async function readOpencodeConfig(path: string): Promise<JsonRecord> {
  try {
    await requireEngineConfigFile(path);
    const { data, invalid } = await readJsoncFile(path, {}, { allowInvalid: true });
    return !invalid && isRecord(data) ? data : {};
  } catch {
    return {};
  }
}
