// What the places of a fresh start depend on, settled once: the environment, the home, the profile, the workspaces.
import { realpathSync } from "node:fs";
import { type PlatformPath, posix, win32 } from "node:path";
import type { PathInputs, PathPlatform } from "@tidewell/paths";

export interface NukeInput {
  env?: Readonly<Record<string, string | undefined>>;
  homedir: string;
  platform: string;
  /** Folder of the running profile. */
  userDataPath: string;
  workspacePaths?: readonly string[];
  /** Only `false` deletes the organisation's set-up too. */
  preserveBootstrap?: boolean;
  /** Only `false` ignores that a profile is isolated. */
  scopeToProfile?: boolean;
}

export interface Surroundings {
  env: Record<string, string | undefined>;
  /** The home in which the product looks for its files. A development copy has a home of its own. */
  home: string;
  /** The person's home. */
  realHome: string;
  userData: string;
  platform: PathPlatform;
  /** The path rules of `platform`, which may differ from the system that runs this. */
  path: PlatformPath;
  workspaces: string[];
  /** The same facts, as the functions of `@tidewell/paths` take them. */
  inputs: PathInputs;
}

/**
 * Variables that each name one file or folder of the product. The other variables name folders that all programs share.
 */
const PLACE_KEYS = [
  "TIDEWELL_DATA_DIR",
  "TIDEWELL_DESKTOP_BOOTSTRAP_PATH",
  "TIDEWELL_DESKTOP_USERDATA",
  "TIDEWELL_ENV_STORE",
  "TIDEWELL_RUNTIME_DB",
  "TIDEWELL_SERVER_CONFIG",
  "TIDEWELL_TOKEN_STORE",
];

/**
 * Makes relative paths absolute, before anything else: in another process they would lead elsewhere. Blanks at the ends
 * of a name belong to it.
 */
export function withAbsolutePaths<Input extends NukeInput>(input: Input): Input {
  const { resolve } = rulesOf(platformOf(input.platform));
  const env = { ...input.env };
  for (const key of PLACE_KEYS) if (env[key]?.trim()) env[key] = resolve(env[key]);
  const { workspacePaths } = input;
  const named = Array.isArray(workspacePaths) ? workspacePaths.filter((path) => path.trim() !== "") : [];
  const workspaces = named.map((path) => resolve(path)).flatMap((path) => [path, realPlace(path)]);
  return { ...input, env, workspacePaths: [...new Set(workspaces)] };
}

/** Resolves links now: a link to a workspace may be deleted before the folder in which it lies. */
function realPlace(path: string): string {
  try {
    return realpathSync(path);
  } catch {
    return path;
  }
}

export function surroundingsOf(input: NukeInput): Surroundings {
  const { env: given = {}, homedir, userDataPath, workspacePaths = [] } = withAbsolutePaths(input);
  const platform = platformOf(input.platform);
  const path = rulesOf(platform);
  if (!path.isAbsolute(homedir) || !path.isAbsolute(userDataPath)) {
    throw new Error("The home folder and the profile need absolute paths");
  }
  const userData = path.resolve(
    given.TIDEWELL_DESKTOP_USERDATA?.trim() ? given.TIDEWELL_DESKTOP_USERDATA : userDataPath,
  );
  const isDevMode = given.TIDEWELL_DEV_MODE === "1";
  const development = path.join(userData, "tidewell-dev-data");
  const realHome = path.resolve(homedir);
  const home = isDevMode ? path.join(development, "home") : realHome;
  const env = isDevMode ? { ...given, ...developmentPlaces(development, path) } : given;
  return {
    env,
    home,
    realHome,
    userData,
    platform,
    path,
    workspaces: [...workspacePaths],
    inputs: { env, homeDir: home, platform, userDataDir: userData },
  };
}

/** The places of a development copy. They lie in its profile, whatever variables the copy has inherited. */
function developmentPlaces(root: string, { join }: PlatformPath): Record<string, string> {
  return {
    HOME: join(root, "home"),
    USERPROFILE: join(root, "home"),
    XDG_CONFIG_HOME: join(root, "xdg/config"),
    XDG_DATA_HOME: join(root, "xdg/data"),
    XDG_CACHE_HOME: join(root, "xdg/cache"),
    XDG_STATE_HOME: join(root, "xdg/state"),
    OPENCODE_CONFIG_DIR: join(root, "config/opencode"),
    OPENCODE_TEST_HOME: join(root, "home"),
  };
}

export function platformOf(platform: string): PathPlatform {
  return platform === "darwin" || platform === "win32" ? platform : "linux";
}

function rulesOf(platform: PathPlatform): PlatformPath {
  return platform === "win32" ? win32 : posix;
}

/**
 * Whether a place is the folder or lies in it, by the texts of the paths alone. Upper and lower case count as the same
 * on Windows and on a Mac, where most disks ignore case.
 */
export function isWithin(
  { path, platform }: Pick<Surroundings, "path" | "platform">,
  place: string,
  folder: string,
): boolean {
  const key = (text: string) => (platform === "linux" ? text : text.toLowerCase());
  const way = path.relative(key(folder), key(place));
  return way === "" || (way !== ".." && !way.startsWith(`..${path.sep}`) && !path.isAbsolute(way));
}
