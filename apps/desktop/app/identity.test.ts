/*
 * Checks how the package, the environment and the packaged state settle the app's distribution,
 * name, identifier and folders. The values build on each other: the identifier names the profile
 * folder, and that folder in turn holds a development copy's data. Environments are passed in as
 * plain objects, so each case states the variables it depends on.
 */
import { tidewellServerConfigPath, tidewellServerDataDir } from "@tidewell/paths";
import { describe, expect, it } from "vitest";
import { resolveAppName, resolveDesktopDistribution } from "./desktop-distribution.ts";
import {
  deriveAutoDevProfileName,
  resolveAppIdentifier,
  resolveUserDataPath,
  separateDevelopmentData,
} from "./dev-profile.ts";

describe("the distribution", () => {
  // An empty environment value falls back to the package's flavor, but one of blanks does not: it
  // counts as set, trims to nothing and ends at "public", just like the unknown "beta".
  it.each([
    [true, "cloud", "enterprise", "cloud"],
    [true, undefined, "enterprise", "public"],
    [false, "public", "enterprise", "enterprise"],
    [false, "cloud", "", "cloud"],
    [false, undefined, "  Cloud ", "cloud"],
    [false, "cloud", "  ", "public"],
    [false, "cloud", "beta", "public"],
  ])(
    "packaged %s, package %s, environment %s: %s",
    (isPackaged, packageFlavor, environmentFlavor, flavor) => {
      const distribution = resolveDesktopDistribution({ isPackaged, packageFlavor, environmentFlavor });
      expect(distribution.flavor).toBe(flavor);
      expect(distribution.requireSignin).toBe(flavor !== "public");
      // The override is trimmed and counts only for an unpackaged copy, where it also replaces the
      // " - Dev" ending.
      const name = (packaged: boolean) =>
        resolveAppName({ distribution, isPackaged: packaged, isDevMode: true, override: " Mine " });
      expect([name(true), name(false)]).toEqual([`${distribution.appName} - Dev`, "Mine"]);
    },
  );
});

describe("the profile", () => {
  // Both identifiers are equal here, as resolveIdentity passes them in development mode.
  const identifier = (devProfile: string | undefined, isPackaged = false, override?: string) =>
    resolveAppIdentifier({
      appIdentifierOverride: override,
      appRootPath: "/src/one",
      baseAppIdentifier: "app.dev",
      devAppIdentifier: "app.dev",
      devProfile,
      isDevMode: true,
      isPackaged,
    });

  it("is one for each development copy that asks for it", () => {
    const auto = deriveAutoDevProfileName("/src/one");
    expect(auto).toMatch(/^tidewell-[0-9a-f]{10}$/);
    expect(deriveAutoDevProfileName("/src/two")).not.toBe(auto);
    // Each run of other characters becomes one hyphen, so "Feature/Profile: 01" gives
    // "feature-profile-01". "../.." becomes "..-..", which is trimmed away completely, and without
    // a name the base identifier remains. A packaged app ignores the profile but still obeys the
    // override.
    expect([
      identifier(undefined),
      identifier("  Feature/Profile: 01  "),
      identifier("auto"),
      identifier("auto", true),
      identifier("../.."),
      identifier("auto", true, "own"),
    ]).toEqual(["app.dev", "app.dev.feature-profile-01", `app.dev.${auto}`, "app.dev", "app.dev", "own"]);
  });

  it("lies where the environment says, whatever the identifier", () => {
    const at = (userDataOverride?: string) =>
      resolveUserDataPath({ appDataPath: "/data", appIdentifier: "app", userDataOverride });
    expect([at(), at(""), at("/x")]).toEqual(["/data/app", "/data/app", "/x"]);
  });
  it("holds what a development copy stores, unless that shares the installed app's", () => {
    const places = (env: NodeJS.ProcessEnv) => {
      separateDevelopmentData("/profile", env);
      return [
        tidewellServerConfigPath({ env, homeDir: "/me" }),
        tidewellServerDataDir({ env, homeDir: "/me" }),
      ];
    };
    const root = "/profile/tidewell-dev-data";
    // The XDG variable that was already set is overwritten, and the home "/me" no longer decides
    // either path.
    expect(places({ XDG_CONFIG_HOME: "/me/.config" })).toEqual([
      `${root}/xdg/config/tidewell/server.json`,
      `${root}/home/.tidewell/tidewell-server`,
    ]);
    // Shared state returns before the environment is changed, so both paths follow from "/me".
    expect(places({ TIDEWELL_DEV_SHARED_STATE: "1" })).toEqual([
      "/me/.config/tidewell/server.json",
      "/me/.tidewell/tidewell-server",
    ]);
  });
});
