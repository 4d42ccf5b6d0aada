// The shell's name, folders and switches: none of them can be changed once it is ready.
import { parseFlag } from "@tidewell/base/env.ts";
import { type App, createApp } from "../shell/index.ts";
import { addSwitches, devToolsPort, devToolsSwitches, extraSwitches } from "./devtools-port.ts";
import type { Identity } from "./identity.ts";
import type { Installation } from "./installation.ts";
import { MAIN_WINDOW_SIZE } from "./main-window.ts";
import { FAKE_MEDIA_SWITCHES } from "./media.ts";

export function prepareShell(installation: Installation, identity: Identity, env: NodeJS.ProcessEnv): App {
  const { isPackaged, rootPath, version, launcher } = installation;
  const { launch, isDevMode } = identity;
  const app = createApp({ name: identity.appName, version, isPackaged, appPath: rootPath, launcher });
  app.setPath("userData", identity.userDataPath(app.path("appData")));
  if (launch.enabled || env.TIDEWELL_DESKTOP_USE_MOCK_KEYCHAIN === "1") app.appendSwitch("use-mock-keychain");

  const port = devToolsPort(env.TIDEWELL_DESKTOP_REMOTE_DEBUG_PORT);
  // Opened for the built-in browser, never for the app's own window: a program that reached that page could do all that
  // the page may do.
  addSwitches(app, devToolsSwitches(port), "browser");
  env.TIDEWELL_DESKTOP_REMOTE_DEBUG_PORT = String(port);
  if (isDevMode && !isPackaged) {
    const address = port === 0 ? "disabled" : `http://127.0.0.1:${port}`;
    console.log(`[tidewell] dev profile=${app.path("userData")} cdp=${address}`);
  }
  // Chromium opens the first window by itself. Resized only afterwards, the window would visibly jump.
  app.appendSwitch("window-size", `${MAIN_WINDOW_SIZE.width},${MAIN_WINDOW_SIZE.height}`, "app");
  addSwitches(app, extraSwitches(env.TIDEWELL_DESKTOP_EXTRA_LAUNCH_ARGS));
  if (parseFlag(env.TIDEWELL_DESKTOP_FAKE_MEDIA)) addSwitches(app, FAKE_MEDIA_SWITCHES);
  return app;
}

/**
 * Registers an installed app for its links. Development copies and throw-away profiles never become the system's
 * program for them.
 */
export async function registerAsLinkHandler(
  app: App,
  { distribution, launch }: Identity,
  env: NodeJS.ProcessEnv,
): Promise<void> {
  const isOff = env.TIDEWELL_DESKTOP_DISABLE_PROTOCOL_REGISTRATION === "1" || Boolean(env.APPIMAGE);
  if (!app.isPackaged || launch.enabled || isOff) return;
  await app.registerLinkScheme(distribution.protocolScheme);
}
