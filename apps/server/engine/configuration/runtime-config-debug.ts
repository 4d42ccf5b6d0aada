// Shows people the generated configuration file and the settings behind it, without their secrets.
import { readFile, stat } from "node:fs/promises";
import { isRecord, type JsonRecord } from "@tidewell/base/values.ts";
import type { ServerConfig } from "../../platform/model/types.ts";
import { redactManagedRuntimeConfigContent } from "../../platform/redaction/redaction.ts";
import { tidewellRuntimeConfigFilePath } from "./runtime-config-file.ts";

export interface ManagedRuntimeConfigDebug {
  managedFilePath: string;
  /**
   * Last modification in milliseconds since the epoch, or null if the file couldn't be read.
   */
  managedFileRebuiltAt: number | null;
  managedFileContentRedacted: string | null;
}

/**
 * Doesn't throw for a file that is missing or unreadable. The path is worked out before the try
 * block, so a caller learns it even then.
 */
export async function readManagedRuntimeConfigDebug(
  config: ServerConfig,
): Promise<ManagedRuntimeConfigDebug> {
  const managedFilePath = tidewellRuntimeConfigFilePath(config);
  try {
    // If either call fails, both results are dropped, so a time never comes without its content.
    const [{ mtimeMs }, text] = await Promise.all([stat(managedFilePath), readFile(managedFilePath, "utf8")]);
    return {
      managedFilePath,
      managedFileRebuiltAt: mtimeMs,
      managedFileContentRedacted: redactManagedRuntimeConfigContent(text),
    };
  } catch {
    return { managedFilePath, managedFileRebuiltAt: null, managedFileContentRedacted: null };
  }
}

/** Lists the settings that a runtime configuration contains, in a fixed order. */
export function runtimeConfigKeys(row: JsonRecord): string[] {
  const filled = (value: unknown) => isRecord(value) && Object.keys(value).length > 0;
  const listed = (value: unknown) => Array.isArray(value) && value.length > 0;
  // The result keeps the order of this table, whatever the row's. A permission such as { bash:
  // "ask" } isn't listed, as only a non-empty external_directory counts there.
  const set: [string, boolean][] = [
    ["default_agent", Boolean(row.default_agent)],
    ["plugin", listed(row.plugin)],
    ["disabled_providers", listed(row.disabled_providers)],
    ["mcp", filled(row.mcp)],
    ["permission", isRecord(row.permission) && filled(row.permission.external_directory)],
    ["provider", filled(row.provider)],
  ];
  return set.filter(([, present]) => present).map(([key]) => key);
}
