// The engine plugins that a workspace runs with. The server's own list stands in the engine-global configuration.
import { resolveGlobalOpencodeConfigPath } from "@tidewell/paths";
import type { ServerConfig } from "../../platform/model/types.ts";
import {
  readGlobalRuntimeOpencodeConfig,
  writeGlobalRuntimeOpencodeConfig,
} from "../../platform/store/engine-config.ts";
import { runtimePluginList } from "../../platform/store/engine-config-merge.ts";
import { folderSettingsFiles, readOpencodeConfig } from "../records/engine-config-view.ts";
import { opencodeConfigPath } from "../records/files.ts";
import { validatePluginSpec } from "./validators.ts";

export interface PluginItem {
  spec: string;
  source: "workspace" | "tidewell" | "global";
}

/**
 * The items come in the order workspace, "tidewell", global, each tagged with its source. Nothing
 * merges them, so a spec that stands in two places is listed once for each.
 */
export async function listPlugins(
  config: ServerConfig,
  workspaceRoot: string,
  includeGlobal: boolean,
): Promise<{ items: PluginItem[] }> {
  const workspacePath = await opencodeConfigPath(workspaceRoot);
  const globalPath = resolveGlobalOpencodeConfigPath();
  const ownFiles = [workspacePath, ...(await folderSettingsFiles(workspaceRoot))];
  // The three reads don't depend on each other, so they run side by side. If the workspace's file
  // is itself the global one, it isn't read a second time, or its plugins would be listed under
  // both sources.
  const [own, runtime, global] = await Promise.all([
    Promise.all(ownFiles.map(readOpencodeConfig)),
    readGlobalRuntimeOpencodeConfig(config),
    includeGlobal && globalPath !== workspacePath ? readOpencodeConfig(globalPath) : {},
  ]);
  const items = (specs: string[], source: PluginItem["source"]) => specs.map((spec) => ({ spec, source }));
  return {
    items: [
      ...items(own.flatMap(runtimePluginList), "workspace"),
      ...items(runtimePluginList(runtime), "tidewell"),
      ...items(runtimePluginList(global), "global"),
    ],
  };
}

/** Adds a plugin. Returns false if it was there already. */
export async function addPlugin(config: ServerConfig, spec: string): Promise<boolean> {
  // Handing back the same array tells `editPlugins` that there is nothing to write.
  return editPlugins(config, (plugins) =>
    plugins.some((known) => isSamePlugin(known, spec)) ? plugins : [...plugins, spec],
  );
}

export async function removePlugin(config: ServerConfig, spec: string): Promise<boolean> {
  // Drops every entry that matches, so repeated ones go together.
  return editPlugins(config, (plugins) => plugins.filter((known) => !isSamePlugin(known, spec)));
}

/** Returns the canonical form, which serves as the plugin's name. */
export function normalizePluginSpec(spec: string): string {
  validatePluginSpec(spec);
  return spec.trim();
}

async function editPlugins(config: ServerConfig, edit: (plugins: string[]) => string[]): Promise<boolean> {
  // The edit works on the configuration that the writer passes in, not on a copy read earlier.
  const { changed } = await writeGlobalRuntimeOpencodeConfig(config, (current) => {
    const before = runtimePluginList(current);
    const plugin = edit(before);
    // Only the length is compared, so an edit has to add or remove. From ["a"], adding "b" gives 2
    // against 1 and is written; swapping "a" for "b" would stay at 1 and be lost.
    return plugin.length === before.length ? current : { ...current, plugin };
  });
  return changed;
}

function isSamePlugin(known: string, spec: string): boolean {
  return known.trim() === spec.trim();
}
