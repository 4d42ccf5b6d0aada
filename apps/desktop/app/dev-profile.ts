// The app's identifier, and the profile folder that is named after it. Development copies can have their own, and keep
// in it what server and engine store, apart from the installed app's.
import { hash } from "node:crypto";
import { join } from "node:path";
import { tidewellServerDataDir } from "@tidewell/paths";

export interface AppIdentifierOptions {
  appIdentifierOverride: string | undefined;
  /** Root of the source tree that the app runs from. */
  appRootPath: string;
  baseAppIdentifier: string;
  devAppIdentifier: string;
  devProfile: string | undefined;
  isDevMode: boolean;
  isPackaged: boolean;
}

export function resolveAppIdentifier(options: AppIdentifierOptions): string {
  const { appIdentifierOverride, appRootPath, baseAppIdentifier, devAppIdentifier, devProfile } = options;
  if (appIdentifierOverride) return appIdentifierOverride;
  if (options.isPackaged || !options.isDevMode || !devProfile) return baseAppIdentifier;
  const profile = devProfile === "auto" ? deriveAutoDevProfileName(appRootPath) : profileName(devProfile);
  return profile ? `${devAppIdentifier}.${profile}` : baseAppIdentifier;
}

/** Derives the profile's name from the source tree's path, so that each tree keeps its own. */
export function deriveAutoDevProfileName(appRootPath: string): string {
  return `tidewell-${hash("sha256", appRootPath).slice(0, 10)}`;
}

export function resolveUserDataPath(options: {
  appDataPath: string;
  appIdentifier: string;
  userDataOverride: string | undefined;
}): string {
  return options.userDataOverride || join(options.appDataPath, options.appIdentifier);
}

/**
 * Gives a development copy its own data folders, for the server in this process and all that it starts. The home stays:
 * the agent's tools need what is in it.
 */
export function separateDevelopmentData(userDataPath: string, env: NodeJS.ProcessEnv): void {
  if (env.TIDEWELL_DEV_SHARED_STATE === "1") return;
  const root = join(userDataPath, "tidewell-dev-data");
  for (const kind of ["config", "data", "cache", "state"]) {
    env[`XDG_${kind.toUpperCase()}_HOME`] = join(root, "xdg", kind);
  }
  env.TIDEWELL_DATA_DIR ||= tidewellServerDataDir({ env, homeDir: join(root, "home") });
}

/** Keeps only letters, digits, dots and hyphens, as the name becomes part of a folder's name. */
function profileName(text: string): string {
  const name = text
    .trim()
    .toLowerCase()
    .replace(/[^\p{L}\p{N}._]+/gu, "-");
  return name.replace(/^[-.]+|[-.]+$/g, "");
}
