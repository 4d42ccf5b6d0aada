// Settings that hold for the whole engine once stood in the rows of single workspaces. These rules take
// them from there into the engine-global row without losing one.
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

/** What the engine-global row holds wins; among the workspaces, the row written last has the newest provider. */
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

/** Later maps win; a key keeps the place where it first stood. */
function overlay(maps: JsonRecord[]): JsonRecord {
  return Object.fromEntries(new Map(maps.flatMap((map) => Object.entries(map))));
}
