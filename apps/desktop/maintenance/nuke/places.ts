// Every place where the product and its engine keep something. A fresh start deletes nothing else. New places below the
// profile or beside the server's files must be added here.
import {
  conversationFilesDir,
  desktopBootstrapPath,
  globalOpencodeConfigDir,
  legacyDesktopBootstrapPath,
  migratedWorkspaceConfigsDir,
  opencodeCacheDirs,
  opencodeDataDirs,
  tidewellConfigDir,
  tidewellEnvStorePath,
  tidewellServerConfigPath,
  unfinishedChangesDir,
} from "@tidewell/paths";
import { workspaceIdForPath } from "@tidewell/server/platform/model/workspace-records.ts";
import { FIRST_WORKSPACE_NAME } from "../../workspaces/first-launch.ts";
import { settingsFolder } from "./pending-file-name.ts";
import { isWithin, type Surroundings } from "./surroundings.ts";

export interface Place {
  path: string;
  /**
   * True for a folder that is deleted with all that is in it. A folder that stands where the product would have a file
   * is somebody else's.
   */
  isFolder: boolean;
  /** True for a name that others may give a folder, too. Its surroundings must then tell whose it is. */
  isCommonName?: boolean;
  /**
   * A pattern that the product's own file matches. The person can name a path for this file, where a file of theirs may
   * lie.
   */
  sign?: RegExp;
  /**
   * True for a name that files of projects bear, too. In a folder under version control, the file counts as the
   * project's.
   */
  isInProjects?: boolean;
  /** The database that this file is a part of. */
  database?: Place;
}

const APP_IDENTIFIER = "com.marblefinch.tidewell";
const BOOTSTRAP_FILE = "desktop-bootstrap.json";
const SQLITE = /^SQLite format 3\0/;

