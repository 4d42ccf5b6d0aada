// The folder by which the engine knows a workspace.
import { canonicalPath } from "@tidewell/base/contain.ts";
import { ApiError } from "@tidewell/base/errors.ts";
import { exists } from "@tidewell/base/own-files.ts";
import { asStored } from "@tidewell/base/stored-name.ts";
import { fromHome } from "@tidewell/paths";
import type { WorkspaceInfo } from "./types.ts";

/** Returns null for a workspace that names no folder, as a remote one may. */
export function resolveOpencodeDirectory(workspace: WorkspaceInfo): string | null {
  const directory =
    workspace.directory?.trim() || (workspace.workspaceType === "remote" ? "" : workspace.path);
  return directory ? normalizeOpencodeDirectory(directory) : null;
}

/** The engine files its sessions under plain drive paths; an extended-length path would match none. */
export function normalizeOpencodeDirectory(
  directory: string,
  platform: NodeJS.Platform = process.platform,
): string {
  if (platform !== "win32") return directory;
  return directory.replace(/^\\\\\?\\/, "").replace(/^\/\/\?\//, "");
}

/** The engine percent-decodes a session's folder once too often, however it was told: "My%20Files" becomes "My Files". */
export function isMisreadByEngine(directory: string): boolean {
  return asEngineReads(directory) !== directory;
}

export const MISREAD_FOLDER = "workspace_path_misread";

/** What file systems take and the way to the engine doesn't: it ends in another folder, or nowhere. */
const LOST_ON_THE_WAY: readonly (readonly [sign: RegExp, name: string])[] = [
  [/[\x00-\x08\x0a-\x1f\x7f]/, "line break"],
  [/\s$/, "blank at the end"],
  // What isn't UTF-8 reaches the program as this sign, and would name another folder.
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

/** The folder that a person means by a text, which may come from a dialog or from their own hand. */
export async function folderNamedBy(text: string): Promise<string> {
  const exact = await asStored(fromHome(text.trimStart()));
  const path = exact.trimEnd();
  // Without its blank, it would be a folder beside the one that was chosen.
  if (exact !== path && (await exists(exact))) assertEngineCanName(exact);
  return path;
}

/** For a folder of this computer, whose sessions the engine files under its real path. */
export async function requireEngineCanName(folder: string): Promise<void> {
  assertEngineCanName(folder);
  assertEngineCanName(await canonicalPath(folder));
}

/** What it can't decode, as in "100% sure", it leaves as it is. */
function asEngineReads(directory: string): string {
  if (!directory.includes("%")) return directory;
  try {
    return decodeURIComponent(directory);
  } catch {
    return directory;
  }
}
