// The engine's configuration file of a workspace as a text, which may be a link that anybody has put there.
import { dirname } from "node:path";
import { realTarget } from "@tidewell/base/contain.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { changedMeanwhile, editTextFile } from "@tidewell/base/files.ts";
import { MAX_CONFIG_BYTES } from "@tidewell/base/jsonc.ts";
import { ifMissing, readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { resolveGlobalOpencodeConfigPath, workspaceOpencodeConfigCandidates } from "@tidewell/paths";

/**
 * Refuses a link to anything but another engine configuration: it would show any text of this computer, and send
 * writes there. The global file is the user's own, who may keep it under any name.
 */
export async function requireEngineConfigFile(path: string): Promise<void> {
  if (path === resolveGlobalOpencodeConfigPath()) return;
  const target = await realTarget(path);
  if (workspaceOpencodeConfigCandidates(dirname(target)).includes(target)) return;
  throw new ApiError(400, "path_escape", `${path} is a link to a file of another name`);
}

export interface RawConfig {
  exists: boolean;
  /** Nothing also for what is too large, or no regular file. */
  content: string | null;
}

export async function readRawOpencodeConfig(path: string): Promise<RawConfig> {
  try {
    await requireEngineConfigFile(path);
    const text = await readBoundedRegularTextFile(path, { maxBytes: MAX_CONFIG_BYTES }).catch(ifMissing);
    return { exists: text !== undefined, content: text ?? null };
  } catch (error) {
    if (error instanceof ApiError) return { exists: true, content: null };
    throw error;
  }
}

/** True when the file had to change. It must still hold the text that its writer has seen. */
export function replaceRawOpencodeConfig(path: string, seen: RawConfig, content: string): Promise<boolean> {
  const edit = (text: string | undefined) => {
    if (text !== content && (text ?? null) !== seen.content) throw changedMeanwhile(path);
    return content;
  };
  return editTextFile(path, edit, { maxBytes: MAX_CONFIG_BYTES });
}
