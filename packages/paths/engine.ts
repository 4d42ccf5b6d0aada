// Finds the engine's files, and the configuration file that it uses.
import { existsSync } from "node:fs";
import { folderFromEnv, type PathInputs, pathHost, windowsAppData } from "./host.ts";

const ENGINE = "opencode";

/** Names that the engine reads. The first one is preferred, and used for new files. */
const CONFIG_FILES = ["opencode.jsonc", "opencode.json"] as const;

export type OpencodeConfigScope = "global" | "project";

export function globalOpencodeConfigDir(inputs?: PathInputs): string {
  const host = pathHost(inputs);
  return (
    folderFromEnv(host, "OPENCODE_CONFIG_DIR") ??
    host.path.join(folderFromEnv(host, "XDG_CONFIG_HOME") ?? host.path.join(host.home, ".config"), ENGINE)
  );
}

/** Returns the folder for workspaces' own configurations, which the global one has replaced. */
export function migratedWorkspaceConfigsDir(inputs?: PathInputs): string {
  return pathHost(inputs).path.join(globalOpencodeConfigDir(inputs), "migrated-workspace-configs");
}

export function resolveGlobalOpencodeConfigPath(inputs?: PathInputs): string {
  return existingOrFirst(configFilesIn(globalOpencodeConfigDir(inputs), inputs));
}

/**
 * Returns all files that the engine takes for the user's own settings; later ones win. A folder named in
 * `OPENCODE_CONFIG_DIR` counts besides the usual one.
 */
export function globalOpencodeConfigFiles(inputs?: PathInputs): string[] {
  const { env, path } = pathHost(inputs);
  const usual = globalOpencodeConfigDir({ ...inputs, env: { ...env, OPENCODE_CONFIG_DIR: "" } });
  const files = [usual, globalOpencodeConfigDir(inputs)].flatMap((folder) =>
    configFilesIn(folder, inputs).toReversed(),
  );
  return [...new Set([path.join(usual, "config.json"), ...files])];
}

export function workspaceOpencodeConfigCandidates(root: string, inputs?: PathInputs): string[] {
  return configFilesIn(root, inputs);
}

export function resolveWorkspaceOpencodeConfigPath(root: string, inputs?: PathInputs): string {
  if (globalEngineConfigEnabled(pathHost(inputs).env)) return resolveGlobalOpencodeConfigPath(inputs);
  return existingOrFirst(workspaceOpencodeConfigCandidates(root, inputs));
}

/** Whether one global engine configuration replaces those of the workspaces. The desktop app switches this on. */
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

/**
 * Returns the path of the database with all conversations. A relative name in `OPENCODE_DB` starts from the data
 * folder.
 */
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