const SERVER_FILES = {
  "server.json": /"authorizedRoots"\s*:/,
  "tokens.json": /"schemaVersion".*"tokens"\s*:\s*\[/s,
  "env.json": /"schemaVersion".*"variables"\s*:\s*\[/s,
};
/** Files beside the server's database, wherever that lies, each with its sign. */
const STORAGE_FILES = {
  "runtime-opencode-config.json": /"default_agent"\s*:/,
  "engine-instances.json": /"entries"\s*:\s*\[/,
  "connect-state.json": /"connectEnabled"\s*:/,
  "legacy-sweep-state.json": /^\s*\{/,
  "engine-v2-preview.json": /"chatRouting"\s*:/,
  "local-managed-mcp-vault.json": /"aes-256-gcm"/,
  "opencode-v2/engine-instances.json": /"entries"\s*:\s*\[/,
};
/** More than "baseUrl", which other programs have in their settings, too. */
const BOOTSTRAP_SIGN = /^(?=.*"baseUrl"\s*:)(?=.*"requireSignin"\s*:)/s;
const RUNTIME_DATABASE_SIGN = /^SQLite format 3\0.*workspace_id TEXT PRIMARY KEY/s;
const ENGINE_DATABASE_SIGN = /^SQLite format 3\0.*\bsession\b/s;

const PROFILE_FILES = [
  "tidewell-workspaces.json",
  "tidewell-server-tokens.json",
  "tidewell-server-state.json",
  "tidewell-ui-control.json",
  "local-managed-mcp-vault-key.bin",
  "connect-link-seen.json",
  "browser-login-sync.json",
  "browser-login-copies.json",
  "organisation-session.bin",
  "trusted-folders.json",
  "missing-programs.json",
  "shell-path",
  "brand-icon.png",
  "brand-icon.ico",
  "brand-icon.json",
  "migration-snapshot.v1.json",
  "migration-snapshot.v1.done.json",
  "updater-channel.v1.json",
  "app-recovery.v1.json",
  "logs/tidewell-server.log",
  "logs/tidewell-server.log.1",
  "web/app/Local State",
  "web/browser/Local State",
];
/** Files of early versions. Other programs have a file of this name, hence the sign. */
const EARLY_PROFILE_FILES = { "workspace-state.json": /"workspaces"\s*:/ };
/**
 * The product's folders in a profile. They are deleted one by one if the profile's folder doesn't bear the app's name,
 * as it may then hold anything.
 */
const PROFILE_FOLDERS = [
  "tidewell-dev-data",
  "app-recovery-cache",
  "app-recovery-cache.staging",
  "app-recovery-cache.backup",
  "binary-transfers",
  "page-memory",
  "web/app/Default",
  "web/browser/Default",
  "web/browser-downloads",
];

const folder = (path: string): Place => ({ path, isFolder: true });
const file = (path: string, sign?: RegExp): Place => ({ path, isFolder: false, sign });

export function profilePlaces(surroundings: Surroundings): Place[] {
  const { userData, path } = surroundings;
  const name = path.basename(userData);
  const isOwn = name === APP_IDENTIFIER || name.startsWith(`${APP_IDENTIFIER}.`);
  const folders =
    isOwn && !isInProject(surroundings, userData)
      ? [userData]
      : PROFILE_FOLDERS.map((entry) => path.join(userData, entry));
  return [
    ...folders.map(folder),
    ...chromiumCaches(surroundings, isOwn),
    ...PROFILE_FILES.map((entry) => file(path.join(userData, entry))),
    ...filesIn(surroundings, userData, EARLY_PROFILE_FILES),
  ];
}

/**
 * The places where Chromium may keep the cache of a profile. For a profile below the system's settings, Chromium uses
 * the same path below the system's caches.
 */
function chromiumCaches({ env, realHome, userData, platform, path }: Surroundings, isOwn: boolean): Place[] {
  if (platform === "win32") return [];
  const { join } = path;
  const isMac = platform === "darwin";
  // Chromium starts before a development copy gets folders of its own, so these variables don't count there.
  const { XDG_CONFIG_HOME, XDG_CACHE_HOME } = env.TIDEWELL_DEV_MODE === "1" || isMac ? {} : env;
  const settings = XDG_CONFIG_HOME || join(realHome, isMac ? "Library/Application Support" : ".config");
  const caches = XDG_CACHE_HOME || join(realHome, isMac ? "Library/Caches" : ".cache");
  const name = path.relative(settings, userData);
  if (name === "" || name.startsWith("..") || path.isAbsolute(name)) return [];
  const names = isOwn ? [name] : ["web/app", "web/browser"].map((partition) => join(name, partition));
  return names.map((one) => folder(join(caches, one)));
}

/** Places outside the profile. */
export function sharedPlaces(surroundings: Surroundings): Place[] {
  return [
    ...serverPlaces(surroundings),
    ...enginePlaces(surroundings),
    ...dataPlaces(surroundings),
    ...workspacePlaces(surroundings),
  ];
}

export function bootstrapPlaces({ inputs }: Surroundings) {
  return {
    canonical: desktopBootstrapPath(inputs),
    legacy: legacyDesktopBootstrapPath({ ...inputs, env: {} }),
  };
}

/**
 * Describes the file of the organisation's set-up. The environment may name any file: one with another name than the
 * usual must show by its text that it is ours.
 */
export function bootstrapFile({ path }: Surroundings, place: string): Place {
  return file(place, path.basename(place) === BOOTSTRAP_FILE ? undefined : BOOTSTRAP_SIGN);
}

/** Returns the folders of the app's settings and of the server's. They differ on Windows alone. */
export function productFolders({ inputs }: Surroundings): [string, string] {
  return [settingsFolder(inputs), tidewellConfigDir(inputs)];
}

/** Places that stay, although they lie in a folder that is deleted or bear a name that is. */
export function preservedPlaces({ home, userData, workspaces, path, inputs }: Surroundings): string[] {
  return [
    path.join(home, ".opencode/bin"),
    // Documents of the person's own. A development copy has its first workspace in its profile.
    path.join(home, FIRST_WORKSPACE_NAME),
    path.join(userData, "velmora-templates"),
    // Settings that were moved out of projects: there is no other copy.
    migratedWorkspaceConfigsDir(inputs),
    ...workspaces,
    // Files that the person and the agent have given each other.
    ...workspaces.flatMap((root) =>
      ["inbox", "outbox"].map((name) => path.join(root, ".opencode/tidewell", name)),
    ),
  ];
}

function serverPlaces(surroundings: Surroundings): Place[] {
  const { env, path, inputs } = surroundings;
  const { join, dirname } = path;
  const config = tidewellServerConfigPath(inputs);
  const database = env.TIDEWELL_RUNTIME_DB?.trim() || join(dirname(config), "runtime.sqlite");
  const tokens = env.TIDEWELL_TOKEN_STORE?.trim() || join(dirname(config), "tokens.json");
  const { canonical, legacy } = bootstrapPlaces(surroundings);
  const own = productFolders(surroundings);
  return [
    file(config, SERVER_FILES["server.json"]),
    ...databaseFiles(database, RUNTIME_DATABASE_SIGN),
    ...filesIn(surroundings, dirname(database), STORAGE_FILES),
    ...databaseFiles(join(dirname(database), "opencode-v2/state/opencode.db"), SQLITE),
    file(tokens, SERVER_FILES["tokens.json"]),
    file(tidewellEnvStorePath(inputs), SERVER_FILES["env.json"]),
    bootstrapFile(surroundings, canonical),
    bootstrapFile(surroundings, legacy),
    ...programFolders(own),
    ...own.flatMap((place) => [
      ...filesIn(surroundings, place, { ...SERVER_FILES, ...STORAGE_FILES }),
      ...databaseFiles(join(place, "runtime.sqlite"), RUNTIME_DATABASE_SIGN),
    ]),
  ];
}

function enginePlaces(surroundings: Surroundings): Place[] {
  const { env, home, platform, path, inputs } = surroundings;
  const { join, isAbsolute } = path;
  const data = opencodeDataDirs(inputs);
  const database = env.OPENCODE_DB?.trim();
  const databases = database
    ? isAbsolute(database)
      ? [database]
      : data.map((base) => join(base, database))
    : [];
  const config = globalOpencodeConfigDir(inputs);
  const isNamed = config !== globalOpencodeConfigDir({ ...inputs, env: { ...env, OPENCODE_CONFIG_DIR: "" } });
  const state = [
    ...(env.XDG_STATE_HOME && isAbsolute(env.XDG_STATE_HOME) ? [env.XDG_STATE_HOME] : []),
    join(home, ".local/state"),
    ...(platform === "win32" ? [env.LOCALAPPDATA || join(home, "AppData/Local")] : []),
  ].map((base) => join(base, "opencode"));
  return [
    ...programFolders([...data, ...(isNamed ? [] : [config]), ...opencodeCacheDirs(inputs), ...state]),
    ...databases.flatMap((place) => databaseFiles(place, ENGINE_DATABASE_SIGN)),
    // In a project, this file is the project's own configuration.
    ...(isInProject(surroundings, config)
      ? []
      : ["opencode.jsonc", "opencode.json"].map((name) => ({
          ...file(join(config, name)),
          isInProjects: true,
        }))),
  ];
}

function dataPlaces(surroundings: Surroundings): Place[] {
  const { env, home, workspaces, platform, path, inputs } = surroundings;
  const { join, dirname, basename } = path;
  const own = join(home, ".tidewell");
  const named = env.TIDEWELL_DATA_DIR?.trim() ? env.TIDEWELL_DATA_DIR : undefined;
  const logs = workspaces.map((root) => `${workspaceIdForPath(root)}.jsonl`);
  const audit = ["key", ...logs, ...logs.map((name) => `${name}.1`)];
  const folders = named
    ? [named].filter((place) => dirname(place) === own && basename(place).startsWith("tidewell-"))
    : ["tidewell-orchestrator", "tidewell-server"].map((name) => join(own, name));
  return [
    ...folders.map(folder),
    // The server's files in the folder that `TIDEWELL_DATA_DIR` names.
    ...(named ? audit.map((name) => file(join(named, "audit", name), AUDIT_SIGN)) : []),
    ...(named ? [conversationFilesDir(inputs), unfinishedChangesDir(inputs)].map(folder) : []),
    ...(platform === "darwin" ? [folder(join(home, "Library/Caches", `${APP_IDENTIFIER}.ShipIt`))] : []),
  ];
}

/** An audit log begins with an entry. The other form is the key that marks tokens. */
const AUDIT_SIGN = /^(\{.*"workspaceId"|[0-9a-f]{64}$)/s;

function workspacePlaces({ workspaces, path }: Surroundings): Place[] {
  return workspaces.flatMap((root) => [
    folder(path.join(root, ".opencode/tidewell")),
    file(path.join(root, ".opencode/tidewell.json")),
  ]);
}

function databaseFiles(path: string, sign: RegExp): Place[] {
  const database = file(path, sign);
  return [
    database,
    { ...file(`${path}-wal`, /^\x37\x7f\x06[\x82\x83]/), database },
    { ...file(`${path}-shm`, /^\x18\xe2\x2d\0/), database },
  ];
}

function filesIn({ path }: Surroundings, place: string, files: Record<string, RegExp>): Place[] {
  return Object.entries(files).map(([name, sign]) => file(path.join(place, name), sign));
}

function programFolders(places: string[]): Place[] {
  return places.map((place) => ({ ...folder(place), isCommonName: true }));
}

/** A workspace around the home doesn't count: everything would lie in a project. */
export function isInProject(surroundings: Surroundings, place: string): boolean {
  const { workspaces, realHome } = surroundings;
  return workspaces.some(
    (root) => isWithin(surroundings, place, root) && !isWithin(surroundings, realHome, root),
  );
}
