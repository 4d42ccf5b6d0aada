// Brings a workspace folder's path into one form, however it was typed.
import { type PathInputs, type PathPlatform, pathHost } from "./host.ts";

/**
 * Replaces "~" or "$HOME" by the home folder, as a shell would. Otherwise a folder of that name would be made, and a
 * person who deletes it in a shell would lose their home.
 */
export function fromHome(path: string, inputs?: PathInputs): string {
  return path.replace(/^(?:~|\$HOME)(?=$|[\\/])/, () => pathHost(inputs).home);
}

/** Returns the normalised path without a separator at its end, or an empty text if the input is blank. */
export function normalizeWorkspaceRootPath(path: string, options: { platform?: PathPlatform } = {}): string {
  const { path: rules, platform } = pathHost(options);
  const text = platform === "win32" ? withoutExtendedPrefix(path.trim()) : path.trim();
  if (!text) return "";
  if (text.includes("\0")) throw new TypeError("A workspace path must not hold a null character");
  const normal = rules.normalize(text);
  const root = rules.parse(normal).root;
  return normal.length > root.length ? normal.replace(platform === "win32" ? /[\\/]+$/ : /\/+$/, "") : normal;
}

/** Turns `\\?\C:\x` into C:\x, and `\\?\UNC\server\share` into \\server\share, with slashes in either direction. */
function withoutExtendedPrefix(path: string): string {
  return path.replace(/^[\\/]{2}\?[\\/]UNC[\\/]/i, "\\\\").replace(/^[\\/]{2}\?[\\/]/, "");
}
