// Reads and changes the providers that settings switch off. The engine then has none of their models, even with a key.

import { ApiError } from "@tidewell/base/errors.ts";
import { editTextFile } from "@tidewell/base/files.ts";
import { MAX_CONFIG_BYTES } from "@tidewell/base/jsonc.ts";
import { editJsoncPath, parseJsonc } from "@tidewell/base/jsonc-text.ts";
import { ensurePlainObject, textsIn } from "@tidewell/base/values.ts";
import { globalOpencodeConfigFiles } from "@tidewell/paths";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import {
  readGlobalRuntimeOpencodeConfig,
  writeGlobalRuntimeOpencodeConfig,
} from "../../platform/store/engine-config.ts";
import { runtimeDisabledProviderList } from "../../platform/store/engine-config-merge.ts";
import { requireEngineConfigFile } from "./engine-config-file.ts";
import { folderSettingsFiles, readOpencodeConfig } from "./engine-config-view.ts";
import { opencodeConfigPath } from "./files.ts";

/**
 * Used both to read the list and as the path of the edit, so the two can't drift apart.
 */
const KEY = "disabled_providers";

/**
 * Joins the server's list with those of all files. A missing or damaged file adds nothing, as
 * readOpencodeConfig returns an empty object for it.
 */
export async function readDisabledProviders(
  config: ServerConfig,
  { path }: Pick<WorkspaceInfo, "path">,
): Promise<string[]> {
  const places = [...(await filesFor(path)), ...(await folderSettingsFiles(path))];
  const files = await Promise.all(places.map(readOpencodeConfig));
  const own = runtimeDisabledProviderList(await readGlobalRuntimeOpencodeConfig(config));
  // The set names a provider once even if several places list it: ["acme", "third"] and ["acme",
  // "other"] give acme, third, other.
  return [...new Set([...own, ...files.flatMap((settings) => textsIn(settings[KEY]))])];
}

/** Switches a provider on in every place that switches it off. Throws if a folder's own file does that. */
export async function switchProviderOn(
  config: ServerConfig,
  { path }: Pick<WorkspaceInfo, "path">,
  id: string,
): Promise<void> {
  // This check comes before the first write, so a refusal leaves every place as it was.
  for (const file of await folderSettingsFiles(path)) {
    if (!textsIn((await readOpencodeConfig(file))[KEY]).includes(id)) continue;
    const message = `${file} switches this provider off, for its folder alone. Change it there.`;
    throw new ApiError(409, "provider_off_in_folder", message);
  }
  const others = (ids: string[]) => ids.filter((one) => one !== id);
  await writeGlobalRuntimeOpencodeConfig(config, (current) => {
    const ids = runtimeDisabledProviderList(current);
    return ids.includes(id) ? { ...current, disabled_providers: others(ids) } : current;
  });
  // Files that don't list the provider are skipped, so they are neither created nor rewritten.
  for (const file of await filesFor(path)) {
    if (!textsIn((await readOpencodeConfig(file))[KEY]).includes(id)) continue;
    await requireEngineConfigFile(file);
    // The list is taken anew from the text being edited, not from the read above, so other entries
    // added in between stay. For "acme", ["acme", "other"] becomes ["other"].
    const edit = (text = "{}") =>
      editJsoncPath(text, [KEY], others(textsIn(ensurePlainObject(parseJsonc(text).value)[KEY])));
    await editTextFile(file, edit, { maxBytes: MAX_CONFIG_BYTES });
  }
}

/**
 * The workspace's path may also be among the global ones. The set keeps such a file from being
 * read and edited twice.
 */
async function filesFor(workspaceRoot: string): Promise<string[]> {
  return [...new Set([...globalOpencodeConfigFiles(), await opencodeConfigPath(workspaceRoot)])];
}
