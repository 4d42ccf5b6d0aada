// One text for one workspace folder, however it was typed.
import { type PathInputs, type PathPlatform, pathHost } from "./host.ts";

/** "~" as a shell would have read it: whoever clears away a folder of that name loses their home. */
export function fromHome(path: string, inputs?: PathInputs): string {
  return path.replace(/^~(?=$|[\\/])/, () => pathHost(inputs).home);
}

/** The normalised folder without a trailing separator; the empty text when the input names none. */
export function normalizeWorkspaceRootPath(path: string, options: { platform?: PathPlatform } = {}): string {
  const { path: rules, platform } = pathHost(options);
  const text = platform === "win32" ? withoutExtendedPrefix(path.trim()) : path.trim();
  if (!text) return "";
  if (text.includes("\0")) throw new TypeError("A workspace path must not hold a null character");
  const normal = rules.normalize(text);
  const root = rules.parse(normal).root;
  return normal.length > root.length ? normal.replace(platform === "win32" ? /[\\/]+$/ : /\/+$/, "") : normal;
}

/** `\\?\C:\x` is C:\x and `\\?\UNC\server\share` is \\server\share, in either direction of slashes. */
function withoutExtendedPrefix(path: string): string {
  return path.replace(/^[\\/]{2}\?[\\/]UNC[\\/]/i, "\\\\").replace(/^[\\/]{2}\?[\\/]/, "");
}
