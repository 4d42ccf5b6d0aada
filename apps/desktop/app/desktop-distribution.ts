// Which of the three builds of the app this is, and what it is called.
import type { DesktopDistribution } from "@tidewell/types";

/** One identifier and one link scheme for all three builds: to the system they are one app with one profile. */
const SHARED = { appIdentifier: "com.marblefinch.tidewell", protocolScheme: "tidewell" };

export const PUBLIC_DESKTOP_DISTRIBUTION: DesktopDistribution = Object.freeze({
  ...SHARED,
  flavor: "public",
  appName: "Velmora",
  requireSignin: false,
});
export const CLOUD_DESKTOP_DISTRIBUTION: DesktopDistribution = Object.freeze({
  ...SHARED,
  flavor: "cloud",
  appName: "Velmora Cloud",
  requireSignin: true,
});
export const ENTERPRISE_DESKTOP_DISTRIBUTION: DesktopDistribution = Object.freeze({
  ...SHARED,
  flavor: "enterprise",
  appName: "Velmora Enterprise",
  requireSignin: true,
});

/** Picks the distribution. In an installed app the environment has no say in it. */
export function resolveDesktopDistribution(options: {
  isPackaged: boolean;
  packageFlavor: string | undefined;
  environmentFlavor: string | undefined;
}): DesktopDistribution {
  const { isPackaged, packageFlavor, environmentFlavor } = options;
  const flavor = isPackaged ? packageFlavor : environmentFlavor || packageFlavor;
  switch (flavor?.trim().toLowerCase()) {
    case "cloud":
      return CLOUD_DESKTOP_DISTRIBUTION;
    case "enterprise":
      return ENTERPRISE_DESKTOP_DISTRIBUTION;
    default:
      return PUBLIC_DESKTOP_DISTRIBUTION;
  }
}

export function resolveAppName(options: {
  distribution: DesktopDistribution;
  isPackaged: boolean;
  isDevMode: boolean;
  override: string | undefined;
}): string {
  const { distribution, isPackaged, isDevMode, override } = options;
  const ownName = isPackaged ? undefined : override?.trim();
  return ownName || (isDevMode ? `${distribution.appName} - Dev` : distribution.appName);
}
