// Gives an app that is one file a launcher, an icon and its links in the user's Linux desktop, and takes away only what it
// has put there.
import { readFile, rm } from "node:fs/promises";
import { homedir } from "node:os";
import { basename, isAbsolute, join, resolve } from "node:path";
import { errorMessage } from "@tidewell/base/errors.ts";
import { writeFileAtomic } from "@tidewell/base/files.ts";
import { exists } from "@tidewell/base/own-files.ts";
import { diskFailure } from "@tidewell/server/core/disk-failure.ts";
import type { DesktopIntegrationResult, DesktopIntegrationStatus } from "@tidewell/types";
import type { App, Desk } from "../../shell/index.ts";
import type { Flavor } from "../../updates/index.ts";
import { buildTidewellDesktopEntry, DESKTOP_ID, DESKTOP_NAME, SCHEME_MIME_TYPE } from "./desktop-entry.ts";
import { askForIntegration, tellFailure } from "./first-question.ts";
import {
  type CommandRunner,
  type DesktopFolders,
  defaultCommandRunner,
  locateDesktopEntry,
  removeDesktopAssociation,
} from "./handlers.ts";
import { readState, writeState } from "./state.ts";
import { readStatus, UNSUPPORTED } from "./status.ts";

export interface LinuxDesktopIntegrationOptions {
  app: Pick<App, "isPackaged" | "version">;
  desk: Pick<Desk, "messageBox">;
  appName: string;
  distribution: Flavor;
  /** True for a throw-away profile, which gets no launcher: the launcher would outlive it. */
  isThrowAway: boolean;
  /** The app's own files. */
  resourcesPath: string;
  env?: NodeJS.ProcessEnv;
  platform?: NodeJS.Platform;
  homeDir?: string;
  runCommand?: CommandRunner;
}

export const ICON_SIZES = [16, 24, 32, 48, 64, 96, 128, 256, 512];

