// The folder by which the engine knows a workspace.
import { canonicalPath } from "@tidewell/base/contain.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { exists } from "@tidewell/base/own-files.ts";
import { asStored } from "@tidewell/base/stored-name.ts";
import { fromHome } from "@tidewell/paths";
import type { WorkspaceInfo } from "./types.ts";

/** Returns null for a workspace without a folder, as a remote one may be. */
export function resolveOpencodeDirectory(workspace: WorkspaceInfo): string | null {
  const directory =
    workspace.directory?.trim() || (workspace.workspaceType === "remote" ? "" : workspace.path);
  return directory ? normalizeOpencodeDirectory(directory) : null;
}

/**
 * Removes the prefix of extended-length paths. The engine stores its sessions under plain drive paths, which would not
 * match.
 */
export function normalizeOpencodeDirectory(
  directory: string,
  platform: NodeJS.Platform = process.platform,
): string {
  if (platform !== "win32") return directory;
  return directory.replace(/^\\\\\?\\/, "").replace(/^\/\/\?\//, "");
}

/**
 * Whether the engine misreads the folder's name. It percent-decodes a session's folder once too often, whichever way
 * the name is sent: "My%20Files" becomes "My Files".
 */
export function isMisreadByEngine(directory: string): boolean {
  return asEngineReads(directory) !== directory;
}

export const MISREAD_FOLDER = "workspace_path_misread";

/**
 * Characters that file systems accept, but that don't reach the engine unchanged. The path would lead to another
 * folder, or nowhere.
 */
const LOST_ON_THE_WAY: readonly (readonly [sign: RegExp, name: string])[] = [
  [/[\x00-\x08\x0a-\x1f\x7f]/, "line break"],
  [/\s$/, "blank at the end"],
  // Stands in place of bytes that aren't UTF-8. With it, the path would name another folder.
  [/\uFFFD/, "sign that isn't UTF-8"],
  ...(process.platform === "win32" ? [] : [[/\\/, "backslash"] as const]),
];

export function assertEngineCanName(directory: string): void {
  const [, lost] = LOST_ON_THE_WAY.find(([sign]) => sign.test(directory)) ?? [];
  if (!lost && !isMisreadByEngine(directory)) return;
  const fault = lost
    ? `the engine can't read its name. Take the ${lost}`
    : `the engine would take it for ${asEngineReads(directory)}. Take the "%"`;
  const message = `The agent can't work in ${directory}: ${fault} out of the folder's name, then open it again.`;
  throw new ApiError(409, MISREAD_FOLDER, message, { path: directory });
}

/** Finds the folder that a text names. The text may come from a dialog or be typed by a person. */
export async function folderNamedBy(text: string): Promise<string> {
  const exact = await asStored(fromHome(text.trimStart()));
  const path = exact.trimEnd();
  // The name really ends in a blank. Without it, the path would name another folder.
  if (exact !== path && (await exists(exact))) assertEngineCanName(exact);
  return path;
}

/** Checks a folder of this computer under both its names, as the engine stores sessions under the real path. */
export async function requireEngineCanName(folder: string): Promise<void> {
  assertEngineCanName(folder);
  assertEngineCanName(await canonicalPath(folder));
}

/** Decodes the name as the engine does. If it can't be decoded, as "100% sure", the engine leaves it unchanged. */
export function asEngineReads(directory: string): string {
  if (!directory.includes("%")) return directory;
  try {
    return decodeURIComponent(directory);
  } catch {
    return directory;
  }
}
