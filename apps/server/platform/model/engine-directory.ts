// The folder by which the engine knows a workspace.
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
