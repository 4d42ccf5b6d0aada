// Keeps a server's engines from loading a folder before the person has agreed.
import { relative } from "node:path";
import { askFolder } from "@tidewell/base/answering-folder.ts";
import { canonicalPath } from "@tidewell/base/contain.ts";
import { exists } from "@tidewell/base/own-files.ts";
import { ClosedFolderError, folderLook, guardEngine } from "../../engine/calls/folder-gate.ts";
import { postEngineRefreshSync } from "../../engine/sync/mcp/mcp-refresh-queue.ts";
import { resolveOpencodeDirectory } from "../../platform/model/engine-directory.ts";
import { driveIsSilent } from "../../platform/model/silent-drive.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { isProgram, kindOf } from "./engine-places.ts";
import { lookIntoFolder } from "./folder-finds.ts";

/**
 * Guards the folders. Returns the function that ends the guard for an engine that others have started. The server's own
 * engines are guarded from their start.
 */
export function guardFolders(config: ServerConfig): () => void {
  /** Folders that were refused. What the engine should have received for them was not delivered. */
  const closed = new Set<string>();
  folderLook.set(config, async (folder) => {
    if ((await askFolder(folder)).isSilent) throw new ClosedFolderError(driveIsSilent(folder), folder);
    const { folderGuard } = config;
    const workspace = () => config.workspaces.find((one) => resolveOpencodeDirectory(one) === folder);
    // If there is nobody to ask, refuse only folders that an engine must never load.
    const objection = folderGuard
      ? await folderGuard.objection(folder, () => workspace() !== undefined)
      : (await lookIntoFolder(folder, true)).reason;
    if (objection) {
      closed.add(folder);
      throw new ClosedFolderError(objection, folder);
    }
    if (!closed.delete(folder)) return;
    const opened = workspace();
    if (opened) setImmediate(() => void postEngineRefreshSync(config, opened));
  });
  const url = config.opencodeBaseUrl?.trim();
  return url && URL.canParse(url) ? guardEngine(config, url) : () => {};
}

/**
 * Notes a program that a person writes into a folder through this server. The person needs no question about it later.
 */
export async function withOwnProgram<T>(
  { folderGuard }: ServerConfig,
  { workspaceType, path: folder }: WorkspaceInfo,
  target: string,
  write: () => Promise<T>,
): Promise<T> {
  if (!folderGuard || workspaceType === "remote") return write();
  const root = await canonicalPath(folder);
  const program = await canonicalPath(target);
  // A file that existed before doesn't count, as nobody can tell who has written which part of it.
  const isNews = isProgram(kindOf(relative(root, program))) && !(await exists(program));
  const result = await write();
  if (isNews) await folderGuard.noteOwn(folder, program);
  return result;
}
