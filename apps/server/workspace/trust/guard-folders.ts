// What stands between a folder and the engines of a server.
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

/** Returns what ends it for an engine that others have started; each of our own is guarded from its start. */
export function guardFolders(config: ServerConfig): () => void {
  /** What was to be delivered to the engine there has found no way. */
  const closed = new Set<string>();
  folderLook.set(config, async (folder) => {
    if ((await askFolder(folder)).isSilent) throw new ClosedFolderError(driveIsSilent(folder), folder);
    const { folderGuard } = config;
    // Without anybody to ask, only what no yes could mean keeps it closed.
    const objection = folderGuard
      ? await folderGuard.objection(folder)
      : (await lookIntoFolder(folder, true)).reason;
    if (objection) {
      closed.add(folder);
      throw new ClosedFolderError(objection, folder);
    }
    if (!closed.delete(folder)) return;
    const workspace = config.workspaces.find((one) => resolveOpencodeDirectory(one) === folder);
    if (workspace) setImmediate(() => void postEngineRefreshSync(config, workspace));
  });
  const url = config.opencodeBaseUrl?.trim();
  return url && URL.canParse(url) ? guardEngine(config, url) : () => {};
}

/** A program that a person puts into their folder with this server is no news to them. */
export async function withOwnProgram<T>(
  { folderGuard }: ServerConfig,
  { workspaceType, path: folder }: WorkspaceInfo,
  target: string,
  write: () => Promise<T>,
): Promise<T> {
  if (!folderGuard || workspaceType === "remote") return write();
  const root = await canonicalPath(folder);
  const program = await canonicalPath(target);
  // Of a file that was there before nobody can tell who has written what.
  const isNews = isProgram(kindOf(relative(root, program))) && !(await exists(program));
  const result = await write();
  if (isNews) await folderGuard.noteOwn(folder, program);
  return result;
}
