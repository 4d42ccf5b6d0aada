// Computes digests of an engine's settings. The engine reads some whenever it builds a folder's instance, others once
// when its process starts.
import { createHash } from "node:crypto";
import { hashToken } from "@tidewell/base/digests.ts";
import { errorMessage } from "@tidewell/base/errors.ts";
import { readJsoncFile } from "@tidewell/base/jsonc.ts";
import { isRecord } from "@tidewell/base/values.ts";
import { readRuntimeConfigText } from "../../configuration/runtime-config-file.ts";
import type { EngineSpawnTemplate } from "../launcher.ts";

export async function computeEngineConfigFingerprint(
  template: Pick<EngineSpawnTemplate, "bin" | "env" | "runtimeConfigPath">,
): Promise<string> {
  const runtimeConfig = (await readRuntimeConfigText(template.runtimeConfigPath)) ?? "";
  const parts = [runtimeConfig, template.bin?.trim() ?? "", template.env.OPENCODE_MODELS_URL ?? ""];
  return createHash("sha256").update(parts.join("\0")).digest("hex");
}

/**
 * Computes the digest of settings that a process reads only once: the user's global file and variables. Compute it
 * before the process starts, so that a change in between counts as unread. Empty when the user has set nothing.
 */
export async function computeProcessFingerprint({
  globalFiles = [],
  variables,
}: Pick<EngineSpawnTemplate, "globalFiles" | "variables">): Promise<string> {
  const settings = await Promise.all(globalFiles.map(settingsIn));
  const values = Object.entries((await variables?.()) ?? {}).map((variable) => variable.join("="));
  const parts = [...settings.filter(Boolean), ...values.sort()];
  return parts.length === 0 ? "" : hashToken(parts.join("\0"));
}

/**
 * Reads a file's values for the digest. Bytes don't count, as the engine itself makes the file, and writes `$schema`
 * into it. The order counts, as it decides between rules.
 */
async function settingsIn(path: string): Promise<string> {
  try {
    const { data, raw, invalid } = await readJsoncFile(path, {}, { allowInvalid: true });
    if (invalid || !isRecord(data)) return raw.trim();
    const { $schema: _, ...values } = data;
    return Object.keys(values).length === 0 ? "" : `${path}=${JSON.stringify(values)}`;
  } catch (error) {
    return errorMessage(error);
  }
}
