// The engine configuration that the server manages: its normal form, and how its layers combine.

import {
  ensurePlainObject,
  isRecord,
  type JsonRecord,
  parseJsonOrNothing,
  textsIn,
} from "@tidewell/base/values.ts";
import { type DesktopConfig, desktopConfigSchema } from "@tidewell/types";
import { TIDEWELL_CLOUD_MCP_NAME } from "../model/cloud-names.ts";

// A type and not an interface, so that a value passes as a plain JSON record.
export type RuntimeOpencodeConfig = {
  default_agent?: string;
  managedPolicy?: DesktopConfig;
  plugin?: string[];
  disabled_providers?: string[];
  mcp?: JsonRecord;
  /**
   * MCP servers of the engine's own files that the person has switched on (true) or off in one workspace, against what
   * the files say. Only in that workspace's row.
   */
  switched_mcp?: Record<string, boolean>;
  permission?: { external_directory: JsonRecord };
  provider?: JsonRecord;
};

/** Keeps the known keys, in their fixed order. Throws if there is an invalid `managedPolicy`. */
export function normalizeRuntimeOpencodeConfig(value: unknown): RuntimeOpencodeConfig {
  const normal: RuntimeOpencodeConfig = {};
  if (!isRecord(value)) return normal;
  if (typeof value.default_agent === "string" && value.default_agent !== "") {
    normal.default_agent = value.default_agent;
  }
  if (value.managedPolicy !== undefined) {
    normal.managedPolicy = desktopConfigSchema.parse(value.managedPolicy);
  }
  if (Array.isArray(value.plugin)) normal.plugin = textsIn(value.plugin);
  if (Array.isArray(value.disabled_providers)) normal.disabled_providers = textsIn(value.disabled_providers);
  if (isRecord(value.mcp)) normal.mcp = value.mcp;
  // Earlier versions have listed the servers that are off.
  const off = textsIn(value.disabled_mcp).map((name) => [name, false]);
  const switches = Object.entries(ensurePlainObject(value.switched_mcp));
  const all = [...off, ...switches.map(([name, isOn]) => [name, isOn === true])];
  if (all.length > 0) normal.switched_mcp = Object.fromEntries(all);
  const folders = externalDirectory(value);
  if (folders) normal.permission = { external_directory: folders };
  if (isRecord(value.provider)) normal.provider = value.provider;
  return normal;
}

/** Reads a stored text. An invalid policy is left out, and the rest is kept. */
export function parseRuntimeOpencodeConfig(text: string): RuntimeOpencodeConfig {
  const value = parseJsonOrNothing(text);
  if (!isRecord(value)) return {};
  const { managedPolicy, ...others } = value;
  return normalizeRuntimeOpencodeConfig(
    desktopConfigSchema.safeParse(managedPolicy).success ? value : others,
  );
}

/**
 * Merges the engine-global `base` and the workspace's `overlay` into the configuration that holds for the workspace.
 */
export function mergeRuntimeOpencodeConfigLayers(
  base: RuntimeOpencodeConfig,
  overlay: RuntimeOpencodeConfig,
): RuntimeOpencodeConfig {
  // The account's own entry comes from `base`: a workspace's copy never hides it.
  const cloudEntry = runtimeMcpMap(base)[TIDEWELL_CLOUD_MCP_NAME] ?? undefined;
  const folders = externalDirectory(base) ?? externalDirectory(overlay);
  return normalizeRuntimeOpencodeConfig({
    default_agent: overlay.default_agent || base.default_agent,
    managedPolicy: base.managedPolicy,
    plugin: filledList(union(runtimePluginList(base), runtimePluginList(overlay))),
    disabled_providers: filledList(
      union(runtimeDisabledProviderList(base), runtimeDisabledProviderList(overlay)),
    ),
    mcp: filledMap({
      ...runtimeMcpMap(base),
      ...runtimeMcpMap(overlay),
      ...(cloudEntry !== undefined && { [TIDEWELL_CLOUD_MCP_NAME]: cloudEntry }),
    }),
    switched_mcp: overlay.switched_mcp,
    permission: folders && {
      external_directory: { ...runtimeExternalDirectory(base), ...runtimeExternalDirectory(overlay) },
    },
    provider: filledMap({ ...runtimeProviderMap(base), ...runtimeProviderMap(overlay) }),
  });
}

/** Replaces single providers, and removes those whose patch is null. Returns undefined if none remains. */
export function mergeRuntimeProviderUpdate(current: unknown, patch: JsonRecord): JsonRecord | undefined {
  const providers = new Map(Object.entries(isRecord(current) ? current : {}));
  for (const [id, value] of Object.entries(patch)) {
    if (value === null) providers.delete(id);
    else if (isRecord(value)) providers.set(id, value);
  }
  return filledMap(Object.fromEntries(providers));
}

/** Adds the managed settings to a workspace's own engine configuration, for display. */
export function mergeOpencodeConfigs(persisted: JsonRecord, runtime: RuntimeOpencodeConfig): JsonRecord {
  const providers = runtimeProviderMap(runtime);
  return {
    ...persisted,
    plugin: [...runtimePluginList(persisted), ...runtimePluginList(runtime)],
    disabled_providers: union(runtimeDisabledProviderList(persisted), runtimeDisabledProviderList(runtime)),
    mcp: { ...runtimeMcpMap(persisted), ...runtimeMcpMap(runtime) },
    permission: {
      ...(isRecord(persisted.permission) && persisted.permission),
      external_directory: { ...runtimeExternalDirectory(persisted), ...runtimeExternalDirectory(runtime) },
    },
    ...(filledMap(providers) && {
      provider: { ...(isRecord(persisted.provider) && persisted.provider), ...providers },
    }),
    ...(runtime.default_agent && { default_agent: runtime.default_agent }),
  };
}

export function runtimePluginList(value: JsonRecord): string[] {
  return textsIn(value.plugin);
}

export function runtimeDisabledProviderList(value: JsonRecord): string[] {
  return textsIn(value.disabled_providers);
}

export function runtimeMcpMap(value: JsonRecord): JsonRecord {
  return isRecord(value.mcp) ? value.mcp : {};
}

/** Returns an entry of the engine's files as it holds in the workspace. */
export function mcpEntryOfFile(
  { switched_mcp: switches = {} }: RuntimeOpencodeConfig,
  name: string,
  entry: unknown,
): unknown {
  return Object.hasOwn(switches, name) && isRecord(entry) ? { ...entry, enabled: switches[name] } : entry;
}

export function runtimeProviderMap(value: JsonRecord): Record<string, JsonRecord> {
  if (!isRecord(value.provider)) return {};
  return Object.fromEntries(
    Object.entries(value.provider).filter((entry): entry is [string, JsonRecord] => isRecord(entry[1])),
  );
}

export function runtimeExternalDirectory(value: JsonRecord): JsonRecord {
  return externalDirectory(value) ?? {};
}

/** Joins both lists in order, with each text once. */
export function union(first: string[], second: string[]): string[] {
  return [...new Set([...first, ...second])];
}

function externalDirectory(value: JsonRecord): JsonRecord | undefined {
  if (!isRecord(value.permission)) return undefined;
  const folders = value.permission.external_directory;
  return isRecord(folders) ? folders : undefined;
}

function filledList(list: string[]): string[] | undefined {
  return list.length > 0 ? list : undefined;
}

function filledMap(map: JsonRecord): JsonRecord | undefined {
  return Object.keys(map).length > 0 ? map : undefined;
}
