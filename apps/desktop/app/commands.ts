// What the page may ask of the app itself.
import { homedir, userInfo } from "node:os";
import { join } from "node:path";
import type { CommandHandlers } from "../bridge/command-table.ts";
import type { App, Desk } from "../shell/index.ts";
import { pickDirectory, pickFile, saveFile } from "./dialogs.ts";
import { type NotificationNeeds, showDesktopNotification } from "./notifications.ts";

/**
 * Extends the needs of notifications so that the whole object can be passed on to
 * showDesktopNotification.
 */
export interface AppCommandNeeds extends Pick<NotificationNeeds, "createMainWindow" | "icon"> {
  app: Pick<App, "version">;
  desk: NotificationNeeds["desk"] & Pick<Desk, "openDialog" | "saveDialog">;
  applyNativeTheme(mode: string): Promise<true>;
  env?: NodeJS.ProcessEnv;
}

type AppCommand =
  | "appBuildInfo"
  | "desktopNotificationShow"
  | "pickDirectory"
  | "pickFile"
  | "saveFile"
  | "setWindowDecorations"
  | "__homeDir"
  | "__userName"
  | "__joinPath"
  | "__setNativeTheme";

export function appCommands(needs: AppCommandNeeds): CommandHandlers<AppCommand> {
  const { app, desk, env = process.env } = needs;
  return {
    // The variables are read at each call. An unset or empty one is reported as null, and only the
    // exact text "1" turns the development mode on.
    appBuildInfo: () => ({
      version: app.version,
      gitSha: env.TIDEWELL_GIT_SHA || null,
      buildEpoch: env.TIDEWELL_BUILD_EPOCH || null,
      tidewellDevMode: env.TIDEWELL_DEV_MODE === "1",
    }),
    desktopNotificationShow: (_, input) => showDesktopNotification(input, needs),
    pickDirectory: (_, options) => pickDirectory(desk, options),
    pickFile: (_, options) => pickFile(desk, options),
    saveFile: (_, options) => saveFile(desk, options),
    // Windows always have the system's own decorations, so there is nothing to switch.
    setWindowDecorations: () => {},
    __homeDir: () => homedir(),
    __userName: readUserName,
    // A part that is null or undefined becomes empty text, which join skips: "/a", null, "b" gives
    // "/a/b". Without any parts the result is ".".
    __joinPath: (_, ...parts) => join(...parts.map((part) => String(part ?? ""))),
    // The mode comes from the page and may be of any type, so it is turned into text first.
    __setNativeTheme: (_, mode) => needs.applyNativeTheme(String(mode ?? "")),
  };
}

/** Returns an empty name for an account without one. */
function readUserName(): string {
  try {
    // Node throws here when the account has no user name, hence the catch.
    return userInfo().username;
  } catch {
    return "";
  }
}
