// Reads the product's own document of a workspace. It comes from the database, which is filled once from the legacy
// file.
import { ApiError } from "@tidewell/base/errors.ts";
import { MAX_CONFIG_BYTES } from "@tidewell/base/jsonc.ts";
import { parseJsonc } from "@tidewell/base/jsonc-text.ts";
import { ifMissing, readBoundedRegularTextFile } from "@tidewell/base/read-file.ts";
import { ensurePlainObject, type JsonRecord } from "@tidewell/base/values.ts";
import { diskFailure } from "../../core/disk-failure.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import {
  hasTidewellWorkspaceConfig,
  mergeTidewellWorkspaceConfigs,
  readTidewellWorkspaceConfig,
  seedTidewellWorkspaceConfigIfEmpty,
} from "../../platform/store/workspace-config.ts";
import { defaultWorkspaceTidewellConfig, tidewellConfigPath } from "./files.ts";

/**
 * Takes the stored document if there is one. Otherwise the legacy file or, without its content,
 * the preset's defaults become the seed.
 */
export async function readTidewellConfigForWorkspace(
  config: ServerConfig,
  workspace: WorkspaceInfo,
): Promise<JsonRecord> {
  const { id, path, preset, workspaceType } = workspace;
  const stored = await readTidewellWorkspaceConfig(config, id);
  // The second query is made only for an empty document, to tell one that is stored from none. A
  // stored empty one is returned as it is and not seeded again.
  if (Object.keys(stored).length > 0 || (await hasTidewellWorkspaceConfig(config, id))) return stored;

  const hasFolder = workspaceType !== "remote" && path.trim() !== "";
  // A legacy file that can't be parsed counts as none here, because `readTidewellConfigForStatus`
  // turns its ApiError into empty data.
  const legacy = hasFolder ? (await readTidewellConfigForStatus(path)).data : {};
  const isLegacy = Object.keys(legacy).length > 0;
  if (!isLegacy && !hasFolder) return {};
  const seed = isLegacy ? legacy : defaultWorkspaceTidewellConfig(path, preset || "starter");
  // Store nothing on a read-only server.
  if (config.readOnly) return seed;
  const effective = await seedTidewellWorkspaceConfigIfEmpty(config, id, seed).catch((error) => {
    // Ignore a full disk, as reading needs no space.
    if (diskFailure(error)) return seed;
    throw error;
  });
  return isLegacy ? mergeTidewellWorkspaceConfigs(legacy, effective) : effective;
}

/** Reads the legacy file. Without one, returns an empty document. */
export async function readTidewellConfig(workspaceRoot: string): Promise<JsonRecord> {
  const path = tidewellConfigPath(workspaceRoot);
  const options = { maxBytes: MAX_CONFIG_BYTES, within: workspaceRoot };
  // The order matters: `ifMissing` comes first and turns a missing file into undefined, and other
  // failures then become the 422 error. The other way round, a missing file would be an error,
  // too.
  const text = await readBoundedRegularTextFile(path, options).catch(ifMissing).catch(unreadable);
  if (text === undefined) return {};
  const { root, value } = parseJsonc(text);
  return root ? ensurePlainObject(value) : unreadable();
}

/**
 * The return type `never` lets it stand as a catch handler and as a branch of an expression
 * without widening their types.
 */
function unreadable(): never {
  throw new ApiError(422, "invalid_json", "Failed to parse tidewell.json");
}

export async function readTidewellConfigForStatus(
  workspaceRoot: string,
): Promise<{ data: JsonRecord; error: string | null }> {
  try {
    return { data: await readTidewellConfig(workspaceRoot), error: null };
  } catch (error) {
    // Only an ApiError becomes a message beside empty data; other failures go on to the caller.
    if (error instanceof ApiError) return { data: {}, error: error.message };
    throw error;
  }
}
