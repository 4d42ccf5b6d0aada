// What stands between a folder and the engines of a server.
import { askFolder } from "@tidewell/base/answering-folder.ts";
import { ClosedFolderError, folderLook, guardEngine, turnLook } from "../../engine/calls/folder-gate.ts";
import { postEngineRefreshSync } from "../../engine/sync/mcp/mcp-refresh-queue.ts";
import { resolveOpencodeDirectory } from "../../platform/model/engine-directory.ts";
import { driveIsSilent, requireAnsweringFolder } from "../../platform/model/silent-drive.ts";
import type { ServerConfig, WorkspaceInfo } from "../../platform/model/types.ts";
import { readEffectiveRuntimeOpencodeConfig } from "../../platform/store/engine-config.ts";
import {
  type FolderContents,
  findsOfServers,
  lookIntoFolder,
  programsOfRepositories,
  whyNeverToOpen,
} from "./folder-effects.ts";

/** Returns what ends it for an engine that others have started; each of our own is guarded from its start. */
export function guardFolders(config: ServerConfig): () => void {
  /** What was to be delivered to the engine there has found no way. */
  const closed = new Set<string>();
  folderLook.set(config, async (folder) => {
    await requireOpenable(config, folder).catch((error) => {
      closed.add(folder);
      throw error;
    });
    if (!closed.delete(folder)) return;
    const workspace = config.workspaces.find((one) => resolveOpencodeDirectory(one) === folder);
    if (workspace) setImmediate(() => void postEngineRefreshSync(config, workspace));
  });
  turnLook.set(config, async (folder) => {
    await requireAnsweringFolder(folder);
    const { folderGuard } = config;
    const objection =
      folderGuard && (await folderGuard.objection(folder, await programsOfRepositories(folder)));
    if (objection) throw new ClosedFolderError(objection, folder);
  });
  const url = config.opencodeBaseUrl?.trim();
  return url && URL.canParse(url) ? guardEngine(config, url) : () => {};
}

async function requireOpenable(config: ServerConfig, folder: string): Promise<void> {
  if ((await askFolder(folder)).isSilent) throw new ClosedFolderError(driveIsSilent(folder), folder);
  const { folderGuard } = config;
  const { reason, finds } = folderGuard
    ? await lookWithServers(config, folder)
    : { reason: await whyNeverToOpen(folder), finds: [] };
  const objection = reason ?? (await folderGuard?.objection(folder, finds));
  if (objection) throw new ClosedFolderError(objection, folder);
}

/** Those that were set up for it in the app start there, too. */
async function lookWithServers(config: ServerConfig, folder: string): Promise<FolderContents> {
  const { reason, finds } = await lookIntoFolder(folder);
  const workspace = config.workspaces.find((one) => resolveOpencodeDirectory(one) === folder);
  if (reason !== undefined || !workspace) return { reason, finds };
  const { mcp } = await readEffectiveRuntimeOpencodeConfig(config, workspace.id);
  return { reason, finds: [...finds, ...(await findsOfServers(mcp, folder))] };
}

/** What a person's own write brings is no news to them. */
export async function asOwnWrite<T>(
  config: ServerConfig,
  { workspaceType, path: folder }: WorkspaceInfo,
  write: () => Promise<T>,
): Promise<T> {
  const { folderGuard } = config;
  if (!folderGuard || workspaceType === "remote") return write();
  const before = await lookWithServers(config, folder);
  const result = await write();
  const { finds } = await lookWithServers(config, folder);
  const known = new Set(before.finds.map(({ print }) => print));
  const own = finds.filter(({ print }) => !known.has(print));
  if (own.length > 0) await folderGuard.noteOwn(folder, own, before.finds);
  return result;
}
