// Asked for by the app's first steps, which load nothing else of a fresh start.
import { posix, win32 } from "node:path";
import { desktopBootstrapPath, type PathInputs } from "@tidewell/paths";

/** Lies in the profile or in the product's folder until everything is gone that a fresh start takes away. */
export const PENDING_NUKE_FILENAME = ".nuke-pending.json";

/** Where the app's settings lie, unless a variable names a place for them alone. */
export function settingsFolder(inputs: PathInputs = {}): string {
  const { env = process.env, platform = process.platform } = inputs;
  const unnamed = { ...env, TIDEWELL_DESKTOP_BOOTSTRAP_PATH: "", TIDEWELL_DEV_MODE: "" };
  const { dirname } = platform === "win32" ? win32 : posix;
  return dirname(desktopBootstrapPath({ ...inputs, env: unnamed }));
}