export function createLinuxDesktopIntegration(options: LinuxDesktopIntegrationOptions) {
  const { app, desk, appName, distribution, isThrowAway, resourcesPath } = options;
  const { env = process.env, platform = process.platform, homeDir = homedir() } = options;
  const { runCommand = defaultCommandRunner } = options;
  const appImage = appImageOf({ app, env, platform });
  const folders: DesktopFolders = {
    dataHome: env.XDG_DATA_HOME?.trim() || join(homeDir, ".local/share"),
    configHome: env.XDG_CONFIG_HOME?.trim() || join(homeDir, ".config"),
    env,
  };
  const { dataHome, configHome } = folders;
  const applications = join(dataHome, "applications");
  const iconTheme = join(dataHome, "icons/hicolor");
  const entryPath = join(applications, DESKTOP_ID);
  const statePath = join(configHome, "tidewell/desktop-integration.json");
  const icons = ICON_SIZES.map((size) => ({
    source: join(resourcesPath, `icons/linux/${size}x${size}.png`),
    target: join(iconTheme, `${size}x${size}/apps/${DESKTOP_NAME}.png`),
  }));

  const makeHandler = (id: string) => runCommand("xdg-mime", ["default", id, SCHEME_MIME_TYPE]);
  /** Desktops without these tools notice new entries by themselves. */
  const refreshCaches = async () => {
    await runCommand("update-desktop-database", [applications]);
    await runCommand("gtk-update-icon-cache", ["-f", "-t", iconTheme]);
  };

  const assertLasting = () => {
    if (isThrowAway) throw new Error("Desktop integration is disabled for test profiles.");
  };

  const getStatus = async (): Promise<DesktopIntegrationStatus> =>
    appImage
      ? readStatus(appImage, app.version, { folders, applications, entryPath, icons }, runCommand)
      : UNSUPPORTED;

  async function install({ useExternalLauncher = false } = {}): Promise<DesktopIntegrationResult> {
    assertLasting();
    const before = await getStatus();
    const refuse = refusing(before);
    if (!appImage) return refuse("Desktop integration is available only for packaged Linux AppImages.");
    if (before.ownership === "external") {
      if (useExternalLauncher) return selectExternal(before);
      return refuse("This AppImage is managed by an external integration tool.");
    }
    if (before.ownership !== "tidewell" && (await exists(entryPath))) {
      return refuse("The canonical Velmora launcher is externally managed and will not be overwritten.");
    }
    return outcome(
      () => installOwn(appImage, before.handlerDesktopId),
      "integrated",
      "The desktop entry was installed, but the desktop did not select it as the tidewell:// handler.",
    );
  }

  /** Has the app's links opened by the launcher that another tool has made. */
  async function selectExternal(before: DesktopIntegrationStatus): Promise<DesktopIntegrationResult> {
    const refuse = refusing(before);
    if (before.issues.includes("desktop-entry")) {
      return refuse(
        "The external launcher cannot accept browser callback URLs. Repair it with the tool that manages this AppImage.",
      );
    }
    if (!before.desktopEntryPath) return refuse("The external launcher path is unavailable.");
    const id = basename(before.desktopEntryPath);
    return outcome(
      async () => {
        const { ok, stderr } = await makeHandler(id);
        if (!ok) throw new Error(stderr || "xdg-mime could not register the external launcher.");
      },
      "managed_externally",
      "The external launcher was not selected for tidewell:// callbacks.",
    );
  }

  async function installOwn(appImagePath: string, handler: string | null): Promise<void> {
    const write = { mode: 0o644, replaceLink: true };
    for (const { source, target } of icons) await writeFileAtomic(target, await readFile(source), write);
    const facts = { appImagePath, appName, appVersion: app.version, distribution };
    await writeFileAtomic(entryPath, buildTidewellDesktopEntry(facts), write);
    const state = await readState(statePath);
    await writeState(statePath, {
      ...state,
      previousProtocolHandler: handler && handler !== DESKTOP_ID ? handler : state.previousProtocolHandler,
      dismissedAppImages: state.dismissedAppImages.filter((path) => path !== appImagePath),
    });
    await refreshCaches();
    const { ok, stderr } = await makeHandler(DESKTOP_ID);
    if (!ok) throw new Error(stderr || "xdg-mime could not register tidewell://.");
  }

  async function remove(): Promise<DesktopIntegrationResult> {
    assertLasting();
    const before = await getStatus();
    const refuse = refusing(before);
    if (!appImage) return refuse("Desktop integration is unavailable.");
    if (before.ownership === "external") return refuse("Remove this AppImage with the tool that manages it.");
    if (before.ownership === "none") return refuse("Velmora does not own a desktop integration to remove.");
    return outcome(async () => {
      const { previousProtocolHandler: previous } = await readState(statePath);
      for (const path of [entryPath, ...icons.map(({ target }) => target)]) await rm(path, { force: true });
      if (before.handlerDesktopId === DESKTOP_ID) {
        if (previous && (await locateDesktopEntry(folders, previous))) await makeHandler(previous);
        else await removeDesktopAssociation(folders, DESKTOP_ID);
      }
      await dismiss(appImage, { previousProtocolHandler: null });
      await refreshCaches();
    });
  }

  /** Runs the attempt and adds the status that holds afterwards. */
  async function outcome(
    attempt: () => Promise<void>,
    wanted?: DesktopIntegrationStatus["state"],
    otherwise = "",
  ): Promise<DesktopIntegrationResult> {
    try {
      await attempt();
    } catch (error) {
      return {
        ok: false,
        status: await getStatus(),
        error: diskFailure(error)?.message ?? errorMessage(error),
      };
    }
    const status = await getStatus();
    return wanted && status.state !== wanted ? { ok: false, status, error: otherwise } : { ok: true, status };
  }

  async function dismiss(path: string, change: { previousProtocolHandler?: null } = {}): Promise<void> {
    const state = await readState(statePath);
    const dismissedAppImages = [...new Set([...state.dismissedAppImages, path])];
    await writeState(statePath, { ...state, ...change, dismissedAppImages });
  }

  /** Asks until the person has decided. A launcher that they have wanted before is repaired without a word. */
  async function maybePrompt(): Promise<DesktopIntegrationStatus> {
    const status = await getStatus();
    if (!appImage || status.state === "integrated" || status.ownership === "external") return status;
    if (status.ownership === "tidewell") {
      const repair = await install();
      if (!repair.ok) console.warn("[desktop-integration] silent repair failed", repair.error);
      return repair.status;
    }
    if ((await readState(statePath)).dismissedAppImages.includes(appImage)) return status;
    const answer = await askForIntegration(desk, appImage);
    if (answer === "never") await dismiss(appImage);
    if (answer !== "yes") return status;
    const result = await install();
    if (!result.ok) await tellFailure(desk, result.error);
    return result.status;
  }

  return { getStatus, install, remove, maybePrompt };
}

const refusing = (status: DesktopIntegrationStatus) => (error: string) =>
  ({ ok: false, status, error }) as const;

/** Returns the one file that an installed copy was started from, or undefined if the copy consists of many files. */
export function appImageOf(options: {
  app: Pick<App, "isPackaged">;
  env: NodeJS.ProcessEnv;
  platform: NodeJS.Platform;
}): string | undefined {
  const path = options.env.APPIMAGE?.trim() ?? "";
  return options.platform === "linux" && options.app.isPackaged && isAbsolute(path)
    ? resolve(path)
    : undefined;
}
