// A digest of everything that an engine reads when it builds itself and that a file or the start can change.
import { createHash } from "node:crypto";
import { readFile } from "node:fs/promises";
import type { EngineSpawnTemplate } from "../launcher.ts";

export async function computeEngineConfigFingerprint(
  template: Pick<EngineSpawnTemplate, "bin" | "env" | "runtimeConfigPath">,
): Promise<string> {
  const runtimeConfig = await readFile(template.runtimeConfigPath, "utf8").catch(() => "");
  const parts = [runtimeConfig, template.bin?.trim() ?? "", template.env.OPENCODE_MODELS_URL ?? ""];
  return createHash("sha256").update(parts.join("\0")).digest("hex");
}
