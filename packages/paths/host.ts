// The facts on which a location depends: the environment, the home folder and the rules of an operating system.
import { homedir } from "node:os";
import { type PlatformPath, posix, win32 } from "node:path";

export type PathPlatform = "darwin" | "linux" | "win32";

/** Replaces facts about the running process. All others keep their real value. */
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
  /** The path rules of `platform`, which may differ from the running system. */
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
 * Returns a folder of the XDG convention. Relative values are ignored, as the convention demands: programs started in
 * different folders would not agree on them. A value with a line break can only be an accident.
 */
export function folderFromEnv(host: PathHost, name: string): string | undefined {
  const value = host.env[name];
  return value && host.path.isAbsolute(value) && !/[\x00-\x1f\x7f]/.test(value) ? value : undefined;
}

/**
 * Returns a folder for application data. Windows sets both variables for every session, but a service may lack them.
 */
export function windowsAppData(host: PathHost, kind: "Roaming" | "Local"): string {
  const value = kind === "Roaming" ? host.env.APPDATA : host.env.LOCALAPPDATA;
  return value || host.path.join(host.home, "AppData", kind);
}

function runningPlatform(): PathPlatform {
  const { platform } = process;
  return platform === "darwin" || platform === "win32" ? platform : "linux";
}
