// Reads and writes the text of a workspace's engine configuration. The file may be a link, which anybody may have made.
import { dirname } from "node:path";
import { realTarget } from "@tidewell/base/contain.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { changedMeanwhile, editTextFile } from "@tidewell/base/files.ts";
import { MAX_CONFIG_BYTES } from "@tidewell/base/jsonc.ts";
import { ifMissing, readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { resolveGlobalOpencodeConfigPath, workspaceOpencodeConfigCandidates } from "@tidewell/paths";

/**
 * Throws if the file is a link to anything but another engine configuration. Otherwise it could show any text of this
 * computer, and redirect writes. The global file belongs to the user, who may give it any name.
 */
export async function requireEngineConfigFile(path: string): Promise<void> {
  if (path === resolveGlobalOpencodeConfigPath()) return;
  const target = await realTarget(path);
  if (workspaceOpencodeConfigCandidates(dirname(target)).includes(target)) return;
  throw new ApiError(400, "path_escape", `${path} is a link to a file of another name`);
}

export interface RawConfig {
  exists: boolean;
  /** The text. Null if there is no file, or it is too large or not a regular file. */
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

/**
 * Replaces the text. Returns true when the file had to change. Throws if the file no longer holds the text that its
 * writer has seen.
 */
export function replaceRawOpencodeConfig(path: string, seen: RawConfig, content: string): Promise<boolean> {
  const edit = (text: string | undefined) => {
    if (text !== content && (text ?? null) !== seen.content) throw changedMeanwhile(path);
    return content;
  };
  return editTextFile(path, edit, { maxBytes: MAX_CONFIG_BYTES });
}
