// Finds the places where browsers keep their profiles.
import { existsSync } from "node:fs";
import { readdir, readFile } from "node:fs/promises";
import { dirname, join, relative } from "node:path";
import type { LoginSource } from "./records.ts";

/** Browsers of Chromium's family. Their folders lie below the one in which the platform's programs keep their data. */
const CHROMIUM_FAMILY = [
  {
    browser: "chrome",
    label: "Google Chrome",
    keychainService: "Chrome Safe Storage",
    darwin: "Google/Chrome",
    linux: "google-chrome",
    win32: "Google/Chrome/User Data",
  },
  {
    browser: "chromium",
    label: "Chromium",
    keychainService: "Chromium Safe Storage",
    darwin: "Chromium",
    linux: "chromium",
    win32: "Chromium/User Data",
  },
  {
    browser: "edge",
    label: "Microsoft Edge",
    keychainService: "Microsoft Edge Safe Storage",
    darwin: "Microsoft Edge",
    linux: "microsoft-edge",
    win32: "Microsoft/Edge/User Data",
  },
  {
    browser: "brave",
    label: "Brave",
    keychainService: "Brave Safe Storage",
    darwin: "BraveSoftware/Brave-Browser",
    linux: "BraveSoftware/Brave-Browser",
    win32: "BraveSoftware/Brave-Browser/User Data",
  },
  {
    browser: "vivaldi",
    label: "Vivaldi",
    keychainService: "Vivaldi Safe Storage",
    darwin: "Vivaldi",
    linux: "vivaldi",
    win32: "Vivaldi/User Data",
  },
];

export interface ChromiumPlaces {
  platform: string;
  home: string;
  /** Set only on Windows. */
  localAppData?: string;
}

export async function chromiumProfileCandidates(places: ChromiumPlaces): Promise<LoginSource[]> {
  const found = CHROMIUM_FAMILY.map(async ({ browser, label, keychainService, ...folders }) => {
    const root = chromiumRoot(folders, places);
    const profiles = await profilesIn(root, ["Network/Cookies", "Cookies"]);
    if (profiles.length === 0) return [];
    const nameOf = await profileNames(root);
    return profiles.map(({ folder, path }) => ({
      id: `${browser}:${folder}`,
      browser,
      label,
      profile: nameOf(folder),
      path,
      keychainService: places.platform === "darwin" ? keychainService : undefined,
    }));
  });
  return (await Promise.all(found)).flat();
}

function chromiumRoot(
  folders: Record<"darwin" | "linux" | "win32", string>,
  { platform, home, localAppData = join(home, "AppData/Local") }: ChromiumPlaces,
): string {
  if (platform === "darwin") return join(home, "Library/Application Support", folders.darwin);
  return platform === "win32" ? join(localAppData, folders.win32) : join(home, ".config", folders.linux);
}

export interface FirefoxPlaces {
  platform: string;
  home: string;
  /** Set only on Windows. */
  appData?: string;
}

/** Places on Linux, for the browser's own package and those of the two app stores. */
const FIREFOX_ON_LINUX = [
  ".mozilla/firefox",
  ".config/mozilla/firefox",
  "snap/firefox/common/.mozilla/firefox",
  ".var/app/org.mozilla.firefox/.mozilla/firefox",
];

export async function firefoxProfileCandidates(places: FirefoxPlaces): Promise<LoginSource[]> {
  const found = firefoxRoots(places).map((root) => profilesIn(root, ["cookies.sqlite"]));
  const profiles = (await Promise.all(found)).flat();
  return profiles.map(({ folder, path }, at) => {
    // Name the place as well if two profiles have the same folder: one package of the browser copies the folder of
    // another, and the old one stays.
    const isFirst = profiles.findIndex((profile) => profile.folder === folder) === at;
    const place = isFirst ? "" : ` in ${relative(places.home, dirname(dirname(path)))}`;
    return {
      id: `firefox:${folder}${place}`,
      browser: "firefox",
      label: "Firefox",
      // Remove the random text with which folders begin, as in "ab12cd34.default-release".
      profile: folder.replace(/^[^.]*\.(?=.)/, "") + place,
      path,
    };
  });
}

function firefoxRoots({ platform, home, appData = join(home, "AppData/Roaming") }: FirefoxPlaces): string[] {
  if (platform === "darwin") return [join(home, "Library/Application Support/Firefox/Profiles")];
  if (platform === "win32") return [join(appData, "Mozilla/Firefox/Profiles")];
  return FIREFOX_ON_LINUX.map((folder) => join(home, folder));
}

/** Returns the folders that hold a cookie database, each with the first of the given places that has one. */
async function profilesIn(root: string, places: string[]): Promise<{ folder: string; path: string }[]> {
  const folders = await readdir(root).catch(() => []);
  return folders.sort().flatMap((folder) => {
    const path = places.map((place) => join(root, folder, place)).find((file) => existsSync(file));
    return path ? [{ folder, path }] : [];
  });
}

/** Returns the names that people have given their profiles in the browser, or else those of the folders. */
async function profileNames(root: string): Promise<(folder: string) => string> {
  const known: unknown = await readFile(join(root, "Local State"), "utf8")
    .then((text) => JSON.parse(text)?.profile?.info_cache)
    .catch(() => undefined);
  const names = new Map(Object.entries(Object(known)));
  return (folder) => {
    const name: unknown = Object(names.get(folder)).name;
    return typeof name === "string" && name.trim() ? name : folder;
  };
}
