// Where the engine keeps its files, and which configuration file of it counts.
import { existsSync } from "node:fs";
import { folderFromEnv, type PathInputs, pathHost, windowsAppData } from "./host.ts";

const ENGINE = "opencode";

/** The engine reads both names; the first is preferred, and is the one to create. */
const CONFIG_FILES = ["opencode.jsonc", "opencode.json"] as const;

export type OpencodeConfigScope = "global" | "project";

export function globalOpencodeConfigDir(inputs?: PathInputs): string {
  const host = pathHost(inputs);
  return (
    folderFromEnv(host, "OPENCODE_CONFIG_DIR") ??
    host.path.join(folderFromEnv(host, "XDG_CONFIG_HOME") ?? host.path.join(host.home, ".config"), ENGINE)
  );
}

/** Workspaces' own configurations lie there once the global one has taken their place. */
export function migratedWorkspaceConfigsDir(inputs?: PathInputs): string {
  return pathHost(inputs).path.join(globalOpencodeConfigDir(inputs), "migrated-workspace-configs");
}

export function resolveGlobalOpencodeConfigPath(inputs?: PathInputs): string {
  return existingOrFirst(configFilesIn(globalOpencodeConfigDir(inputs), inputs));
}

/** All that the engine takes as the user's own settings: a folder that is named for them counts beside the usual one. */
export function globalOpencodeConfigFiles(inputs?: PathInputs): string[] {
  const { env, path } = pathHost(inputs);
  const usual = globalOpencodeConfigDir({ ...inputs, env: { ...env, OPENCODE_CONFIG_DIR: "" } });
  const files = [usual, globalOpencodeConfigDir(inputs)].flatMap((folder) => configFilesIn(folder, inputs));
  return [...new Set([...files, path.join(usual, "config.json")])];
}

export function workspaceOpencodeConfigCandidates(root: string, inputs?: PathInputs): string[] {
  return configFilesIn(root, inputs);
}

export function resolveWorkspaceOpencodeConfigPath(root: string, inputs?: PathInputs): string {
  if (globalEngineConfigEnabled(pathHost(inputs).env)) return resolveGlobalOpencodeConfigPath(inputs);
  return existingOrFirst(workspaceOpencodeConfigCandidates(root, inputs));
}

/** One global engine configuration in place of one per workspace; the desktop app switches it on. */
export function globalEngineConfigEnabled(
  env: Readonly<Record<string, string | undefined>> = process.env,
): boolean {
  return /^(1|true|yes|on)$/i.test(env.TIDEWELL_GLOBAL_ENGINE_CONFIG?.trim() ?? "");
}

export function normalizeOpencodeScope(value: unknown): OpencodeConfigScope {
  return typeof value === "string" && value.trim().toLowerCase() === "global" ? "global" : "project";
}

export function resolveOpencodeConfigFilePath(
  scope: OpencodeConfigScope,
  root: string,
  inputs?: PathInputs,
): string {
  return scope === "global"
    ? resolveGlobalOpencodeConfigPath(inputs)
    : resolveWorkspaceOpencodeConfigPath(root, inputs);
}

export function opencodeDataDirs(inputs?: PathInputs): string[] {
  const host = pathHost(inputs);
  const { home, path, platform } = host;
  const dirs = [
    path.join(folderFromEnv(host, "XDG_DATA_HOME") ?? path.join(home, ".local", "share"), ENGINE),
  ];
  if (platform === "darwin") dirs.push(path.join(home, "Library", "Application Support", ENGINE));
  if (platform === "win32") dirs.push(path.join(windowsAppData(host, "Roaming"), ENGINE));
  return dirs;
}

/** With all conversations. A relative name is meant from the data folder. */
export function opencodeDatabasePath(inputs?: PathInputs): string {
  const { env, path } = pathHost(inputs);
  return path.resolve(opencodeDataDirs(inputs)[0] ?? "", env.OPENCODE_DB?.trim() || "opencode.db");
}

export function opencodeCacheDirs(inputs?: PathInputs): string[] {
  const host = pathHost(inputs);
  const { home, path } = host;
  return [path.join(folderFromEnv(host, "XDG_CACHE_HOME") ?? path.join(home, ".cache"), ENGINE)];
}

export function opencodeStateDir(inputs?: PathInputs): string {
  const host = pathHost(inputs);
  const { home, path } = host;
  return path.join(folderFromEnv(host, "XDG_STATE_HOME") ?? path.join(home, ".local", "state"), ENGINE);
}

function configFilesIn(folder: string, inputs?: PathInputs): string[] {
  const { path } = pathHost(inputs);
  return CONFIG_FILES.map((name) => path.join(folder, name));
}

function existingOrFirst(candidates: string[]): string {
  return candidates.find((path) => existsSync(path)) ?? candidates[0] ?? "";
}
