// "--blank-slate" starts the app on a throw-away profile. This module is evaluated before all others of the app,
// as some of them take their folders from the environment while they load.
import { spawn } from "node:child_process";
import { mkdirSync, mkdtempSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { posix, win32 } from "node:path";

const FLAG = "--blank-slate";
const ROOT_PREFIX = "tidewell-test-profile-";

/** Environment variables that say where things are stored, with their folders below the profile's root. */
const OVERRIDES = {
  HOME: "home",
  USERPROFILE: "home",
  XDG_CONFIG_HOME: "xdg/config",
  XDG_DATA_HOME: "xdg/data",
  XDG_CACHE_HOME: "xdg/cache",
  XDG_STATE_HOME: "xdg/state",
  APPDATA: "windows/app-data/roaming",
  LOCALAPPDATA: "windows/app-data/local",
  TIDEWELL_DESKTOP_USERDATA: "desktop/user-data",
  TIDEWELL_DESKTOP_BOOTSTRAP_PATH: "tidewell/config/desktop-bootstrap.json",
  TIDEWELL_SERVER_CONFIG: "tidewell/config/server.json",
  TIDEWELL_ENV_STORE: "tidewell/config/env.json",
  TIDEWELL_TOKEN_STORE: "tidewell/config/tokens.json",
  TIDEWELL_RUNTIME_DB: "tidewell/config/runtime.sqlite",
  TIDEWELL_DATA_DIR: "tidewell/data",
  OPENCODE_CONFIG_DIR: "opencode/config",
  OPENCODE_DB: "opencode/data/opencode.db",
};
export const BLANK_SLATE_PATH_ENV_KEYS = Object.keys(OVERRIDES);

const FOLDERS = [
  "desktop/user-data",
  "home",
  "xdg/config",
  "xdg/data",
  "xdg/cache",
  "xdg/state",
  "windows/app-data/roaming",
  "windows/app-data/local",
  "tidewell/config",
  "tidewell/data",
  "opencode/config",
  "opencode/data",
];

export interface BlankSlateProfile {
  rootPath: string;
  userDataPath: string;
  homePath: string;
  environment: Record<string, string>;
}

export type BlankSlateLaunch =
  | { enabled: false; appName: string; userDataPath: null }
  | ({ enabled: true; appName: string } & BlankSlateProfile);

/** Returns null without `--blank-slate`. */
export function prepareBlankSlateProfile(
  options: {
    argv?: string[];
    env?: NodeJS.ProcessEnv;
    platform?: NodeJS.Platform;
    temporaryDirectory?: string;
    createTempRoot?: (prefix: string) => string;
    createDirectory?: (path: string) => void;
  } = {},
): BlankSlateProfile | null {
  const { argv = process.argv, env = process.env, platform = process.platform } = options;
  const { temporaryDirectory = tmpdir(), createTempRoot = mkdtempSync } = options;
  const createDirectory = options.createDirectory ?? ((path) => mkdirSync(path, { recursive: true }));
  if (!argv.includes(FLAG)) return null;
  const { join } = platform === "win32" ? win32 : posix;
  const rootPath = createTempRoot(join(temporaryDirectory, ROOT_PREFIX));
  for (const folder of FOLDERS) createDirectory(join(rootPath, folder));
  const environment = Object.fromEntries(
    Object.entries(OVERRIDES).map(([name, path]) => [name, join(rootPath, path)]),
  );
  // Without this, the key to the display would be looked for in the new home.
  if (env.DISPLAY) env.XAUTHORITY ||= join(env.HOME || homedir(), ".Xauthority");
  Object.assign(env, environment);
  return {
    rootPath,
    userDataPath: join(rootPath, OVERRIDES.TIDEWELL_DESKTOP_USERDATA),
    homePath: join(rootPath, OVERRIDES.HOME),
    environment,
  };
}

export const processBlankSlateProfile = prepareBlankSlateProfile();

export function resolveBlankSlateLaunch(options: {
  appName: string;
  profile: BlankSlateProfile | null;
}): BlankSlateLaunch {
  const { appName, profile } = options;
  if (!profile) return { enabled: false, appName, userDataPath: null };
  return { ...profile, enabled: true, appName: `${appName} - Test profile` };
}

/** Starts a program that outlives this process and then deletes the profile. */
export function scheduleBlankSlateProfileCleanup(
  script: string,
  rootPath = processBlankSlateProfile?.rootPath,
): void {
  if (!rootPath) return;
  const onFailure = (error: unknown) =>
    console.error("[blank-slate] failed to schedule temporary profile cleanup", error);
  try {
    const child = spawn(process.execPath, [script, String(process.pid), rootPath], {
      detached: true,
      stdio: "ignore",
      windowsHide: true,
      // The clean-up must not run in a folder that it may delete.
      cwd: tmpdir(),
      env: { ...process.env, NODE_OPTIONS: "" },
    });
    child.on("error", onFailure);
    child.unref();
  } catch (error) {
    onFailure(error);
  }
}
