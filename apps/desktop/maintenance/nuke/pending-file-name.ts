// Where a fresh start notes what it still has to delete. The app's first steps ask for this, and load nothing else of a
// fresh start.
import { posix, win32 } from "node:path";
import { desktopBootstrapPath, type PathInputs } from "@tidewell/paths";

/**
 * Name of the file that lists what a fresh start still has to delete. The file lies in the profile or in the product's
 * folder.
 */
export const PENDING_NUKE_FILENAME = ".nuke-pending.json";

/** Returns the folder of the app's settings. A variable can name another place for the settings alone. */
export function settingsFolder(inputs: PathInputs = {}): string {
  const { env = process.env, platform = process.platform } = inputs;
  const unnamed = { ...env, TIDEWELL_DESKTOP_BOOTSTRAP_PATH: "", TIDEWELL_DEV_MODE: "" };
  const { dirname } = platform === "win32" ? win32 : posix;
  return dirname(desktopBootstrapPath({ ...inputs, env: unnamed }));
}
