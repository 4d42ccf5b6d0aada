// The folder by which the engine knows a workspace.
import { canonicalPath } from "@tidewell/base/contain.ts";
import { ApiError } from "@tidewell/base/errors.ts";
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

export function assertEngineCanName(directory: string): void {
  if (!isMisreadByEngine(directory)) return;
  const message = `The agent can't work in ${directory}: the engine would take it for ${asEngineReads(directory)}. Take the "%" out of the folder's name, then open it again.`;
  throw new ApiError(409, MISREAD_FOLDER, message, { path: directory });
}

/** For a folder of this computer, whose sessions the engine files under its real path. */
export async function requireEngineCanName(folder: string): Promise<void> {
  assertEngineCanName(folder);
  assertEngineCanName(await canonicalPath(folder));
}

/** What it can't decode, as in "100% sure", it leaves as it is. */
function asEngineReads(directory: string): string {
  try {
    return decodeURIComponent(directory);
  } catch {
    return directory;
  }
}
