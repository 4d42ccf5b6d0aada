// The app's name and icon, which an organisation can replace by its own.
import { existsSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import { externalFetch } from "@tidewell/base/transports.ts";
import type { DesktopBootstrapConfig } from "@tidewell/types";
import type { Identity } from "../../app/identity.ts";
import type { Installation } from "../../app/installation.ts";
import type { CommandHandlers } from "../../bridge/command-table.ts";
import type { App, AppWindow } from "../../shell/index.ts";
import { applyDesktopBootstrapBrandIcon } from "../connect-links/index.ts";
import { applyBrandAppName } from "./brand-app-name.ts";
import { BrandIcon, type IconSystem } from "./brand-icon.ts";
import { type Dock, dockIcons } from "./brand-icon-darwin.ts";
import { encodeWindowsIcon, WINDOWS_ICON_SIZES } from "./brand-icon-windows.ts";
import { IconCache } from "./icon-cache.ts";
import { IconFailure } from "./icon-failure.ts";
import { createIconReader, type IconImage } from "./icon-image.ts";
import { windowIcons } from "./window-icon.ts";
import { WindowsIcons } from "./windows-icons.ts";
import type { WindowsShell } from "./windows-shell.ts";

type BrandCommand = "__applyBrandAppName" | "__applyBrandIcon" | "__getBrandIconState";

export interface BrandOptions {
  app: Pick<App, "userData" | "version" | "isPackaged" | "setName">;
  identity: Pick<Identity, "appName" | "appIdentifier" | "distribution" | "isDevMode" | "launch">;
  installation: Pick<Installation, "rootPath" | "programFolder" | "isPackaged">;
  applicationMenu: { setAppName(name: string): unknown };
  getWindow(): AppWindow | undefined;
  /** Absent so far, like `windowsShell`: the shell supports neither macOS nor Windows, so no icon can be set there. */
  dock?: Dock;
  windowsShell?: WindowsShell;
  platform?: NodeJS.Platform;
}

export function createBrand(options: BrandOptions) {
  const { app, identity, applicationMenu, getWindow } = options;
  /** A throw-away profile keeps a name and icon that show what it is. */
  const isThrowAway = identity.launch.enabled;
  const isNameFixed = isThrowAway || identity.distribution.flavor === "enterprise";
  let currentDisplayAppName = identity.appName;
  const displayName = () => currentDisplayAppName;
  const { icon, stockIcon, registerDisplayShortcut, removeShortcut } = createIcons(options, displayName);

  const applyName = (value: unknown, updateDesktopAppName: boolean) => {
    currentDisplayAppName = applyBrandAppName(isNameFixed ? null : value, {
      fallbackName: identity.appName,
      platform: process.platform,
      updateDesktopAppName,
      runtimeProcess: process,
      app,
      applicationMenu,
      window: getWindow(),
    });
  };
  const commands: CommandHandlers<BrandCommand> = {
    async __applyBrandAppName(_, name) {
      applyName(name, process.platform === "darwin");
      if (!isThrowAway) await registerDisplayShortcut();
      return { ok: true, appName: currentDisplayAppName };
    },
    __applyBrandIcon: async (_, url) =>
      isThrowAway ? { ok: true } : icon.applyBrandIconUrl(url === null ? null : String(url ?? "")),
    __getBrandIconState: () => icon.getBrandIconState(),
  };

  return {
    displayName,
    commands,
    icon,
    iconPath: () => icon.path ?? stockIcon,
    /** On Windows, removes what the app has put into the Start Menu. */
    removeWindowsBrandShortcut: removeShortcut,
    /** Shows the stored name. Call this before the first window is made. */
    async showName({ brandAppName }: DesktopBootstrapConfig): Promise<void> {
      applyName(brandAppName, true);
      // A missing menu entry must not keep the app from starting.
      if (!isThrowAway) {
        await registerDisplayShortcut().catch((error) =>
          console.warn("[brand-icon] the Start Menu shortcut could not be written", error),
        );
      }
    },
    /** Shows the stored icon. Call this once the window is there, as the icon's address may be slow to answer. */
    async showIcon(config: DesktopBootstrapConfig): Promise<void> {
      if (!isThrowAway) await applyDesktopBootstrapBrandIcon(config, (url) => icon.applyBrandIconUrl(url));
    },
  };
}

/** Makes the icon as this system shows it. */
function createIcons(options: BrandOptions, displayName: () => string) {
  const { app, identity, installation, getWindow, dock, windowsShell, platform = process.platform } = options;
  const { userData } = app;
  const readImage = createIconReader(
    join(installation.programFolder, "picture-worker.js"),
    windowsShell ? WINDOWS_ICON_SIZES : [],
  );
  const encodeIcon = windowsShell && (({ squares }: IconImage) => encodeWindowsIcon(squares));
  const cache = new IconCache({ folder: userData, appVersion: app.version, readImage, encodeIcon });
  const stockIcon = resolveAppIconPath(installation, identity.isDevMode);
  const stockImage = async () => (stockIcon ? readImage(await readFile(stockIcon)) : undefined);
  const windows =
    windowsShell &&
    new WindowsIcons({
      shell: windowsShell,
      userData,
      launchName: identity.appName,
      displayName,
      program: {
        packaged: app.isPackaged,
        execPath: process.execPath,
        resourcesPath: installation.rootPath,
      },
      appIdentifier: identity.appIdentifier,
      iconPath: cache.iconPath,
      readImage,
      stockImage,
      getWindow,
    });
  const inWindow = windowIcons({ stockIcon, getWindow });
  const system =
    platform === "darwin"
      ? dockIcons({ dock, stockImage })
      : (windows ?? (platform === "win32" ? withoutTaskbar(inWindow) : inWindow));
  const icon = new BrandIcon({ system, cache, fetcher: externalFetch, readImage });
  return {
    icon,
    stockIcon,
    removeShortcut: async () => windows?.removeShortcut(),
    registerDisplayShortcut: async () => windows?.registerDisplayShortcut(await cache.read()),
  };
}

/** Lets changes of the icon fail where there is no access to the taskbar. New windows still get the right icon. */
function withoutTaskbar({ prepareWindow }: IconSystem): IconSystem {
  const fail = () => Promise.reject(new IconFailure("taskbar-icon-missing"));
  return { prepareWindow, show: fail, showStock: fail };
}

function resolveAppIconPath({ rootPath, isPackaged }: BrandOptions["installation"], isDevMode: boolean) {
  const icons = join(rootPath, "apps/desktop/resources/icons");
  const candidates = [
    // The icon that tells a development run from the installed app.
    ...(isDevMode ? [join(icons, "dev/icon.png")] : []),
    join(icons, "icon.png"),
    ...(isPackaged ? [join(rootPath, "icons/linux/512x512.png")] : []),
  ];
  return candidates.find((path) => existsSync(path));
}
