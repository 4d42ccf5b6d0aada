// Moves settings that hold for the whole engine from the rows of single workspaces, where they once stood, into the
// engine-global row. None is lost.
import type { JsonRecord } from "@tidewell/base/values.ts";
import {
  type RuntimeOpencodeConfig,
  runtimeDisabledProviderList,
  runtimeExternalDirectory,
  runtimePluginList,
  runtimeProviderMap,
  union,
} from "./engine-config-merge.ts";

export interface FoldSource {
  value: RuntimeOpencodeConfig;
  updatedAt: number;
}

export function holdsEngineWideSettings(value: RuntimeOpencodeConfig): boolean {
  return (
    runtimePluginList(value).length > 0 ||
    runtimeDisabledProviderList(value).length > 0 ||
    Object.keys(runtimeExternalDirectory(value)).length > 0 ||
    Object.keys(runtimeProviderMap(value)).length > 0
  );
}

/**
 * Merges the rows. Values of the engine-global row win. Among the workspaces, the row written last wins for each
 * provider.
 */
export function foldIntoEngineGlobal(
  current: RuntimeOpencodeConfig,
  sources: readonly FoldSource[],
): RuntimeOpencodeConfig {
  const values = sources.map((source) => source.value);
  const oldestFirst = sources.toSorted((a, b) => a.updatedAt - b.updatedAt).map((source) => source.value);

  const plugin = values.map(runtimePluginList).reduce(union, runtimePluginList(current));
  const disabled = values
    .map(runtimeDisabledProviderList)
    .reduce(union, runtimeDisabledProviderList(current));
  const provider = overlay([...oldestFirst, current].map(runtimeProviderMap));
  const folders = overlay([...values, current].map(runtimeExternalDirectory));
  return {
    ...current,
    ...(plugin.length > 0 && { plugin }),
    ...(disabled.length > 0 && { disabled_providers: disabled }),
    ...(Object.keys(provider).length > 0 && { provider }),
    ...(Object.keys(folders).length > 0 && { permission: { external_directory: folders } }),
  };
}

export function withoutEngineWideSettings(value: RuntimeOpencodeConfig): RuntimeOpencodeConfig {
  const {
    plugin: _plugin,
    disabled_providers: _disabled,
    provider: _provider,
    permission: _rules,
    ...own
  } = value;
  return own;
}

/** Joins the maps. Values of later maps win, but a key keeps its first place in the order. */
function overlay(maps: JsonRecord[]): JsonRecord {
  return Object.fromEntries(new Map(maps.flatMap((map) => Object.entries(map))));
}
