// What a location depends on: the environment, the home folder and the rules of an operating system.
import { homedir } from "node:os";
import { type PlatformPath, posix, win32 } from "node:path";

export type PathPlatform = "darwin" | "linux" | "win32";

/** Everything defaults to the running process's own. */
export interface PathInputs {
  env?: Readonly<Record<string, string | undefined>>;
  homeDir?: string;
  platform?: PathPlatform;
  /** The desktop app's profile folder. */
  userDataDir?: string;
}

export interface PathHost {
  env: Readonly<Record<string, string | undefined>>;
  home: string;
  platform: PathPlatform;
  /** Joins by the rules of the platform asked for, which need not be the one this runs on. */
  path: PlatformPath;
}

export function pathHost(inputs: PathInputs = {}): PathHost {
  const platform = inputs.platform ?? runningPlatform();
  return {
    env: inputs.env ?? process.env,
    home: inputs.homeDir ?? homedir(),
    platform,
    path: platform === "win32" ? win32 : posix,
  };
}

/**
 * A folder of the XDG convention, which has relative values ignored: programs started in different
 * folders would not agree on them. A line break in the value can only be an accident.
 */
export function folderFromEnv(host: PathHost, name: string): string | undefined {
  const value = host.env[name];
  return value && host.path.isAbsolute(value) && !/[\x00-\x1f\x7f]/.test(value) ? value : undefined;
}

/** Windows sets both variables for every session; a service may lack them. */
export function windowsAppData(host: PathHost, kind: "Roaming" | "Local"): string {
  const value = kind === "Roaming" ? host.env.APPDATA : host.env.LOCALAPPDATA;
  return value || host.path.join(host.home, "AppData", kind);
}

function runningPlatform(): PathPlatform {
  const { platform } = process;
  return platform === "darwin" || platform === "win32" ? platform : "linux";
}
