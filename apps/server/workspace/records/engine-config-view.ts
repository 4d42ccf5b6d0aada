// The engine configuration that a workspace runs with, as far as the server knows it.

import { readJsoncFile } from "@tidewell/base/jsonc.ts";
import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { readEffectiveRuntimeOpencodeConfig } from "../../platform/store/engine-config.ts";
import { mergeOpencodeConfigs } from "../../platform/store/engine-config-merge.ts";
import { requireEngineConfigFile } from "./engine-config-file.ts";
import { opencodeConfigPath } from "./files.ts";

/** The workspace's own file, overlaid by what the server manages. */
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

/** A missing or damaged file never fails a view: it reads as empty. */
export async function readOpencodeConfig(path: string): Promise<JsonRecord> {
  try {
    await requireEngineConfigFile(path);
    const { data, invalid } = await readJsoncFile(path, {}, { allowInvalid: true });
    return !invalid && isRecord(data) ? data : {};
  } catch {
    return {};
  }
}
