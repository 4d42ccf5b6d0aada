// Who this process is: settled once, before anything else of the app is made.

import { parseFlag } from "@tidewell/base/env.ts";
import type { DesktopDistribution } from "@tidewell/types";
import {
  type BlankSlateLaunch,
  type BlankSlateProfile,
  resolveBlankSlateLaunch,
} from "./blank-slate-profile.ts";
import { resolveAppName, resolveDesktopDistribution } from "./desktop-distribution.ts";
import { resolveAppIdentifier, resolveUserDataPath } from "./dev-profile.ts";
import type { Installation } from "./installation.ts";

export interface Identity {
  isDevMode: boolean;
  distribution: DesktopDistribution;
  launch: BlankSlateLaunch;
  appName: string;
  appIdentifier: string;
  requireSignin: boolean;
  /**
   * A folder given by the launch comes first, then the one from the environment, then one named
   * after the identifier.
   */
  userDataPath(appDataPath: string): string;
}

/**
 * The order matters: the distribution supplies the default name and the identifier, and the launch
 * needs the finished name.
 */
export function resolveIdentity(
  { isPackaged, flavor, rootPath }: Installation,
  profile: BlankSlateProfile | null,
  env: NodeJS.ProcessEnv,
): Identity {
  // Only the exact text "1" counts; "true" leaves development mode off.
  const isDevMode = env.TIDEWELL_DEV_MODE === "1";
  const distribution = resolveDesktopDistribution({
    isPackaged,
    packageFlavor: flavor,
    environmentFlavor: env.TIDEWELL_DESKTOP_DISTRIBUTION,
  });
  const ownName = resolveAppName({
    distribution,
    isPackaged,
    isDevMode,
    override: env.TIDEWELL_DESKTOP_APP_NAME,
  });
  const launch = resolveBlankSlateLaunch({ appName: ownName, profile });
  const devAppIdentifier = `${distribution.appIdentifier}.dev`;
  // For a distribution identifier "app", the result is "app" normally, "app.dev" in development
  // mode, and "app.dev.one" if an unpackaged copy also asks for the profile "one". An override
  // replaces all of these.
  const appIdentifier = resolveAppIdentifier({
    appIdentifierOverride: env.TIDEWELL_DESKTOP_APP_IDENTIFIER,
    appRootPath: rootPath,
    baseAppIdentifier: isDevMode ? devAppIdentifier : distribution.appIdentifier,
    devAppIdentifier,
    devProfile: env.TIDEWELL_DEV_PROFILE,
    isDevMode,
    isPackaged,
  });
  // The environment's flag can add a sign-in requirement but cannot lift the one that the
  // distribution sets.
  return {
    isDevMode,
    distribution,
    launch,
    appName: launch.appName,
    appIdentifier,
    requireSignin: distribution.requireSignin || parseFlag(env.TIDEWELL_FORCE_SIGNIN) === true,
    // The override is read at each call, so a later change to the environment still counts here,
    // unlike for the values settled above.
    userDataPath: (appDataPath) =>
      launch.userDataPath ??
      resolveUserDataPath({
        appDataPath,
        appIdentifier,
        userDataOverride: env.TIDEWELL_DESKTOP_USERDATA,
      }),
  };
}
